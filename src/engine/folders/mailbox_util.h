#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>

#include "entity/mailbox.h"
#include "shared/json.h"

namespace storage {

// Each changes the cached folders, writes them on QX_DB and leaves the cloud to the caller. Names of folders that a
// server holds are changed by qx::RenameFolder, never here. UI thread.
class MailboxUtil {
 public:
  // The stored ones; none when the account is not loaded.
  static void GetMailboxs(int64_t account, std::function<void(const entity::Mailboxes& mailboxes)> callback);

  // New-mail reminders: the account's switch (when given) and single folders. Writes what differs.
  static void SetRemind(int64_t account, std::optional<bool> account_on, const std::map<std::string, bool>& mailboxes);
  static void SetRemind(int64_t account, const entity::Mailboxes& mailboxes);  // on, with the account's switch
  static void SetNotRemind(const entity::Mailbox& mailbox);

  static void SetDisplayName(int64_t account, const std::string& mailbox, const std::string& name,
                             std::function<void(bool stored)> callback);  // local folders
  // Takes other folders for drafts and deleted mail. An empty id leaves that one. True: something changed.
  static bool SetDraftAndDeleteMailbox(int64_t account, const std::string& drafts, const std::string& deleted);

  // The two folder groups of the cloud settings. Applying false: the value is no such group.
  static shared::Json WriteNoticeFolders(int64_t account);
  static bool ApplyNoticeFolders(int64_t account, const shared::Json& settings);
  static shared::Json WriteImapMapping(int64_t account);  // null: the account has neither folder
  static bool ApplyImapMapping(int64_t account, const shared::Json& settings);
};

}  // namespace storage
