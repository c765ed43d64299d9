#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "entity/mail_meta.h"

// The short texts by which every list and popup shows a mail: who, what about, and when. UI thread.
namespace ui {

// "Me" for `account_address` (in lower case; "" for none), else the name of the mail group, of the contact, the name
// that came with the address, or what stands before its "@". A name that reads like another address is none.
std::string FormatAddressDisplayName(std::string_view account_address, bool use_contacts,
                                     const entity::MailAddress& address);
void FillMailDisplayNames(entity::MailMeta* mail);     // all its addresses get those names
std::string GetMailQunName(std::string_view address);  // "": no mail group, or nobody is logged in to the cloud

std::string GetMailSubjectText(const entity::MailMeta& mail);  // or that it has none

// The recipients of what the user wrote, else the sender.
std::string GetMailCorrespondentText(const entity::MailMeta& mail);
entity::MailAddress GetCorrespondent(const entity::MailMeta& mail);            // the first of them
std::string GetMailSenderText(const entity::MailMeta& mail, bool* is_myself);  // "" for the user's own
std::string GetCorrespondenceSenderText(const entity::MailMeta& mail);

// As short as its age allows: "9:05", yesterday, the weekday, "5-7", "2023-5-7". `full` may be null.
std::string FormatMailTime(int64_t ms, std::string* full = nullptr);

}  // namespace ui
