#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "entity/mail_address.h"
#include "entity/server_config.h"
#include "entity/settings.h"

namespace entity {

struct AccountMigrationContext;

// One row of Account.
struct AccountMeta {
  AccountKey key() const { return {id, type}; }
  // Chooses a new folder for the account: root/address_number. False, and unchanged, when none is free.
  bool SetDataPathUnder(const std::string& root);

  int64_t id = 0;  // 0: not stored yet
  AccountKind type = kNoAccountKind;
  int32_t valid = 1;  // 1 active, 2 removed from the client with its data kept, 0 deleted
  std::string name, email, data_path;
};

// The values of AccountConfig. The records behind the pointers never change: a change is a new record.
struct AccountConfig {
  // Of the server configuration that receives; empty without one.
  std::string GetUserName() const;
  std::string GetPassword() const;
  std::string GetSenderAddress() const;
  bool HasCredentials() const;
  std::string GetServerDomain() const;  // the mail domain of the host that receives
  bool IsCorporateServer() const;       // IMAP or POP3 at one of the maker's corporate hosts

  AccountKind Type = kNoAccountKind;
  std::string Email;
  bool Authentication = true;  // false: the login has to be renewed
  bool Enterprise = false;     // an account of the enterprise mail
  int64_t LastReceiveTime = 0;
  std::shared_ptr<const entity::ActiveSyncServerConfig> ActiveSyncServerConfig;
  std::shared_ptr<const entity::IMAPServerConfig> IMAPServerConfig;
  std::shared_ptr<const entity::POPServerConfig> POPServerConfig;
  std::shared_ptr<const entity::RoravServerConfig> RoravServerConfig;
  std::shared_ptr<const entity::SMTPServerConfig> SMTPServerConfig;
  std::shared_ptr<const entity::ContactConfig> ContactConfig, EPContactConfig;  // the second: enterprise contacts
  std::shared_ptr<const entity::WebMailSettings> WebMailSettings;
  std::shared_ptr<const entity::CalendarConfig> CalendarConfig;
  std::string FilterRules;
  int32_t SentboxAutoAppend = 0, SentAutoSaveType = 0;
  std::shared_ptr<const AccountMigrationContext> MigrationContext;
  std::string CalendarHomeSet;
  int64_t CalendarAllowedOptions = 0;
  bool EnableCalendar = true, RemindNewMails = true;
  std::string UserPromotionList, CloudSyncData, CloudRules, CloudSenderName, SignatureInfo;
  bool UseCloudSignature = false;
  std::string WriteTemplate, ReplyTemplate, ForwardTemplate, MailManageRules;
  int32_t MailBackupType = 0;
  std::shared_ptr<const entity::VelmarkConfig> VelmarkConfig;
};

// One account as the client keeps it.
struct AccountInfo {
  AccountMeta meta;
  AccountConfig config;
};

}  // namespace entity
