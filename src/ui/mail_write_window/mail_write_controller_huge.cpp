#include <algorithm>

#include "engine/pages/mail_virtual_part_mapper.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/shell.h"
#include "ui/mail_write_window/mail_write_controller.h"

namespace ui {
namespace {

using HugePtr = std::shared_ptr<entity::HugeMailAttachment>;

HugePtr AsHuge(const entity::MailAttachmentPtr& file) {
  return std::dynamic_pointer_cast<entity::HugeMailAttachment>(file);
}

// Those that this window has added: an upload, or what became of it.
std::vector<HugePtr> GetAdded(const entity::Mail& mail) {
  std::vector<HugePtr> added;
  for (const entity::MailAttachmentPtr& file : mail.huge_attachments) {
    if (const HugePtr huge = AsHuge(file); huge && huge->upload) added.push_back(huge);
  }
  return added;
}

}  // namespace

entity::MailAttachmentPtr MailWriteController::AddHugeAttachment(const std::string& path) {
  const std::optional<platform::FileInfo> info = platform::GetFileInfo(path);
  if (!info || info->folder) return nullptr;
  const auto file = std::make_shared<entity::HugeMailAttachment>();
  file->account_id = account().id;
  file->Size = static_cast<uint64_t>(info->size);
  file->Name = platform::NameOf(path);
  file->ContentType = platform::GetMimeType(platform::ExtensionOf(path));
  file->LocalPath = path;
  file->LocalId = qx::MailVirtualPartMapper::GetInstance()->AddPath(path);
  file->upload = std::make_shared<entity::HugeUpload>();
  mail_->huge_attachments.push_back(file);
  UpdateFiles();
  return file;
}

void MailWriteController::UploadHugeFile(int64_t id, HugeCallback done) {
  const std::vector<HugePtr> added = GetAdded(*mail_);
  const auto found = std::ranges::find(added, id, &entity::MailAttachment::LocalId);
  if (found == added.end()) return;
  const HugePtr file = *found;
  file->upload->uploaded = false;
  const std::optional<platform::FileInfo> info = platform::GetFileInfo(file->LocalPath);
  file->upload->failed = !info;
  if (!info) {
    return done(*file, {}, std::make_shared<shared::Error>(shared::Error::kNone, 1, "", " Attach path is not exists."));
  }
  file->Size = static_cast<uint64_t>(info->size);
  uploads_.Start(
      id, account().id, file->LocalPath,
      [file, done = std::move(done)](const qx::HugeAttachUploadResult& result, const shared::ErrorPtr& error) {
        file->upload->failed = error || result.url.empty();
        file->upload->uploaded = !file->upload->failed;
        if (file->upload->uploaded) {
          file->HudgeAttachUrl = result.url;
          file->HudgeAttachExpiredDate = result.expire_time > 0 ? result.expire_time : -1;
          file->upload->file_id = result.fid;
          file->upload->expires = file->HudgeAttachExpiredDate;
        }
        done(*file, result, error);
      });
}

bool MailWriteController::HasHugeUploads() const {
  return !GetAdded(*mail_).empty();
}

bool MailWriteController::IsUploading() const {
  return std::ranges::any_of(GetAdded(*mail_),
                             [](const HugePtr& file) { return !file->upload->uploaded && !file->upload->failed; });
}

int MailWriteController::CountFailedHugeAttachments() const {
  return static_cast<int>(
      std::ranges::count_if(GetAdded(*mail_), [](const HugePtr& file) { return file->upload->failed; }));
}

int MailWriteController::CountExpiredHugeAttachments() const {
  const int64_t now = platform::NowSeconds();
  return static_cast<int>(std::ranges::count_if(mail_->huge_attachments, [now](const auto& file) {
    const HugePtr huge = AsHuge(file);
    return huge && huge->HudgeAttachExpiredDate > 0 && huge->HudgeAttachExpiredDate <= now;
  }));
}

std::vector<entity::MailAttachmentPtr> MailWriteController::GetAddedHugeFiles() const {
  const std::vector<HugePtr> added = GetAdded(*mail_);
  return {added.begin(), added.end()};
}

// A link to half a file is none. The files themselves are the user's, wherever they lie.
void MailWriteController::KeepHugeLinks(entity::Mail* mail) {
  std::erase_if(mail->huge_attachments, [](const entity::MailAttachmentPtr& file) {
    const HugePtr huge = AsHuge(file);
    return huge && huge->upload && !huge->upload->uploaded;
  });
  for (const entity::MailAttachmentPtr& file : mail->huge_attachments) file->LocalPath.clear();
  mail->UpdateHasAttachments();
}

}  // namespace ui
