#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "entity/account.h"
#include "storage/base/kv_provider.h"

namespace storage {

// Everything that is known about one account beyond its row in app.db. Getters answer false, and leave the output as it
// was, when the value is missing or unreadable; setters refuse a null record.
class AccountConfigProvider final : public KVProvider {  // table AccountConfig of the account's mail.db
 public:
  using KVProvider::KVProvider;
  bool Initialize() override;
  bool Upgrade();  // seals what earlier versions stored in the clear

  // Values that are not stored keep what the record has. False: the database could not be read.
  bool LoadAccountConfig(entity::AccountConfig* config);
  // All or nothing. Records that are null keep what is stored.
  bool SaveAccountConfig(const entity::AccountConfig& config);
  bool ForgetLogin();  // passwords, permissions and sessions; who logs in where stays

  template <class T>
  using Ptr = std::shared_ptr<const T>;
  bool GetIMAPServerConfig(Ptr<entity::IMAPServerConfig>* config);
  bool SetIMAPServerConfig(const Ptr<entity::IMAPServerConfig>& config);
  bool SetPOPServerConfig(const Ptr<entity::POPServerConfig>& config);
  bool SetSMTPServerConfig(const Ptr<entity::SMTPServerConfig>& config);
  bool GetActiveSyncServerConfig(Ptr<entity::ActiveSyncServerConfig>* config);
  bool SetActiveSyncServerConfig(const Ptr<entity::ActiveSyncServerConfig>& config);
  bool SetRoravServerConfig(const Ptr<entity::RoravServerConfig>& config);
  bool GetMigrationContext(Ptr<entity::AccountMigrationContext>* context);
  bool SetMigrationContext(const Ptr<entity::AccountMigrationContext>& context);
  bool GetContactConfig(Ptr<entity::ContactConfig>* config);
  bool SetContactConfig(const Ptr<entity::ContactConfig>& config);
  bool SetEPContactConfig(const Ptr<entity::ContactConfig>& config);
  bool GetCalendarConfig(Ptr<entity::CalendarConfig>* config);
  bool SetCalendarConfig(const Ptr<entity::CalendarConfig>& config);
  bool GetWebMailSettings(Ptr<entity::WebMailSettings>* settings);
  bool SetWebMailSettings(const Ptr<entity::WebMailSettings>& settings);
  bool GetVelmarkConfig(Ptr<entity::VelmarkConfig>* config);
  bool SetVelmarkConfig(const Ptr<entity::VelmarkConfig>& config);

  bool GetEmail(std::string* email) const { return Get("Email", email); }
  bool SetCalendarHomeSet(const std::string& path) { return Set("CalendarHomeSet", path); }
  bool SetCalendarAllowedOptions(int64_t options) { return Set("CalendarAllowedOptions", options); }
  bool SetAuthentication(bool on) { return Set("Authentication", on); }
  bool SetRemindNewMails(bool on) { return Set("RemindNewMails", on); }
  bool SetMailBackupType(int32_t type) { return Set("MailBackupType", type); }
  bool SetMigrationType(int32_t type);  // true without a migration context, too

 private:
  class Loader;
  class Saver;
  // Sealed: under the fixed key, as a blob.
  template <class T>
  bool GetJsonRecord(std::string_view key, Ptr<T>* record);
  template <class T>
  bool GetPlainJsonRecord(std::string_view key, Ptr<T>* record);
  bool SetJsonRecord(std::string_view key, const shared::JsonSeriable* record);
  bool SetPlainJsonRecord(std::string_view key, const shared::JsonSeriable* record);
};

AccountConfigProvider* GetAccountConfigProvider(int64_t account_id);  // null: the account is not loaded

}  // namespace storage
