/*
 * Runs a queue of uploads in which the first entry alone may have a flow. Start and Stop change
 * the queue, and RunNext then asks for the login, if one is set, and begins the first entry.
 * DidLogIn and DidUpload take the answers, remove what has ended and call RunNext before they call
 * back.
 */
#include "ui/mail_write_window/huge_uploads.h"

#include <algorithm>
#include <utility>

#include "protocol/rorav/mail_response.h"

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
  if (!log_in_) return Begin(&uploads_.front());
  const int64_t account = uploads_.front().account;
  // One login per account is awaited at a time: for a second file of the account this returns, and
  // the pending answer serves the queue.
  if (std::exchange(logging_in_, account) == account) return;
  log_in_(account, weak_.Bind([this, account](const shared::ErrorPtr& error) { DidLogIn(account, error); }));
}

// The sender may be another one by now.
void HugeUploads::DidLogIn(int64_t account, const shared::ErrorPtr& error) {
  if (logging_in_ == account) logging_in_ = 0;
  const auto is_meant = [account](const Upload& upload) { return upload.account == account && !upload.flow; };
  if (!error) return !uploads_.empty() && is_meant(uploads_.front()) ? Begin(&uploads_.front()) : RunNext();
  std::list<Upload> refused;
  for (auto next = uploads_.begin(); next != uploads_.end();) {
    const auto upload = next++;
    // `next` has already moved on, so taking this entry out leaves the loop valid.
    if (is_meant(*upload)) refused.splice(refused.end(), uploads_, upload);
  }
  RunNext();
  for (const Upload& upload : refused) upload.done({}, error);  // the owner may end this
}

void HugeUploads::Begin(Upload* upload) {
  Upload& next = *upload;
  next.flow = std::make_unique<qx::UploadHugeAttachment>(
      next.account, next.path,
      [this, id = next.id](const qx::HugeAttachUploadResult& result, const shared::ErrorPtr& error) {
        DidUpload(id, result, error);
      },
      [this, &next](int64_t sent, int64_t size) {
        // The reference to the entry holds because a list never moves its elements, and the flow
        // ends with the entry.
        next.progress = {.sent = sent, .size = size};
        if (moved_) moved_();
      });
  next.flow->Start();
}

void HugeUploads::DidUpload(int64_t id, const qx::HugeAttachUploadResult& result, const shared::ErrorPtr& error) {
  const auto found = std::ranges::find(uploads_, id, &Upload::id);
  if (found == uploads_.end()) return;
  const bool is_logged_out = error && error->domain == rorav::kMailErrorDomain && error->code == rorav::kInvalidSession;
  // An ended session is forgiven once for each upload; the second time its owner gets the error.
  if (is_logged_out && log_in_ && !std::exchange(found->logged_in_again, true)) {
    // The flow is still calling this, so it is kept until the return. Without a flow the entry
    // counts as not begun, and RunNext logs in anew.
    const auto refused = std::move(found->flow);
    return RunNext();
  }
  std::list<Upload> ended;  // `result` is the flow's
  ended.splice(ended.begin(), uploads_, found);
  RunNext();
  ended.front().done(result, error);  // the owner may end this
}

}  // namespace ui
