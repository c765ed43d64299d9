/*
 * Turns mails into the short texts of lists and popups. Most callers first find out which address
 * is the user's own, then let FormatAddressDisplayName choose a name for each address, and put a
 * fixed text where nothing is left. For mails in outgoing mailboxes the recipients take the
 * sender's place. Names and subjects written by strangers are reduced to one visible line before
 * they are shown.
 */
#include "ui/mail_commands/mail_display_text.h"

#include <algorithm>

#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"
#include "ui/fields/calendar_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

// In lower case; "" if the account is not cached, and then IsMyself matches nobody.
std::string GetLoginAddress(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  return info ? platform::ToLowerAscii(info->config.GetUserName()) : "";
}

bool IsMyself(std::string_view account_address, const entity::MailAddress& address) {
  return !account_address.empty() && platform::EqualsIgnoringCase(address.mail, account_address);
}

std::string OrText(std::string text, std::string_view id) {
  return text.empty() ? GetStringById(id) : text;
}

// Counted in dates, since not every day has 24 hours.
int64_t GetDayNumber(const platform::CalendarTime& time) {
  // Both dates are read as midnight UTC, so the division leaves no remainder and neighbouring
  // dates differ by exactly 1, even across a change to summer time.
  return platform::FromUtc({.year = time.year, .month = time.month, .day = time.day}) / 86'400'000;
}

}  // namespace

std::string GetMailQunName(std::string_view address) {
  if (!cache::GetAppCloudCache()->HasAnyBinding()) return "";
  const auto profile = cache::GetMailQunCache()->GetQunInfo(address);
  return profile ? profile->Name : "";
}

std::string FormatAddressDisplayName(std::string_view account_address, bool use_contacts,
                                     const entity::MailAddress& address) {
  // The order is the rule: the user's own address wins over a mail group, that over a contact, and
  // a contact with a name over the name in the mail.
  if (IsMyself(account_address, address)) return GetStringById("STRID_MAIL_MYSELF");
  if (std::string name = GetMailQunName(address.mail); !name.empty()) return name;
  entity::ContactView contact;
  const bool known = use_contacts && cache::FindContact(address.mail, &contact) && !contact.Name.empty();
  constexpr int kLongest = 200, kEnough = 10 * kLongest;  // nobody reads more, and a page would hold nothing else
  // Cut twice: to 2000 units so that a huge name costs little to clean, then to 200, so that what
  // the cleaning drops does not use up the length.
  const std::string_view written = shared::Utf16Prefix(known ? contact.Name : address.name, kEnough);
  const std::string name(shared::Utf16Prefix(shared::KeepVisibleLine(written), kLongest));
  const std::string mail = shared::KeepVisibleLine(address.mail);
  // A stranger whose name is the very text for "me" would pass for the user, so the address is
  // shown instead.
  if (shared::NamesOtherAddress(name, mail) || name == GetStringById("STRID_MAIL_MYSELF")) return mail;
  if (!name.empty() && name != mail) return name;
  const size_t at = mail.find('@');
  return at == 0 || at != mail.rfind('@') ? mail : mail.substr(0, at);
}

std::string GetMailSubjectText(const entity::MailMeta& mail) {
  return OrText(shared::KeepVisibleLine(mail.Subject), "STRID_MAIL_NO_SUBJECT");
}

void FillMailDisplayNames(entity::MailMeta* mail) {
  const std::string own = GetLoginAddress(mail->account_id);
  const auto fill = [&own](entity::MailAddress* address) {
    // An empty address stays empty and gets no invented name.
    if (!address->empty()) address->name = FormatAddressDisplayName(own, true, *address);
  };
  fill(&mail->Froms);
  fill(&mail->Sender);
  for (entity::AddressList* list : {&mail->Tos, &mail->Ccs, &mail->Bccs}) {
    if (list->empty()) continue;
    // The names are changed in a copy of the items, which then replaces the list as a whole.
    std::vector<entity::MailAddress> addresses = list->items();
    std::ranges::for_each(addresses, [&](entity::MailAddress& address) { fill(&address); });
    *list = std::move(addresses);
  }
}

std::string GetMailCorrespondentText(const entity::MailMeta& mail) {
  const std::string own = GetLoginAddress(mail.account_id);
  if (!qx::MailboxUtil::IsOutgoingMailboxType(qx::MailboxUtil::GetMailboxType(mail.account_id, mail.Mailbox))) {
    return OrText(FormatAddressDisplayName(own, true, mail.Froms), "STRID_MAIL_NO_FROM");
  }
  std::string text;
  for (const entity::MailAddress& recipient : mail.Tos) {
    if (!text.empty()) text += "、";
    text += FormatAddressDisplayName(own, true, recipient);
  }
  return OrText(std::move(text), "STRID_MAIL_NO_TOS");
}

entity::MailAddress GetCorrespondent(const entity::MailMeta& mail) {
  const int mailbox = qx::MailboxUtil::GetMailboxType(mail.account_id, mail.Mailbox);
  // A draft without recipients has nobody to name yet, so the sender is returned, and front() is
  // never called on an empty list.
  const bool written = qx::MailboxUtil::IsOutgoingMailboxType(mailbox) && !mail.Tos.items().empty();
  return written ? mail.Tos.items().front() : mail.Froms;
}

std::string GetMailSenderText(const entity::MailMeta& mail, bool* is_myself) {
  *is_myself = IsMyself(GetLoginAddress(mail.account_id), mail.Froms);
  // The own address has been ruled out just before, so "" spares a second comparison.
  return *is_myself ? "" : FormatAddressDisplayName("", true, mail.Froms);
}

std::string GetCorrespondenceSenderText(const entity::MailMeta& mail) {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(mail.account_id);
  // Compares with the account's email, while the functions above take its login name. Without the
  // account nobody counts as "me".
  return OrText(FormatAddressDisplayName(account ? account->email : "", true, mail.Froms), "STRID_MAIL_NO_FROM");
}

std::string FormatMailTime(int64_t ms, std::string* full) {
  const platform::CalendarTime time = platform::ToLocal(ms), now = platform::ToLocal(platform::NowMs());
  if (full) {
    *full = FormatString("%d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day, time.hour, time.minute,
                         time.second);
  }
  // Dates count, not hours: at 0:10 a mail of 23:50 is already "yesterday". A time in the future
  // gives a negative number on later days and falls through to the plain date.
  const int64_t days_ago = GetDayNumber(now) - GetDayNumber(time);
  if (days_ago == 0) return FormatString("%d:%02d", time.hour, time.minute);
  if (days_ago == 1) return GetStringById("STRID_YESTERDAY");
  // Six days at most, since after seven the weekday would be the same as today's.
  if (days_ago > 1 && days_ago < 7) return CalendarUtil::GetWeekdayName(time.weekday);
  if (time.year != now.year) return FormatString("%d-%d-%d", time.year, time.month, time.day);
  return FormatString("%d-%d", time.month, time.day);
}

}  // namespace ui
