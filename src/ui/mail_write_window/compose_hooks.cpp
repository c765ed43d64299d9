/*
 * Fills the shared window hooks with the functions that open, answer, edit and configure a written
 * mail, and small lambdas turn the hooks' plain arguments into the types that these functions
 * take.
 */
#include "ui/mail_write_window/compose_hooks.h"

#include "ui/base/window_hooks.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_configs.h"
#include "ui/mail_write_window/mail_write_window.h"

namespace ui {

void InstallComposeHooks() {
  WindowHooks& hooks = GetWindowHooks();
  hooks.write_mail = WriteMail;
  hooks.write_mail_to = WriteMailToLink;
  hooks.write_mail_with_files = WriteMailWithFiles;
  hooks.answer_mail = [](const entity::MailMetaPtr& mail, int write_type) {
    BuildMailWriteWindow(mail->account_id, mail->LocalId, static_cast<MailWriteType>(write_type));
  };
  hooks.rewrite_mail = [](int64_t account, int64_t mail) { EditMail({account, mail}); };
  hooks.insert_clipboard_picture = [](WindowEx* window) {
    // A window of another class, or null, is passed over, since the cast gives null for both.
    if (auto* const compose = dynamic_cast<MailWriteWindow*>(window)) compose->InsertClipboardPicture();
  };
  hooks.compose_settings = {LoadMailWriteConfigs, MakeMailWriteConfigsSaver};
}

}  // namespace ui
