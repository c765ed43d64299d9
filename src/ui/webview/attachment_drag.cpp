#include "ui/webview/attachment_drag.h"

#include <algorithm>
#include <set>

#include "engine/fetching/mail_fetch_service.h"
#include "engine/pages/mail_files.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/window/offered_data.h"
#include "shared/json.h"
#include "storage/account/account_path_provider.h"

namespace ui {
namespace {

// The names of stored files are not those that their senders gave.
std::vector<std::string> MakeNamedCopies(const entity::MailKey& mail, const std::vector<entity::AttachmentPtr>& files) {
  std::vector<std::string> paths;
  for (const entity::AttachmentPtr& file : files) {
    if (!qx::IsAttachmentDownloaded(*file)) continue;
    const std::string path = storage::MakeAttachmentFilePath(mail.account_id, file->LocalId, qx::GetSaveName(*file));
    const bool is_there =
        path == file->download_path || platform::PathExists(path) ||
        (platform::CreateFolder(platform::FolderOf(path)) && platform::CopyPath(file->download_path, path));
    if (is_there) paths.push_back(path);
  }
  return paths;
}

}  // namespace

void DragAttachments(platform::WindowId source, const std::string& request, const qx::JsQueryPtr& query) {
  const shared::Json json = shared::JsonRead(request);
  entity::MailKey mail;
  std::set<int64_t> ids;
  if (const shared::Json* attachments = json.Find("attachments")) {
    for (const shared::Json& attachment : attachments->items()) ids.insert(attachment.Get("id", int64_t{0}));
  }
  const bool whole = json.Get("accountId", &mail.account_id) && json.Get("mailId", &mail.mail_id);
  if (!whole || ids.empty() || ids.contains(0)) return query->Failure(-1, "Invalid parameters");
  qx::LoadAttachments(mail, [=](std::vector<entity::AttachmentPtr> files) {
    std::erase_if(files, [&](const entity::AttachmentPtr& file) { return !ids.contains(file->LocalId); });
    platform::WorkerPool::PostForResult([mail, files] { return MakeNamedCopies(mail, files); },
                                        [source, query](const std::vector<std::string>& paths) {
                                          if (paths.empty()) return query->Failure(-1, "No files");
                                          query->Success();
                                          platform::DragData(source, {.files = paths}, nullptr, {});
                                        });
  });
}

}  // namespace ui
