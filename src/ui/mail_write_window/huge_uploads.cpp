#include "ui/mail_write_window/huge_uploads.h"

#include <algorithm>
#include <utility>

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
  if (uploads_.empty() || uploads_.front().flow || logging_in_) return;
  if (!log_in_) return Begin(&uploads_.front());
  logging_in_ = true;
  log_in_(uploads_.front().account, weak_.Bind([this](const shared::ErrorPtr& error) { DidLogIn(error); }));
}

void HugeUploads::DidLogIn(const shared::ErrorPtr& error) {
  logging_in_ = false;
  if (!error) return uploads_.empty() ? void() : Begin(&uploads_.front());
  for (const Upload& refused : std::exchange(uploads_, {})) refused.done({}, error);  // the owner may end this
}

void HugeUploads::Begin(Upload* upload) {
  Upload& next = *upload;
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
