/*
 * Works out where the copy of an attachment goes and opens the file or its copy with the desktop's
 * program. Checking, copying and opening run on the worker pool, and what goes wrong is told to
 * the user through a message on the main thread.
 */
#include "engine/pages/attachment_preview.h"

#include <memory>

#include "engine/pages/js_hooks.h"
#include "entity/mail_json.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/shell.h"
#include "shared/file_util.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"

namespace qx {

std::string MakeAttachmentPreviewPath(int64_t account, const entity::MailAttachment* attachment) {
  if (!attachment) return {};
  std::string name = shared::AssignAttachmentFileNames({attachment->Clone()}).front();
  // The desktop tends to choose a program by extension, so a name without one gets it from the
  // content type where that is known.
  if (platform::ExtensionOf(name).empty()) {
    const std::string extension = shared::GetFileExtensionForMimeType(attachment->ContentType);
    if (!extension.empty()) name += '.' + extension;
  }
  return storage::MakeAttachmentFilePath(account, attachment->LocalId, name);
}

std::string MakeVirtualPartPreviewPath(int64_t account, int64_t part_id, const std::string& source_path) {
  if (source_path.empty()) return {};
  return storage::MakeAttachmentFilePath(account, part_id, platform::NameOf(source_path));
}

namespace win {
namespace {

void ShowMessage(platform::WindowId owner, const char* text_id) {
  // Only the pointer to the text id is carried over, so it must outlive the task, as string
  // literals do.
  shared::PostTaskToMain([owner, text_id] {
    if (const auto& show = GetJsHooks().show_message) show(owner, text_id);
  });
}

bool MakeCopy(const std::string& source, const std::string& copy, bool read_only) {
  // An earlier copy is deleted before the new one is written; the first step that fails ends the
  // chain.
  if (copy.empty() || !platform::CreateFolder(platform::FolderOf(copy)) || !platform::DeletePath(copy, false) ||
      !platform::CopyPath(source, copy)) {
    LOG(ERROR) << "A file that is to be shown cannot be copied to " << copy;
    return false;
  }
  if (read_only) platform::SetReadOnly(copy, true);
  return true;
}

}  // namespace

void PreviewAttachmentOnWorkerPool(platform::WindowId owner, int64_t account, const std::string& source_path,
                                   const std::string& temp_path, bool copy_first, bool read_only) {
  // Captured by value, because the caller's strings may be gone when the task runs.
  platform::WorkerPool::Post([=] {
    if (source_path.empty() || !platform::PathExists(source_path)) {
      return ShowMessage(owner, "STRID_MAIL_WRITE_SOURCE_NOT_EXISTS");
    }
    const std::string& shown = copy_first ? temp_path : source_path;
    // The name that would be opened is judged, and before copying, so a refused file leaves no
    // copy behind.
    const bool dangerous = shared::HasDangerousName(shown);
    if (!dangerous && copy_first && !MakeCopy(source_path, temp_path, read_only)) {
      return ShowMessage(owner, "STRID_MAIL_PREVIEW_FAILED");
    }
    if (dangerous || !platform::OpenDocument(shown)) ShowMessage(owner, "STRID_MAIL_PREVIEW_REFUSED");
  });
}

}  // namespace win
}  // namespace qx
