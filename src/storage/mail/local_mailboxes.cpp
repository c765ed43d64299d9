#include "storage/mail/local_mailboxes.h"

namespace storage {
namespace {

enum AccountKind : uint8_t { kWebmail = 1, kImap = 2, kPop = 3 };

struct LocalMailbox {
  int32_t type;
  const char* prefix;  // of the id where the server's own ids are no numbers
};
constexpr LocalMailbox kOutbox = {-10, "Out-"}, kDraft = {-20, "LocalDraft-"}, kTemp = {-21, "LocalTemp-"},
                       kRecycle = {-22, "LocalRecycle-"};

std::string IdOf(const LocalMailbox& mailbox, const entity::AccountKey& account) {
  if (account.kind == kWebmail || account.kind == kPop) return std::to_string(mailbox.type);
  return std::string(mailbox.prefix) + "66FC671D-F26A-4D27-8197-FFA522E48D81";
}

const char* DefaultName(int32_t type) {
  switch (type) {
    case 1:
      return "收件箱";
    case 2:
      return "草稿箱";
    case 3:
      return "已发送";
    case 4:
      return "已删除";
    case 5:
      return "垃圾邮件";
    case 7:
      return "广告邮件";
    case 18:
      return "订阅邮件";
    case -10:
      return "发件箱";
    default:
      return "";
  }
}

entity::Mailbox MakeMailbox(const entity::AccountKey& account, int32_t type, std::string id) {
  const bool inbox = type == 1;
  return {.account_id = account.id,
          .account_kind = account.kind,
          .Id = std::move(id),
          .DisplayName = DefaultName(type),
          .Type = type,
          .Remind = inbox ? 2 : 3,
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
  return mailbox == "-5";
}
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
  const auto add_numbered = [&](std::initializer_list<int32_t> types) {
    for (const int32_t type : types) mailboxes.push_back(MakeMailbox(account, type, std::to_string(type)));
  };
  if (account.kind == kWebmail) add_numbered({1, 2, 3, 4, 5, 7, 18});
  if (account.kind == kPop) add_numbered({1, 2, 3, 4, 5});
  if (account.kind == kImap) mailboxes.push_back(MakeMailbox(account, 1, "INBOX"));
  for (const LocalMailbox& local : {kOutbox, kDraft, kTemp, kRecycle}) {
    mailboxes.push_back(MakeMailbox(account, local.type, IdOf(local, account)));
  }
  return mailboxes;
}

int32_t MailboxKindFromActiveSyncType(int32_t folder_type) {
  switch (folder_type) {
    case 2:
      return 1;
    case 3:
      return 2;
    case 4:
      return 4;
    case 5:
      return 3;
    case 6:
      return -10;
    case 1:
    case 19:
      return 20;
    default:
      return folder_type >= 7 && folder_type <= 17 ? 20 : 0;
  }
}

int32_t MailboxTypeOfWebmailFolder(std::string_view folder_id) {
  for (const int32_t type : {0, 1, 2, 3, 4, 5, 6, 7, 15, 18, -5, -10, -20, -21}) {
    if (folder_id == std::to_string(type)) return type;
  }
  return 20;
}

}  // namespace storage
