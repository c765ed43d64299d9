#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/frame/mission_complete.h"
#include "entity/mail_attachment.h"
#include "model/lookup/flow_types.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Names one attachment in the whole program.
struct AttachmentKey {
  int64_t account_id = 0, mail_id = 0, attachment_id = 0;
  friend auto operator<=>(const AttachmentKey&, const AttachmentKey&) = default;
};

// Downloads one attachment into the account's files, unless it is there. Base of the flows of each protocol, which
// implement DoFetchPart and end with FetchComplete.
class FetchPartFlow : public MissionComplete, public PriorFlow {
 public:
  explicit FetchPartFlow(const AttachmentKey& key) : key_(key) {}
  void FetchPart(DoneCallback done);  // joins what runs already
  virtual void Cancel();
  void Abort(const shared::ErrorPtr& error) { FinishAll(error); }
  int64_t progress() const { return progress_; }  // bytes so far

 protected:
  void FindAttachment();  // the first step; again when its mail has got another id
  virtual void DoFetchPart() = 0;
  void FetchComplete(const std::string& path, const shared::ErrorPtr& error);

  const AttachmentKey& key() const { return key_; }
  const entity::MailAttachment& attachment() const { return *attachment_; }
  const storage::ServerPlace& place() const { return place_; }  // of its mail; the id may be a marker
  void SetProgress(int64_t bytes) { progress_ = bytes; }

 private:
  struct AttachmentInfo {
    entity::AttachmentPtr attachment;  // null: it cannot be read
    storage::ServerPlace place;
    bool is_here = false;
    std::string message;  // a file with the whole mail, which no server may have any more; "": none
  };
  static AttachmentInfo GetAttachmentInfo(const AttachmentKey& key);  // QX_DB

  // The steps, in the order in which they run.
  void DidGetAttachmentInfo(const AttachmentInfo& info);
  void ReadFromMessage(const std::string& message);
  void DidSaveAttachment(bool saved);
  void FinishAll(const shared::ErrorPtr& error);

  const AttachmentKey key_;
  std::vector<DoneCallback> callbacks_;
  entity::AttachmentPtr attachment_;
  storage::ServerPlace place_;
  int64_t progress_ = 0;
};

}  // namespace qx
