/*
 * Keeps the settings of an account as rows of key and value, and carries them between the table
 * and the configuration record. One list of keys serves both ways: a loader fills the fields from
 * it and a saver writes them back, so the two can't differ in a key or an encoding. Records travel
 * as JSON, either sealed or in the clear, while simple values go directly to the base class. The
 * setters for single records write the same rows, so their keys and encodings have to agree with
 * the list.
 */
#include "storage/account/account_config_provider.h"

#include "entity/migration_context.h"
#include "shared/security.h"
#include "shared/version.h"
#include "storage/base/connection.h"

namespace storage {
namespace {

// Every value, in the order in which they are written. The visitor has one function for each encoding.
template <class Config, class Visitor>
void VisitValues(Config& config, Visitor& visitor) {
  // `config` is const when saving and not when loading, which is why its type is a parameter. A
  // new field needs a line here to be loaded and saved with the rest. The key is what finds the
  // row: under a changed one, the value stored before is no longer read.
  visitor.Value("Type", config.Type);
  visitor.Value("Email", config.Email);
  visitor.Value("Authentication", config.Authentication);
  visitor.Value("Enterprise", config.Enterprise);
  visitor.Value("LastReceiveTime", config.LastReceiveTime);
  visitor.Value("SentboxAutoAppend", config.SentboxAutoAppend);
  visitor.Value("CalendarHomeSet", config.CalendarHomeSet);
  visitor.Value("CalendarAllowedOptions", config.CalendarAllowedOptions);
  visitor.Value("EnableCalendar", config.EnableCalendar);
  visitor.Value("RemindNewMails", config.RemindNewMails);
  visitor.Value("UserPromotionList", config.UserPromotionList);
  visitor.Value("CloudSyncData", config.CloudSyncData);
  // Moving a record between the sealed and the plain form needs the same change in its own getter
  // and setter, and a conversion of what is stored already, as each form is read in its own way
  // only.
  visitor.Sealed("RoravServerConfig", config.RoravServerConfig);
  visitor.Sealed("SMTPServerConfig", config.SMTPServerConfig);
  visitor.Sealed("IMAPServerConfig", config.IMAPServerConfig);
  visitor.Sealed("ActiveSyncServerConfig", config.ActiveSyncServerConfig);
  visitor.Sealed("POPServerConfig", config.POPServerConfig);
  visitor.Plain("ContactConfig", config.ContactConfig);
  visitor.Plain("EPContactConfig", config.EPContactConfig);
  visitor.Plain("CalendarConfig", config.CalendarConfig);
  visitor.Plain("WebMailSettings", config.WebMailSettings);
  visitor.Value("FilterRules", config.FilterRules);
  visitor.Value("CloudRules", config.CloudRules);
  visitor.Value("CloudSenderName", config.CloudSenderName);
  visitor.Value("SignatureInfo", config.SignatureInfo);
  visitor.Value("WriteTemplate", config.WriteTemplate);
  visitor.Value("ReplyTemplate", config.ReplyTemplate);
  visitor.Value("ForwardTemplate", config.ForwardTemplate);
  visitor.Value("MailManageRules", config.MailManageRules);
  visitor.Sealed("MigrationContext", config.MigrationContext);
  visitor.Value("SentAutoSaveType", config.SentAutoSaveType);
  visitor.Value("MailBackupType", config.MailBackupType);
  visitor.Value("UseCloudSignature", config.UseCloudSignature);
  visitor.Plain("VelmarkConfig", config.VelmarkConfig);
}

// Changes a copy; null stays null.
template <class T>
void ForgetSecrets(std::shared_ptr<const T>* record) {
  // Copies, because the record is const and others may hold it too. Which fields are cleared is
  // settled at compile time by their names: a type without one of them just skips that line, so a
  // field that is renamed would no longer be cleared, without any error.
  if (!*record) return;
  auto changed = std::make_shared<T>(**record);
  if constexpr (requires { changed->pass; }) changed->pass.clear();
  if constexpr (requires { changed->refreshToken; }) changed->refreshToken.clear();
  if constexpr (requires { changed->cookies; }) changed->cookies.clear();
  *record = std::move(changed);
}

}  // namespace

// Drops the answers of the getters, as a missing value is nothing unusual and simply leaves the
// field as it was. Failures of the database are noticed by LoadAccountConfig instead.
class AccountConfigProvider::Loader {
 public:
  explicit Loader(AccountConfigProvider* provider) : provider_(provider) {}
  template <class T>
  void Value(std::string_view key, T& value) {
    provider_->Get(key, &value);
  }
  template <class T>
  void Sealed(std::string_view key, Ptr<T>& record) {
    provider_->GetJsonRecord(key, &record);
  }
  template <class T>
  void Plain(std::string_view key, Ptr<T>& record) {
    provider_->GetPlainJsonRecord(key, &record);
  }

 private:
  AccountConfigProvider* const provider_;
};

// Remembers the first failure and writes nothing after it, because `ok_` is tested before each
// setter is called. A null record is passed over here; handed on, it would be refused by the
// setter and fail the whole save.
class AccountConfigProvider::Saver {
 public:
  explicit Saver(AccountConfigProvider* provider) : provider_(provider) {}
  bool ok() const { return ok_; }
  template <class T>
  void Value(std::string_view key, const T& value) {
    ok_ = ok_ && provider_->Set(key, value);
  }
  template <class T>
  void Sealed(std::string_view key, const Ptr<T>& record) {
    if (record) ok_ = ok_ && provider_->SetJsonRecord(key, record.get());
  }
  template <class T>
  void Plain(std::string_view key, const Ptr<T>& record) {
    if (record) ok_ = ok_ && provider_->SetPlainJsonRecord(key, record.get());
  }

 private:
  AccountConfigProvider* const provider_;
  bool ok_ = true;
};

bool AccountConfigProvider::Initialize() {
  return OpenTable("AccountConfig");
}

bool AccountConfigProvider::Upgrade() {
  return SealClearJson("UserPromotionList");
}

bool AccountConfigProvider::LoadAccountConfig(entity::AccountConfig* config) {
  // The getters answer false for a missing value as well as for a failed read, so only this
  // counter, compared before and after, tells the two apart.
  const int64_t failures = connection()->failure_count();
  Loader loader(this);
  VisitValues(*config, loader);
  if (connection()->failure_count() != failures) return false;

  // Loading may thus write: a record without a device id gets a new one, which is stored at once
  // under its own key. The id goes into a copy, since the loaded record is const.
  if (config->ActiveSyncServerConfig && config->ActiveSyncServerConfig->device_id.empty()) {
    auto server = std::make_shared<entity::ActiveSyncServerConfig>(*config->ActiveSyncServerConfig);
    server->device_id = shared::MakeClientId();
    config->ActiveSyncServerConfig = server;
    if (!SetActiveSyncServerConfig(server)) return false;  // the server would meet a new device at each start
  }
  // An earlier version kept the choice with the POP3 server.
  if (config->POPServerConfig && config->POPServerConfig->retentionTime != -1 && config->MailBackupType == 0) {
    // With a retention of 30 and a backup type of 0 the account gets 30; with -1 it keeps 0, and a
    // backup type other than 0 wins over the old value. Only the loaded record changes here, not
    // the table.
    config->MailBackupType = config->POPServerConfig->retentionTime;
  }
  return true;
}

bool AccountConfigProvider::SaveAccountConfig(const entity::AccountConfig& config) {
  return RunInTransaction([&] {
    // The answer goes back to the transaction, so that one value that can't be written also undoes
    // those before it.
    Saver saver(this);
    VisitValues(config, saver);
    return saver.ok();
  });
}

bool AccountConfigProvider::ForgetLogin() {
  // Starts with the defaults of a new record. Simple values missing from the table are therefore
  // written with their defaults by the save below, whereas records that are missing stay null and
  // are left out.
  entity::AccountConfig config;
  // Otherwise the old values stay in the file, where nothing shows them.
  if (!connection()->Execute("PRAGMA secure_delete=ON") || !LoadAccountConfig(&config)) return false;
  ForgetSecrets(&config.IMAPServerConfig);
  ForgetSecrets(&config.POPServerConfig);
  ForgetSecrets(&config.SMTPServerConfig);
  ForgetSecrets(&config.RoravServerConfig);
  ForgetSecrets(&config.ActiveSyncServerConfig);
  ForgetSecrets(&config.VelmarkConfig);
  return SaveAccountConfig(config);
}

template <class T>
bool AccountConfigProvider::GetJsonRecord(std::string_view key, Ptr<T>* record) {
  std::string sealed;
  if (!Get(key, &sealed)) return false;
  // Parsed into a new record, which replaces the caller's only after success; whoever still holds
  // the old one keeps it unchanged. The outcome of decrypting is not looked at by itself, so
  // FromJson decides whether the bytes are a record.
  const auto result = std::make_shared<T>();
  if (!result->FromJson(shared::JsonRead(shared::DecryptWithFixedKey(sealed)))) return false;
  *record = result;
  return true;
}

template <class T>
bool AccountConfigProvider::GetPlainJsonRecord(std::string_view key, Ptr<T>* record) {
  std::string text;
  if (!Get(key, &text)) return false;
  const auto result = std::make_shared<T>();
  // Leaves before `record` is touched, so the caller keeps what he had.
  if (!result->FromJson(shared::JsonRead(text))) return false;
  *record = result;
  return true;
}

bool AccountConfigProvider::SetJsonRecord(std::string_view key, const shared::JsonSeriable* record) {
  std::string text;
  if (!record || !shared::JsonWrite(*record, &text)) return false;
  const std::string sealed = shared::EncryptWithFixedKey(text);
  // An empty result means that sealing failed; it is not stored, so the row keeps its former
  // content.
  return !sealed.empty() && SetBlob(key, sealed);
}

bool AccountConfigProvider::SetPlainJsonRecord(std::string_view key, const shared::JsonSeriable* record) {
  std::string text;
  // Each step runs only if the one before it succeeded, so a record that can't be turned into JSON
  // leaves the row alone.
  return record && shared::JsonWrite(*record, &text) && Set(key, text);
}

bool AccountConfigProvider::GetIMAPServerConfig(Ptr<entity::IMAPServerConfig>* config) {
  return GetJsonRecord("IMAPServerConfig", config);
}

bool AccountConfigProvider::SetIMAPServerConfig(const Ptr<entity::IMAPServerConfig>& config) {
  return SetJsonRecord("IMAPServerConfig", config.get());
}

// Has no getter of its own beside it: the record comes back through LoadAccountConfig.
bool AccountConfigProvider::SetPOPServerConfig(const Ptr<entity::POPServerConfig>& config) {
  return SetJsonRecord("POPServerConfig", config.get());
}

bool AccountConfigProvider::SetSMTPServerConfig(const Ptr<entity::SMTPServerConfig>& config) {
  return SetJsonRecord("SMTPServerConfig", config.get());
}

bool AccountConfigProvider::GetActiveSyncServerConfig(Ptr<entity::ActiveSyncServerConfig>* config) {
  return GetJsonRecord("ActiveSyncServerConfig", config);
}

// LoadAccountConfig uses this too, to keep a new device id without saving the whole configuration.
bool AccountConfigProvider::SetActiveSyncServerConfig(const Ptr<entity::ActiveSyncServerConfig>& config) {
  return SetJsonRecord("ActiveSyncServerConfig", config.get());
}

bool AccountConfigProvider::SetRoravServerConfig(const Ptr<entity::RoravServerConfig>& config) {
  return SetJsonRecord("RoravServerConfig", config.get());
}

bool AccountConfigProvider::GetMigrationContext(Ptr<entity::AccountMigrationContext>* context) {
  return GetJsonRecord("MigrationContext", context);
}

bool AccountConfigProvider::SetMigrationContext(const Ptr<entity::AccountMigrationContext>& context) {
  return SetJsonRecord("MigrationContext", context.get());
}

bool AccountConfigProvider::GetContactConfig(Ptr<entity::ContactConfig>* config) {
  return GetPlainJsonRecord("ContactConfig", config);
}

bool AccountConfigProvider::SetContactConfig(const Ptr<entity::ContactConfig>& config) {
  return SetPlainJsonRecord("ContactConfig", config.get());
}

// The same type as for ContactConfig, so nothing but the key keeps the two records apart.
bool AccountConfigProvider::SetEPContactConfig(const Ptr<entity::ContactConfig>& config) {
  return SetPlainJsonRecord("EPContactConfig", config.get());
}

bool AccountConfigProvider::GetCalendarConfig(Ptr<entity::CalendarConfig>* config) {
  return GetPlainJsonRecord("CalendarConfig", config);
}

bool AccountConfigProvider::SetCalendarConfig(const Ptr<entity::CalendarConfig>& config) {
  return SetPlainJsonRecord("CalendarConfig", config.get());
}

bool AccountConfigProvider::GetWebMailSettings(Ptr<entity::WebMailSettings>* settings) {
  return GetPlainJsonRecord("WebMailSettings", settings);
}

bool AccountConfigProvider::SetWebMailSettings(const Ptr<entity::WebMailSettings>& settings) {
  return SetPlainJsonRecord("WebMailSettings", settings.get());
}

bool AccountConfigProvider::GetVelmarkConfig(Ptr<entity::VelmarkConfig>* config) {
  return GetPlainJsonRecord("VelmarkConfig", config);
}

bool AccountConfigProvider::SetVelmarkConfig(const Ptr<entity::VelmarkConfig>& config) {
  return SetPlainJsonRecord("VelmarkConfig", config.get());
}

bool AccountConfigProvider::SetMigrationType(int32_t type) {
  Ptr<entity::AccountMigrationContext> stored;
  // An unreadable context ends here as well as a missing one; nothing is written then.
  if (!GetMigrationContext(&stored)) return true;
  // Reads, changes a copy and writes it back whole, so the other fields of the context stay as
  // stored.
  auto context = std::make_shared<entity::AccountMigrationContext>(*stored);
  context->currentMigrationType = type;
  return SetMigrationContext(context);
}

}  // namespace storage
