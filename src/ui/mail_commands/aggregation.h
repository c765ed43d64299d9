#pragma once

#include <cstdint>
#include <string>

#include "platform/window/events.h"
#include "ui/mail_commands/mail_menu_handler.h"

// The user has the mails of a sender, or with a text in the subject, shown as one row. UI thread.
namespace ui {

// Asks first, unless the user has had enough of that.
void AggregateMailsOfContact(platform::WindowId owner, int64_t account, const std::string& address,
                             const std::string& display_name, MailMenuHandler::StatFrom from);
void ShowAggregationSubjectWindow(platform::WindowId owner, int64_t account, const std::string& subject,
                                  MailMenuHandler::StatFrom from);
void ShowAggregationRulesWindow();  // the rules of all accounts

// True: the account can have no more such rules, and the user was told.
bool CheckAggregationLimit(platform::WindowId owner, int64_t account);

}  // namespace ui
