#pragma once

#include "engine/fetching/fetch_message_flow.h"
#include "engine/imap/imap_jobs.h"
#include "entity/mail_address.h"
#include "storage/mail/server_ids.h"

namespace qx {

class FetchMessageFlowImap final : public FetchMessageFlow {
 public:
  FetchMessageFlowImap(const entity::MailKey& mail, int priority) : mail_(mail), priority_(priority), job_(priority) {}

 private:
  // The steps, in the order in which they run.
  void DoFetch() override;
  void DidFindPlace(const storage::ServerPlace& place);
  void Seek();  // its UID, once; then from the beginning
  void DidFetch(const shared::ErrorPtr& error, const std::string& path);

  const entity::MailKey mail_;
  const int priority_;
  storage::ServerPlace place_;
  bool sought_ = false;
  IMAPFetchPartJob job_;
};

}  // namespace qx
