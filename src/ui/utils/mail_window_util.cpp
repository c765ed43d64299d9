/*
 * Derives small answers for windows from lists of mails and from the account, mailbox and
 * signature caches, and keeps no state of its own. The address questions build on each other:
 * IsOwnAddress and GetSenderDisplayName search the aliases through FindAlias, and
 * CheckReplyAllAvailable relies on IsOwnAddress. Functions that look up an account and write
 * through pointers leave the outputs alone when it is not found, so callers must set them
 * beforehand.
 */
#include "ui/utils/mail_window_util.h"

#include <algorithm>
#include <span>

#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/lookup/account_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/ascii.h"
#include "shared/text.h"
#include "storage/mail/server_ids.h"
#include "ui/base/main_window_base.h"
#include "ui/framework/string_util.h"
#include "ui/utils/signature_text.h"

namespace ui {
namespace {

// The span points into `account`, so it and the result of FindAlias are good only while the
// account is held.
std::span<const entity::SenderEntry> GetAliases(const entity::AccountInfo& account) {
  if (!account.config.WebMailSettings) return {};
  return account.config.WebMailSettings->senders;
}

const entity::MailAddress* FindAlias(const entity::AccountInfo& account, std::string_view address) {
  for (const entity::SenderEntry& alias : GetAliases(account)) {
    if (platform::EqualsIgnoringCase(alias.address.mail, address)) return &alias.address;
  }
  return nullptr;
}

}  // namespace

platform::WindowId GetMainWindowHWND() {
  const MainWindowBase* const window = GetMainWindow();
  return window ? window->GetHandle() : 0;
}

int64_t GetShownAccount() {
  const MainWindowBase* const main = GetMainWindow();
  const int64_t shown = main ? main->GetCurrentAccountId() : 0;
  const std::vector<int64_t> accounts = cache::GetAccountIds();
  return shown != 0 || accounts.empty() ? shown : accounts.front();
}

std::string FormatAccountMailId(int64_t account, int64_t mail) {
  return std::to_string(account) + "+" + std::to_string(mail);
}

std::string FormatMailWindowId(const entity::MailMeta& mail) {
  return FormatAccountMailId(mail.account_id, mail.LocalId);
}

entity::MailMetaPtr GetLatestReceivedMail(const entity::MailMetas& mails) {
  const auto latest = std::ranges::max_element(mails, {}, &entity::MailMeta::ReceivedDate);
  return latest != mails.end() && (*latest)->ReceivedDate > 0 ? *latest : nullptr;
}

bool HasStarredMail(const entity::MailMetas& mails) {
  return std::ranges::any_of(mails, &entity::MailMeta::Starred);
}

// True of an empty list, where HasStarredMail is false.
bool AreAllMailsRead(const entity::MailMetas& mails) {
  return std::ranges::none_of(mails, &entity::MailMeta::Unread);
}

MailSelectionScope GetMailSelectionScope(const entity::MailMetas& mails) {
  MailSelectionScope scope;
  // An empty list has no first mail to compare with; both flags stay false.
  if (mails.empty()) return scope;
  const entity::MailMeta& first = *mails[0];
  scope.one_account =
      std::ranges::all_of(mails, [&](const auto& mail) { return mail->account_id == first.account_id; });
  // A mailbox is looked up by account and id together, so ids are compared only within one
  // account.
  if (!scope.one_account) return scope;
  scope.account = {first.account_id, first.account_kind};
  scope.one_mailbox = std::ranges::all_of(mails, [&](const auto& mail) { return mail->Mailbox == first.Mailbox; });
  if (scope.one_mailbox) scope.mailbox = cache::GetMailboxById(first.account_id, first.Mailbox);
  return scope;
}

// The account's type chooses the key for the whole list, so the mails must all belong to this
// account. An unknown account leaves the list as it is.
void RemoveDuplicateMails(int64_t account, entity::MailMetas* mails) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return;
  // Without a key only the row tells mails apart. Scanners give many mails one Message-ID.
  const auto key_of = [by_message_id = entity::TraitsOf(meta->type).moves_change_ids](const entity::MailMetaPtr& mail) {
    std::string_view key = by_message_id ? mail->MessageId : mail->RemoteId;
    if (!by_message_id && !storage::IsValidRemoteId(mail->RemoteId)) key = {};
    // The second part separates what the key alone does not: the row where there is no key, the
    // date where Message-IDs may repeat. Of ("a", 5), ("a", 7) and ("a", 5) the third goes and two
    // stay.
    return std::pair(key, key.empty() ? mail->LocalId : by_message_id ? mail->OrigDate : 0);
  };
  // unique drops only neighbours, so equal keys must first be brought together. The stable sort
  // keeps the earliest of them in front, and that is the one that stays.
  std::ranges::stable_sort(*mails, {}, key_of);
  mails->erase(std::ranges::unique(*mails, {}, key_of).begin(), mails->end());
}

bool IsOwnAddress(int64_t account, std::string_view address) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info || address.empty()) return false;
  return platform::EqualsIgnoringCase(address, info->meta.email) || FindAlias(*info, address);
}

void AddLowercaseAddresses(std::set<std::string>* set, const std::vector<entity::MailAddress>& addresses) {
  for (const entity::MailAddress& address : addresses) set->insert(platform::ToLowerAscii(address.mail));
}

// The name is the account's own for its main address, else that of the alias entry, and at last
// the part before the "@". `is_alias` says only that this is not the main address; whether it
// belongs to the account at all is for IsOwnAddress to tell.
bool GetSenderDisplayName(int64_t account, std::string_view address, std::string* name, bool* is_alias) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info || address.empty()) return false;
  *is_alias = !platform::EqualsIgnoringCase(address, info->meta.email);
  *name = *is_alias ? "" : std::string(shared::TrimAscii(qx::GetAccountSenderName(account)));
  // The main address gets here too when the account's name is blank, and can take the name of an
  // entry with the same address.
  if (const entity::MailAddress* alias = FindAlias(*info, address); alias && name->empty()) *name = alias->name;
  if (name->empty()) *name = address.substr(0, address.find('@'));
  return true;
}

std::string FormatSenderAddress(int64_t account, std::string_view address, bool* is_alias) {
  std::string name;
  return GetSenderDisplayName(account, address, &name, is_alias) ? FormatString("%s<%s>", name, address) : "";
}

// Goes from the account to the id of its signature and on to the cached item; a gap on the way
// returns before the outputs are touched.
void GetSignatureContent(int64_t account, int* kind, std::string* content) {
  const cache::AccountInfoPtr info = cache::ResolveWebmailAccount(account);
  const std::string id = info ? qx::GetAccountSignatureId(*info) : "";
  const auto signature = id.empty() ? nullptr : cache::GetSignatureCache()->GetItem(id);
  if (!signature) return;
  *kind = signature->kind();
  *content = FillSignature(signature->content);
}

// Counts the distinct people whom an answer would reach. For a mail from Bob to the user and Carol
// these are Bob and Carol, so both answers are offered. From Bob to the user alone only Bob is
// left, and reply all is not offered.
void CheckReplyAllAvailable(const entity::MailMeta& mail, bool* reply, bool* reply_all) {
  // Without the account IsOwnAddress would be false for every address, and the user would be
  // counted as somebody else.
  if (!cache::GetAccount(mail.account_id)) return;
  std::set<std::string> people;
  for (const entity::AddressList* list : {&mail.Tos, &mail.Ccs, &mail.Bccs}) {
    AddLowercaseAddresses(&people, list->items());
  }
  // In a mail from the user the sender is not added and the recipients stay as they are, own
  // addresses included. Two recipients then give only reply all, one gives only reply.
  const bool is_own = IsOwnAddress(mail.account_id, mail.Froms.mail);
  if (!is_own) {
    AddLowercaseAddresses(&people, {mail.Froms});
    std::erase_if(people, [&](const std::string& address) { return IsOwnAddress(mail.account_id, address); });
  }
  *reply_all = people.size() > 1;
  *reply = !is_own || !*reply_all;
}

}  // namespace ui
