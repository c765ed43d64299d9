#include "ui/webview/attachment_drag.h"

#include <algorithm>
#include <set>

#include "engine/fetching/mail_fetch_service.h"
#include "engine/pages/mail_files.h"
#include "entity/attachment_file.h"
#include "platform/base/task.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/files/saved_files.h"
#include "platform/window/offered_data.h"
#include "shared/json.h"
#include "storage/account/account_path_provider.h"

namespace ui {
namespace {

// Stored files have names of their own, and nobody else may change them. Each drag has new copies: where it ends, one
// of them may be worked on.
std::vector<std::string> MakeNamedCopies(const entity::MailKey& mail, const std::vector<entity::AttachmentPtr>& files) {
  std::vector<std::string> paths;
  for (const entity::AttachmentPtr& file : files) {
    if (!qx::IsAttachmentDownloaded(*file)) continue;
    const std::string shown = storage::MakeAttachmentFilePath(mail.account_id, file->LocalId, qx::GetSaveName(*file));
    const std::string parent = platform::FolderOf(shown);
    if (!platform::CreateFolder(parent)) continue;
    const std::string folder = platform::CreateTemporaryFolder(parent, "drag");
    const std::string copy = platform::JoinPath(folder, platform::NameOf(shown));
    const auto make = [&] { return platform::CopyPath(entity::GetFilePath(*file), copy); };
    if (!folder.empty() && platform::SaveForUser(copy, make)) paths.push_back(copy);
  }
  return paths;
}

// Does nothing when the button was released meanwhile.
void DragFiles(platform::WindowId source, const entity::MailKey& mail, const std::vector<entity::AttachmentPtr>& files,
               const qx::JsQueryPtr& query) {
  platform::WorkerPool::PostForResult([mail, files] { return MakeNamedCopies(mail, files); },
                                      [source, query](const std::vector<std::string>& paths) {
                                        if (paths.empty()) return query->Failure(-1, "No files");
                                        query->Success();
                                        platform::DragData(source, {.files = paths}, nullptr, {});
                                      });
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
    const auto brought = std::make_shared<std::vector<entity::AttachmentPtr>>(files);
    const auto all_here = platform::AtLastRelease([=] { DragFiles(source, mail, *brought, query); });
    for (entity::AttachmentPtr& file : *brought) {
      if (file->IsHuge() || qx::IsAttachmentDownloaded(*file)) continue;
      qx::FetchFile({mail, file->LocalId}, [&file, brought, all_here](const entity::AttachmentPtr& now, const auto&) {
        if (now) file = now;
      });
    }
  });
}

}  // namespace ui
