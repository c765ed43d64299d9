/*
 * Gives the ids of the folders that the client itself adds to an account, recognizes them, builds
 * an account's first list of folders, and translates folder types of servers. The getters, the
 * tests and the first list take the ids of the outbox and the three kLocal folders from IdOf, so
 * they agree for the same account. Nothing here keeps state or reads the database.
 */
#include "storage/mail/local_mailboxes.h"
#include "entity/account_traits.h"
#include "entity/remind_state.h"

namespace storage {
namespace {

using entity::MailboxType;

struct LocalMailbox {
  MailboxType type;
  const char* prefix;  // of the id where the server's own ids are no numbers
};
constexpr LocalMailbox kOutbox = {entity::kOutbox, "Out-"}, kDraft = {entity::kLocalDrafts, "LocalDraft-"},
                       kTemp = {entity::kLocalTemporary, "LocalTemp-"},
                       kRecycle = {entity::kLocalRecycleBin, "LocalRecycle-"};

// Where folders are numbered, the id is the type as text, such as "-10" for the outbox. Elsewhere
// it is the prefix and a fixed suffix. That suffix is the same for all accounts, so an id names a
// folder only together with its account. Ids made with another prefix or suffix would no longer
// match the tests below.
std::string IdOf(const LocalMailbox& mailbox, const entity::AccountKey& account) {
  if (entity::TraitsOf(account.kind).numbers_folders) return std::to_string(mailbox.type);
  return std::string(mailbox.prefix) + "66FC671D-F26A-4D27-8197-FFA522E48D81";
}

const char* DefaultName(MailboxType type) {
  switch (type) {
    case entity::kInbox:
      return "收件箱";
    case entity::kDrafts:
      return "草稿箱";
    case entity::kSent:
      return "已发送";
    case entity::kDeletedItems:
      return "已删除";
    case entity::kSpam:
      return "垃圾邮件";
    case entity::kAdvertisements:
      return "广告邮件";
    case entity::kSubscriptions:
      return "订阅邮件";
    case entity::kOutbox:
      return "发件箱";
    // The three kLocal folders end here too and get an empty name.
    default:
      return "";
  }
}

entity::Mailbox MakeMailbox(const entity::AccountKey& account, MailboxType type, std::string id) {
  // Only the inbox begins with reminders on, and it alone gets the other value of UIFlags.
  const bool inbox = type == entity::kInbox;
  return {.account_id = account.id,
          .account_kind = account.kind,
          .Id = std::move(id),
          .DisplayName = DefaultName(type),
          .Type = type,
          .Remind = inbox ? entity::kRemindOn : entity::kRemindOff,
          .UIFlags = inbox ? 2 : 3};
}

}  // namespace

std::string GetStarredMailboxId(const entity::AccountKey&) {
  return "-5";
}
std::string GetOutboxMailboxId(const entity::AccountKey& account) {
  return IdOf(kOutbox, account);
}
std::string GetLocalDraftMailboxId(const entity::AccountKey& account) {
  return IdOf(kDraft, account);
}
std::string GetLocalTempMailboxId(const entity::AccountKey& account) {
  return IdOf(kTemp, account);
}
std::string GetLocalRecycleMailboxId(const entity::AccountKey& account) {
  return IdOf(kRecycle, account);
}

bool IsStarredMailbox(std::string_view mailbox) {
  // The same text as in GetStarredMailboxId: the two must change together.
  return mailbox == "-5";
}
// The account must be the one that the mailbox belongs to: "-10" is no outbox for a kind whose ids
// have prefixes.
bool IsOutboxMailbox(const entity::AccountKey& account, std::string_view mailbox) {
  return mailbox == GetOutboxMailboxId(account);
}
bool IsLocalDraftMailbox(const entity::AccountKey& account, std::string_view mailbox) {
  return mailbox == GetLocalDraftMailboxId(account);
}
bool IsLocalTempMailbox(const entity::AccountKey& account, std::string_view mailbox) {
  return mailbox == GetLocalTempMailboxId(account);
}
bool IsLocalRecycleMailbox(const entity::AccountKey& account, std::string_view mailbox) {
  return mailbox == GetLocalRecycleMailboxId(account);
}

entity::Mailboxes MakeDefaultMailboxes(const entity::AccountKey& account) {
  entity::Mailboxes mailboxes;
  const entity::AccountTraits& traits = entity::TraitsOf(account.kind);
  for (const MailboxType type : traits.first_folders) {
    // Without numbers every folder of this loop gets the id "INBOX", so such a kind can list only
    // one first folder if ids are to differ.
    mailboxes.push_back(MakeMailbox(account, type, traits.numbers_folders ? std::to_string(type) : "INBOX"));
  }
  // These four are added for every kind of account, after the server's folders.
  for (const LocalMailbox& local : {kOutbox, kDraft, kTemp, kRecycle}) {
    mailboxes.push_back(MakeMailbox(account, local.type, IdOf(local, account)));
  }
  return mailboxes;
}

MailboxType MailboxKindFromActiveSyncType(int32_t folder_type) {
  switch (folder_type) {
    case 2:
      return entity::kInbox;
    case 3:
      return entity::kDrafts;
    case 4:
      return entity::kDeletedItems;
    case 5:
      return entity::kSent;
    case 6:
      return entity::kOutbox;
    case 1:
    case 19:
      return entity::kUserFolder;
    default:
      // 7 to 17 are folders of the user, like 1 and 19 above. So 12 gives kUserFolder, while 0, 18
      // and 20 give kUnclassified.
      return folder_type >= 7 && folder_type <= 17 ? entity::kUserFolder : entity::kUnclassified;
  }
}

// Compares texts and parses nothing, so an id that is no number does no harm. Only the exact
// decimal form matches: "7" gives 7, but "07" gives 20, as does any id that is not in the list.
int32_t MailboxTypeOfWebmailFolder(std::string_view folder_id) {
  for (const int32_t type : {0, 1, 2, 3, 4, 5, 6, 7, 15, 18, -5, -10, -20, -21}) {
    if (folder_id == std::to_string(type)) return type;
  }
  return 20;
}

}  // namespace storage
