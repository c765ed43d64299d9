/*
 * Works through a queue of picture files, one upload at a time. Upload adds to the queue and
 * starts it when idle, and UploadNext takes the front one. Success, refusal and cancel meet in
 * DidUpload, which reports the URL or "" and goes on.
 */
#include "ui/portrait/picture_uploader.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/services/picture_upload.h"
#include "ui/msgbox/msg_box.h"
#include "ui/portrait/upload_wait.h"

namespace ui {
namespace {

constexpr int64_t kTooLarge = 1 << 20;

bool IsPicture(const std::string& path) {
  const std::string ending = platform::ToLowerAscii(platform::ExtensionOf(path));
  constexpr std::string_view kEndings[] = {".bmp", ".gif", ".jpg", ".jpeg", ".png"};
  return std::ranges::find(kEndings, ending) != std::end(kEndings);
}

}  // namespace

void PictureUploader::Upload(WindowId owner, const std::vector<std::string>& paths, bool temporary) {
  owner_ = owner;
  // Runs when the last holder lets go of the path, so a temporary file stays on disk while its
  // upload runs.
  const auto release = [temporary](const std::string* path) {
    if (temporary) platform::DeletePath(*path, false);
    delete path;
  };
  for (const std::string& path : paths) {
    if (IsPicture(path)) waiting_.emplace_back(new std::string(path), release);
  }
  if (!busy_) UploadNext();
}

void PictureUploader::UploadNext() {
  busy_ = !waiting_.empty();
  if (!busy_) return;
  const std::shared_ptr<const std::string> path = waiting_.front();
  waiting_.pop_front();
  const std::optional<platform::FileInfo> file = platform::GetFileInfo(*path);
  // 1048575 bytes still go, 1048576 do not. A missing file gets the same text.
  if (!file || file->size >= kTooLarge) return Refuse("STRID_SETTING_SIGNATURE_PICTURE_SIZE_EXCEED");
  const auto wait = UploadWait::Start(owner_, UploadWaitWindow::kPicture, *path, ToWeakCallback([this] {
                                        // Emptied first, so that DidUpload reports a single "" and
                                        // finds nothing more to start.
                                        waiting_.clear();
                                        DidUpload(true, "");
                                      }));
  xqp::UploadPicture(*path, ToWeakCallback([this, wait, path](bool done, const std::string& url) {
    if (wait->Finish()) DidUpload(done, url);
  }));
}

void PictureUploader::DidUpload(bool done, const std::string& url) {
  if (!done) return Refuse("STRID_SETTING_SIGNATURE_PICTURE_UPLOAD_FAIL");
  uploaded_(url);
  UploadNext();
}

void PictureUploader::Refuse(const char* text_id) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetIconType(MsgBox::kIconWrong);
  box->SetButtonTexts("STRID_OK", "", "");
  // The queue rests until the box closes; then this picture is reported as "" and the next one
  // starts.
  box->ShowModal(owner_, ToWeakCallback([this](int) { DidUpload(true, ""); }));
}

}  // namespace ui
