#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "platform/base/weak.h"
#include "protocol/rorav/compose_data.h"
#include "shared/error.h"

namespace qx {

// Before a mail with files is sent or kept as a draft: the server begins a composition that has them all. Those that it
// has already, in the mail that this one answers or in an earlier draft, it takes from there; all others go up in
// pieces.
//
// At the end the pictures of the text lead to the server's copies. These links name the session, so the text may go to
// the composition and nowhere else. UI thread; a deleted flow tells nothing more.
class UploadAttachFlowRorav {
 public:
  using ProgressCallback = std::function<void(int64_t uploaded, int64_t total)>;
  using Callback = std::function<void(const shared::ErrorPtr& error, const std::string& composition)>;

  explicit UploadAttachFlowRorav(std::shared_ptr<entity::Mail> mail);  // which is the flow's own: its text changes
  void Start(ProgressCallback progress, Callback callback);            // once
  static bool IsLost(const entity::MailAttachment& file);              // neither the disk nor the server has it

  const entity::Mail& mail() const { return *mail_; }
  // Of each attachment of the mail, in the composition. 0: the server did not tell it.
  const std::vector<int32_t>& ids() const { return ids_; }

 private:
  using CompositionPtr = std::shared_ptr<rorav::ComposeData>;
  // A mail of the server from which the composition begins.
  struct Origin {
    std::string mail;  // "": it begins empty
    int32_t type = 0;
  };
  static Origin FindOrigin(const entity::MailMeta& mail);

  // The steps, in the order in which they run.
  void DoOpen();
  void DidOpen(const shared::ErrorPtr& error, const CompositionPtr& composition);
  void DoReuse();
  void DidReuse(const shared::ErrorPtr& error, const CompositionPtr& composition, const std::vector<size_t>& copied);
  void DoUpload();
  void DoSendFile(int32_t id, const std::string& path, int64_t size);
  void LinkPictures();
  void Finish(const shared::ErrorPtr& error);

  const std::shared_ptr<entity::Mail> mail_;
  const int64_t account_;
  Origin origin_;
  CompositionPtr composition_;
  bool copies_ = true;  // files of other mails on the server
  std::vector<int32_t> ids_;
  std::deque<size_t> uploads_;  // attachments that are still to go
  int64_t uploaded_ = 0, to_upload_ = 0;
  ProgressCallback progress_;
  Callback callback_;
  platform::WeakBinder weak_;
};

}  // namespace qx
