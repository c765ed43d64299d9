#pragma once

#include <memory>
#include <string>

#include "engine/exchange/fetch_item.h"
#include "engine/fetching/fetch_message_flow.h"
#include "engine/fetching/fetch_part_flow.h"
#include "engine/fetching/fetch_whole_mail_flow.h"

namespace qx {

// An ActiveSync server hands out whole messages. Most have come with the listing; of a long one the texts and files are
// read here.
class FetchMailFlowActiveSync final : public FetchWholeMailFlow {
 public:
  using FetchWholeMailFlow::FetchWholeMailFlow;
  bool RaisePriority(int priority) override { return item_.RaisePriority(priority); }

 private:
  void DoFetchMessage() override;

  FetchItem item_;
};

class FetchMessageFlowActiveSync final : public FetchMessageFlow {
 public:
  FetchMessageFlowActiveSync(const entity::MailKey& mail, int priority) : mail_(mail), priority_(priority) {}

 private:
  void DoFetch() override;

  const entity::MailKey mail_;
  const int priority_;
  FetchItem item_;
};

// Only when the file of an attachment is lost here: all come with their message.
class FetchPartFlowActiveSync final : public FetchPartFlow {
 public:
  FetchPartFlowActiveSync(const AttachmentKey& key, int priority) : FetchPartFlow(key), priority_(priority) {}

 private:
  void DoFetchPart() override;
  void DidFetch(const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message);

  const int priority_;
  FetchItem item_;
};

}  // namespace qx
