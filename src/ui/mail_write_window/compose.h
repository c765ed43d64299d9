#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "ui/mail_write_window/mail_write_type.h"

// How the rest of the client writes mail. Each function opens a compose window, or brings the one to the front that
// holds this draft already. False: the account is not there, or there is nothing to write about; no window opens. What
// fails later (a mail that cannot be loaded) is told in the window. UI thread.
namespace ui {

class MailWriteWindow;

bool WriteMail(int64_t account);
bool WriteMailTo(int64_t account, const std::vector<entity::MailAddress>& recipients);
bool WriteMailToLink(int64_t account, const std::string& mailto);  // false also when it is no mailto link
bool WriteMailToLink(const std::string& mailto);  // from the account that is shown; what cannot be read is told
bool WriteMailWithFiles(int64_t account, const std::vector<std::string>& paths);
bool WriteMailWithAttachments(int64_t account, const std::vector<int64_t>& stored_attachments);

bool AnswerMail(const entity::MailKey& mail, MailWriteType type);  // Reply, ReplyAll or Forward
bool EditMail(const entity::MailKey& mail);    // goes on with a draft, or with a mail that could not be sent
bool ReEditMail(const entity::MailKey& mail);  // a sent one, as a new mail

// To those who make this program, with its logs, from the account that is shown. CanWriteFeedback: they have an
// address.
bool CanWriteFeedback();
bool WriteFeedback();

// The window that writes this draft or failed mail, and will replace it. Null: none does.
MailWriteWindow* FindMailWriteWindow(const entity::MailKey& mail);

// The same by type, for whoever waits for the outcome (MailWriteWindow::SetSendResultCallback). Null: no window.
MailWriteWindow* BuildMailWriteWindow(int64_t account, int64_t mail, MailWriteType type,
                                      const std::vector<entity::MailAddress>& recipients = {},
                                      const std::vector<int64_t>& stored_attachments = {});
MailWriteWindow* BuildMailWriteWindowWithAttachment(int64_t account, const std::vector<std::string>& paths);
MailWriteWindow* BuildMailWriteWindowWithMail(int64_t account, const entity::Mail& mail);

// "<account>+<mail>:<type>": a mail that is edited has one window, an answer a new one each time.
std::string MakeMailWriteWindowId(int64_t account, int64_t mail, MailWriteType type);

}  // namespace ui
