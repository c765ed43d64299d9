/*
 * Loads the stored mail, readdresses it in memory, builds the message text on the file thread and
 * hands it to Send. Each step starts the next from its callback, and a failed load or build ends
 * in Fail.
 */
#include "engine/pop/automator_forward_pop.h"

#include "protocol/mime/message_builder.h"
#include "shared/thread_manager.h"
#include "storage/mail/load_mail.h"

namespace qx {

void AutomatorForwardPOP3::DoRun() {
  storage::LoadFullMail({account_.id, job_.MailId},
                        weak_.Bind([this](const std::shared_ptr<entity::Mail>& mail) { DidLoadMail(mail); }));
}

void AutomatorForwardPOP3::DidLoadMail(const std::shared_ptr<entity::Mail>& mail) {
  if (!mail) return Fail(shared::Error::kDatabase, "Get local mail failure.");
  entity::MailMeta& meta = *mail->meta;
  meta.Froms = sender_;
  meta.Sender = {};
  meta.Tos = std::vector{receiver_};
  // Clears the other addresses, so that the forwarded message names no earlier recipient and sends
  // neither replies nor receipts to them.
  meta.Ccs = meta.Bccs = meta.ReplyTos = meta.DispositionNotifycationTos = {};
  shared::PostTaskForResult(
      shared::QX_FILE,
      [mail] {
        auto message = std::make_shared<std::string>();
        // Null stands for a message that could not be built; the callback turns it into a failure.
        return mime::MessageBuilder(*mail).Write(message.get()) == mime::kBuilt ? message : nullptr;
      },
      weak_.Bind([this](const std::shared_ptr<std::string>& message) {
        message ? Send(message) : Fail(shared::Error::kSystem, "The files of the mail cannot be read.");
      }));
}

}  // namespace qx
