// How a mail.db of an earlier version becomes one of today. The steps run within the transaction that opens it.
#include "platform/base/log.h"
#include "storage/account/account_config_provider.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/conversations.h"
#include "storage/mail/mail_tables.h"
#include "storage/mail/mailbox_provider.h"

namespace storage {
namespace {

// Passes the result on, so that calls joined by && stop at the first failure and just that one is
// logged. The message is built even when all went well.
bool Check(bool done, const char* step, const std::string& failure) {
  if (!done) LOG(ERROR) << step << ": " << failure;
  return done;
}

// A missing MailMeta table counts as done: there is nothing to join, and the query of JoinStored
// would fail without it.
bool JoinConversations(Connection2* connection, entity::AccountKind kind) {
  const MailMetaTable mails(connection, kind);
  return Check(!mails.Exists() || Conversations(&mails).JoinStored(), __func__, "MailMeta upgrade failed.");
}

}  // namespace

// The stored version is the position of a step in kSteps, counted from 1, and has nothing to do
// with the numbers in the method names. At version 8, for example, Upgrade42To43 runs and reaches
// 9, Upgrade43To46 reaches 10, and joining the conversations reaches 11. A new step inside the
// table would shift the meaning of versions already stored.
void AccountStorage::GetUpgradeFunctions(int version, std::vector<UpgradeFunction>* steps) {
  using Step = bool (AccountStorage::*)();
  static constexpr Step kSteps[] = {
      &AccountStorage::Upgrade20To21, &AccountStorage::Upgrade21To23, &AccountStorage::Upgrade23To24,
      &AccountStorage::Upgrade24To35, &AccountStorage::Upgrade35To36, &AccountStorage::Upgrade36To37,
      &AccountStorage::Upgrade37To42, &AccountStorage::Upgrade42To43, &AccountStorage::Upgrade43To46,
  };
  // Below 1 there are no steps, not even the joining one; the loop would also read before the
  // start of kSteps.
  if (version < 1) return;
  for (int from = version; from <= static_cast<int>(std::size(kSteps)); ++from) {
    // `from` is copied into the step, as the loop is over when it runs.
    steps->push_back([this, from](int* reached) {
      *reached = from + 1;
      return (this->*kSteps[from - 1])();
    });
  }
  // This is added for each version from 1 on, after the table's steps. It is a free function, not
  // a member, so it has no place in kSteps, and its version is the one after the last of the
  // table: 9 + 2 = 11.
  steps->push_back([this](int* reached) {
    *reached = static_cast<int>(std::size(kSteps)) + 2;
    return JoinConversations(connection_.get(), account_.kind);
  });
}

// Works with a provider of its own on the open connection, which lives as long as the step, and
// not with mailbox_provider_. Initialize has to succeed before Upgrade is tried.
bool AccountStorage::Upgrade20To21() {
  MailboxProvider mailboxes(account_, connection_.get());
  return Check(mailboxes.Initialize(), __func__,
               "Initialize mailbox provider failed, account_id: " + std::to_string(account_.id)) &&
         Check(mailboxes.Upgrade(), __func__, "Mailbox upgrade failed");
}

bool AccountStorage::Upgrade21To23() {
  return Check(MailMetaTable(connection_.get(), account_.kind).AddImportColumns(), __func__,
               "MailMeta upgrade failed.") &&
         Check(MailAttachmentTable(connection_.get(), account_.kind).AddHugeAttachmentColumns(), __func__,
               "MailAttachment upgrade failed.") &&
         Check(MailContentTable(connection_.get(), account_.kind).AddCompressType(), __func__,
               "MailContent upgrade failed.");
}

bool AccountStorage::Upgrade23To24() {
  return Check(MailMetaTable(connection_.get(), account_.kind).AddShowOneRcpt(), __func__,
               "MailMeta upgrade failed.") &&
         Check(MailboxTable(connection_.get(), account_.kind).AddServerFlags(), __func__, "Mailbox upgrade failed.");
}

bool AccountStorage::Upgrade24To35() {
  return Check(MailMetaTable(connection_.get(), account_.kind).AddHasCalendar(), __func__, "MailMeta upgrade failed.");
}

bool AccountStorage::Upgrade35To36() {
  return Check(MailMetaTable(connection_.get(), account_.kind).AddIsPromotion(), __func__, "MailMeta upgrade failed.");
}

// As with the mailboxes, a provider made for this step does the work, and config_provider_ is not
// touched.
bool AccountStorage::Upgrade36To37() {
  AccountConfigProvider config(connection_.get());
  return Check(config.Initialize(), __func__,
               "Initialize AccountConfigProvider failed, account_id: " + std::to_string(account_.id)) &&
         Check(config.Upgrade(), __func__, "AccountConfigProvider upgrade failed.");
}

bool AccountStorage::Upgrade37To42() {
  return Check(MailMetaTable(connection_.get(), account_.kind).AddSentId(), __func__, "MailMeta upgrade failed.");
}

bool AccountStorage::Upgrade42To43() {
  return Check(MailMetaTable(connection_.get(), account_.kind).DropImportedIndex(), __func__,
               "MailMeta upgrade failed.");
}

bool AccountStorage::Upgrade43To46() {
  return Check(MailMetaTable(connection_.get(), account_.kind).AddLocalReceivedDate(), __func__,
               "MailMeta upgrade failed.");
}

}  // namespace storage
