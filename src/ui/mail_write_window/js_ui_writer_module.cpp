/*
 * Answers the page's request to open one of the files of the mail being written. The page sends an
 * id, which is looked up in the controller's mail: a huge file opens as a link, another one is
 * previewed from its local path on a worker pool.
 */
#include "ui/mail_write_window/js_ui_writer_module.h"

#include <algorithm>

#include "engine/pages/attachment_preview.h"
#include "engine/pages/js_hooks.h"
#include "shared/json.h"
#include "ui/mail_write_window/mail_write_controller.h"
#include "ui/mail_write_window/mail_write_window.h"

namespace ui {

JsUIWriterModule::JsUIWriterModule(MailWriteWindow* window, std::shared_ptr<const MailWriteController> mail)
    : JsModule("writer"), window_(window), mail_(std::move(mail)) {
  RegisterMethod("previewAttachment", [this](const std::string& params, const qx::JsQueryPtr& query) {
    int64_t id = 0;
    if (!shared::JsonRead(params).Get("attachmentId", &id)) return query->Failure(-1, "Invalid parameters");
    // The page hears only that its request was understood; a file that is not found is told to the
    // user in a message.
    query->Success();
    PreviewAttachment(id);
  });
}

void JsUIWriterModule::PreviewAttachment(int64_t id) const {
  // The window is held weakly and may have gone before the page asks.
  if (!window_) return;
  const platform::WindowId owner = window_->GetHandle();
  const auto is_asked = [id](const entity::MailAttachmentPtr& file) { return file->LocalId == id; };
  const auto& files = mail_->mail().attachments;
  const auto& huge = mail_->mail().huge_attachments;
  if (const auto link = std::ranges::find_if(huge, is_asked); link != huge.end()) {
    return qx::GetJsHooks().open_link(owner, static_cast<const entity::HugeMailAttachment&>(**link).HudgeAttachUrl, "");
  }
  const auto file = std::ranges::find_if(files, is_asked);
  if (file == files.end()) return qx::GetJsHooks().show_message(owner, "STRID_MAIL_WRITE_SOURCE_NOT_EXISTS");
  const int64_t account = mail_->account().id;
  const std::string& path = (*file)->LocalPath;
  // With a negative id the preview's path is made from the id and the local path, else from the
  // file's record.
  const std::string copy =
      id < 0 ? qx::MakeVirtualPartPreviewPath(account, id, path) : qx::MakeAttachmentPreviewPath(account, file->get());
  qx::win::PreviewAttachmentOnWorkerPool(owner, account, path, copy, true, true);
}

}  // namespace ui
