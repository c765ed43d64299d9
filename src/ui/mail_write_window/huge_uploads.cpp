#include "ui/mail_write_window/huge_uploads.h"

#include <algorithm>

namespace ui {

void HugeUploads::Start(int64_t id, int64_t account, const std::string& path, Callback done) {
  std::erase_if(uploads_, [id](const Upload& upload) { return upload.id == id; });
  uploads_.push_back({.id = id, .account = account, .path = path, .done = std::move(done)});
  RunNext();
}

void HugeUploads::Stop(int64_t id) {
  std::erase_if(uploads_, [id](const Upload& upload) { return upload.id == id; });
  RunNext();
}

std::optional<HugeUploads::Progress> HugeUploads::GetProgress(int64_t id) const {
  const auto upload = std::ranges::find(uploads_, id, &Upload::id);
  return upload == uploads_.end() ? std::nullopt : upload->progress;
}

void HugeUploads::RunNext() {
  if (uploads_.empty() || uploads_.front().flow) return;
  Upload& next = uploads_.front();
  next.flow = std::make_unique<qx::UploadHugeAttachment>(
      next.account, next.path,
      [this, id = next.id](const qx::HugeAttachUploadResult& result, const shared::ErrorPtr& error) {
        DidUpload(id, result, error);
      },
      [this, &next](int64_t sent, int64_t size) {
        next.progress = {.sent = sent, .size = size};
        if (moved_) moved_();
      });
  next.flow->Start();
}

void HugeUploads::DidUpload(int64_t id, const qx::HugeAttachUploadResult& result, const shared::ErrorPtr& error) {
  const auto found = std::ranges::find(uploads_, id, &Upload::id);
  if (found == uploads_.end()) return;
  std::list<Upload> ended;  // `result` is the flow's
  ended.splice(ended.begin(), uploads_, found);
  RunNext();
  ended.front().done(result, error);  // the owner may end this
}

}  // namespace ui
