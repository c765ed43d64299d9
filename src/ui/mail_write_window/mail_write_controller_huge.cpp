/*
 * Follows files too large for a mail from being added, through upload and link, into a stored
 * draft and back out of it. Each such file carries an `upload` record that these methods share:
 * uploaded, failed, or neither while the link is still to come. A file is added first and its
 * upload started by id; the answer goes into the record, from which the counts and the progress
 * are read. KeepHugeLinks folds the record into "ContentId" and KnowHugeFiles restores it, so
 * these two must change together.
 */
#include <algorithm>

#include "engine/pages/mail_virtual_part_mapper.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/shell.h"
#include "protocol/rorav/core.h"
#include "shared/json.h"
#include "ui/mail_write_window/mail_write_controller.h"

namespace ui {
namespace {

using HugePtr = std::shared_ptr<entity::HugeMailAttachment>;

HugePtr AsHuge(const entity::MailAttachmentPtr& file) {
  return std::dynamic_pointer_cast<entity::HugeMailAttachment>(file);
}

// Those that this window has added: an upload, or what became of it.
std::vector<HugePtr> GetAdded(const entity::Mail& mail) {
  // The list is new, but its pointers are those of the mail, so a change to a file's record
  // reaches the mail.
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
  // The record marks the file as added here; without it GetAdded would pass over the file and
  // UploadHugeFile could not find it. Nothing goes up yet.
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
  // A second try starts like a first one. Clearing the id also takes the file off the list of
  // GetGoneHugeFiles.
  file->upload->uploaded = false;
  file->upload->file_id.clear();
  const std::optional<platform::FileInfo> info = platform::GetFileInfo(file->LocalPath);
  // A file that has vanished fails at once, and `done` is then called before this method returns.
  file->upload->failed = !info;
  if (!info) {
    return done(*file, {}, std::make_shared<shared::Error>(shared::Error::kNone, 1, "", " Attach path is not exists."));
  }
  file->Size = static_cast<uint64_t>(info->size);
  // The answer holds the file and not the controller, so the record is filled in even if the file
  // has left the mail.
  uploads_.Start(
      id, account().id, file->LocalPath,
      [file, done = std::move(done)](const qx::HugeAttachUploadResult& result, const shared::ErrorPtr& error) {
        // An answer without a link is a failure too, even if no error came with it.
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

int MailWriteController::CountExpiredHugeAttachments(int64_t at) const {
  // Links taken over from another mail count as well as added files. With `at` 1000, a file that
  // expires at 1000 counts; one with 1001, or with -1 for no expiry, does not.
  return static_cast<int>(std::ranges::count_if(mail_->huge_attachments, [at](const auto& file) {
    const HugePtr huge = AsHuge(file);
    return huge && huge->HudgeAttachExpiredDate > 0 && huge->HudgeAttachExpiredDate <= at;
  }));
}

void MailWriteController::KnowHugeFiles() {
  for (const entity::MailAttachmentPtr& file : mail_->huge_attachments) {
    const HugePtr huge = AsHuge(file);
    if (!huge || huge->upload || huge->ContentId.empty()) continue;
    huge->upload = std::make_shared<entity::HugeUpload>();
    // Without a link, "ContentId" is the local path of an unfinished file; with one, it is the id
    // that the server gave.
    if (huge->HudgeAttachUrl.empty()) {
      huge->LocalPath = huge->ContentId;
      continue;
    }
    huge->upload->uploaded = true;
    huge->upload->file_id = huge->ContentId;
    huge->upload->expires = huge->HudgeAttachExpiredDate;
  }
}

void MailWriteController::CheckHugeLinks(std::function<void()> done) {
  std::vector<std::pair<int64_t, HugePtr>> own;
  for (const HugePtr& file : GetAdded(*mail_)) {
    int64_t id = 0;
    // The server lists one account's files, so a link from another account would wrongly look
    // deleted.
    const bool is_here = file->upload->uploaded && file->account_id == account().id;
    if (is_here && shared::Json(file->upload->file_id).Read(&id)) own.emplace_back(id, file);
  }
  if (own.empty()) return done();
  rorav::Core::GetInstance()->ListHugeAttachments(
      account().id,
      ToWeakCallback([own, done = std::move(done)](const shared::ErrorPtr& error,
                                                   const std::vector<rorav::HugeAttachmentEntry>& stored) {
        for (const auto& [id, file] : own) {
          // If the mail has 7 and 9 and the server lists only 7, then 9 is gone. After an error
          // nothing is known, and all links stay as they are.
          const bool is_gone =
              !error && std::ranges::find(stored, id, &rorav::HugeAttachmentEntry::fid) == stored.end();
          if (!is_gone) continue;
          file->upload->uploaded = false;
          file->upload->failed = true;  // and keeps its id, unlike one that never went up
        }
        done();
      }));
}

std::vector<std::pair<int64_t, MailWriteView::FileStatus>> MailWriteController::GetGoneHugeFiles() const {
  std::vector<std::pair<int64_t, MailWriteView::FileStatus>> gone;
  for (const HugePtr& file : GetAdded(*mail_)) {
    if (!file->upload->failed || file->upload->file_id.empty()) continue;
    // Only a file that is still on this computer can go up again.
    const bool is_here = platform::PathExists(file->LocalPath);
    gone.emplace_back(file->LocalId, is_here ? MailWriteView::kFileGone : MailWriteView::kFileLost);
  }
  return gone;
}

bool MailWriteController::HasRoomForFailed(int64_t free) const {
  return std::ranges::any_of(GetAdded(*mail_), [free](const HugePtr& file) {
    // One file that fits is enough, and it must be smaller than the space: with 50 free, failed
    // files of 30 and 80 give true, a single one of 50 false.
    return file->upload->failed && static_cast<int64_t>(file->Size) < free;
  });
}

std::pair<int64_t, int64_t> MailWriteController::GetTransfer() const {
  int64_t total = GetAttachmentTotal(), waiting = 0;
  for (const entity::MailAttachmentPtr& file : mail_->huge_attachments) total += static_cast<int64_t>(file->Size);
  for (const HugePtr& file : GetAdded(*mail_)) {
    // A failed file counts as through, or the transfer would never reach its total.
    if (file->upload->uploaded || file->upload->failed) continue;
    const std::optional<HugeUploads::Progress> progress = uploads_.GetProgress(file->LocalId);
    // With 10 bytes of ordinary files and a huge one of 100, of which 40 are sent, 60 wait and the
    // result is {50, 110}. Without progress the whole file waits.
    waiting += static_cast<int64_t>(file->Size) - (progress ? progress->sent : 0);
  }
  return {total - waiting, total};
}

std::vector<entity::MailAttachmentPtr> MailWriteController::GetAddedHugeFiles() const {
  const std::vector<HugePtr> added = GetAdded(*mail_);
  return {added.begin(), added.end()};
}

// A link to half a file is none, but what is saved by itself remembers the file, so that it goes on after a crash. The
// files themselves are the user's, wherever they lie: the store must not take them for its own. So it has as
// "ContentId" the id that the server gave, or the path of what is not there yet.
void MailWriteController::KeepHugeLinks(entity::Mail* mail, bool with_unfinished) {
  std::erase_if(mail->huge_attachments, [with_unfinished](const entity::MailAttachmentPtr& file) {
    const HugePtr huge = AsHuge(file);
    return huge && huge->upload && !huge->upload->uploaded && !(with_unfinished && !file->LocalPath.empty());
  });
  for (const entity::MailAttachmentPtr& file : mail->huge_attachments) {
    // The path is taken out before it is cleared, as an unfinished file needs it below.
    const std::string path = std::exchange(file->LocalPath, "");
    const HugePtr huge = AsHuge(file);
    file->ContentId.clear();
    if (!huge || !huge->upload) continue;
    if (!huge->upload->uploaded) {
      // A file deleted on the server still has its old link, and KnowHugeFiles would take it for
      // uploaded.
      huge->HudgeAttachUrl.clear();
      file->ContentId = path;
    } else if (huge->account_id == mail->meta->account_id) {
      file->ContentId = huge->upload->file_id;
    }
  }
  mail->UpdateHasAttachments();
}

}  // namespace ui
