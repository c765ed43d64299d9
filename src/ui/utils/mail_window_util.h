#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "entity/account.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "platform/window/events.h"

// What windows ask about lists of mails and about the user's own addresses. UI thread.
namespace ui {

platform::WindowId GetMainWindowHWND();  // the usual owner of dialogs; 0: there is none
int64_t GetShownAccount();               // that of the main window, else the first one; 0: there is none

// The id of a window that exists once for each mail: "12+345".
std::string FormatAccountMailId(int64_t account, int64_t mail);
std::string FormatMailWindowId(const entity::MailMeta& mail);

// The first of equals. Null: none has a date.
entity::MailMetaPtr GetLatestReceivedMail(const entity::MailMetas& mails);
bool HasStarredMail(const entity::MailMetas& mails);
bool AreAllMailsRead(const entity::MailMetas& mails);

// What an action on the selected mails refers to.
struct MailSelectionScope {
  bool one_account = false, one_mailbox = false;
  entity::AccountKey account;  // with one_account
  entity::Mailbox mailbox;     // with one_mailbox
};
MailSelectionScope GetMailSelectionScope(const entity::MailMetas& mails);

// Keeps the first mail of each Message-ID (IMAP) or id on the server (all others), in the order of these keys. Mails
// without a key are not copies of each other.
void RemoveDuplicateMails(int64_t account, entity::MailMetas* mails);

// The account's address or one of its aliases. Here and below the letter case of an address does not count.
bool IsOwnAddress(int64_t account, std::string_view address);
void AddLowercaseAddresses(std::set<std::string>* set, const std::vector<entity::MailAddress>& addresses);

// The name under which the account writes from this address. False: no address, or no such account.
bool GetSenderDisplayName(int64_t account, std::string_view address, std::string* name, bool* is_alias);
std::string FormatSenderAddress(int64_t account, std::string_view address, bool* is_alias);  // "name<address>", or ""

// Of the signature that the account has chosen, with today's date for "$date$". Both stay when it has none.
void GetSignatureContent(int64_t account, int* kind, std::string* content);

// Which of the two to offer. Both stay when the mail's account is gone.
void CheckReplyAllAvailable(const entity::MailMeta& mail, bool* reply, bool* reply_all);

}  // namespace ui
