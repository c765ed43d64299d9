#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>

#include "engine/cloud_files/upload_huge_attachment.h"

namespace ui {

// Takes the large files of a mail that is being written to the account's space, one after the other. Gone with its
// owner, who then hears nothing. UI thread.
class HugeUploads {
 public:
  using Callback = qx::UploadHugeAttachment::CompleteCallback;
  struct Progress {
    int64_t sent = 0, size = 0;
  };

  void Start(int64_t id, int64_t account, const std::string& path, Callback done);  // in place of an earlier one
  void Stop(int64_t id);                                                            // its callback hears nothing
  std::optional<Progress> GetProgress(int64_t id) const;                            // none: it has not begun
  // Asked before each upload whether the account's server lets the user in. Without that none of them goes up.
  using Login = std::function<void(int64_t account, std::function<void(const shared::ErrorPtr& error)> done)>;
  void SetLogin(Login log_in) { log_in_ = std::move(log_in); }
  void SetMoveCallback(std::function<void()> moved) { moved_ = std::move(moved); }  // a piece has arrived

 private:
  struct Upload {
    int64_t id = 0, account = 0;
    std::string path;
    Callback done;
    std::optional<Progress> progress;
    std::unique_ptr<qx::UploadHugeAttachment> flow;
    bool logged_in_again = false;  // once, when the session had ended
  };
  void RunNext();
  void DidLogIn(int64_t account, const shared::ErrorPtr& error);
  void Begin(Upload* upload);
  void DidUpload(int64_t id, const qx::HugeAttachUploadResult& result, const shared::ErrorPtr& error);

  std::list<Upload> uploads_;  // the first one runs
  std::function<void()> moved_;
  Login log_in_;
  int64_t logging_in_ = 0;  // the account
  platform::WeakBinder weak_;
};

}  // namespace ui
