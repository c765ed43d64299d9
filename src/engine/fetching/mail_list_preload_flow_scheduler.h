#pragma once

#include <memory>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "entity/mail_meta.h"
#include "model/lookup/flow_types.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"

namespace qx {

// Who shows mails and knows which of them the user may open next. An empty key: none is left.
class PreloadMailDelegate {
 public:
  virtual ~PreloadMailDelegate() = default;
  virtual entity::MailKey GetNextSummaryMail() = 0;  // its texts are wanted
  virtual entity::MailKey GetNextInlineMail() = 0;   // its inline pictures, too
  virtual entity::MailKey GetNextMail() = 0;         // all of it, where the server knows no parts
  // meta null: nothing came. lacks_pictures: an inline picture is still to be fetched.
  virtual void OnPreloadFinished(const entity::MailKey& mail, const shared::ErrorPtr& error,
                                 const entity::MailMetaPtr& meta, bool lacks_pictures) = 0;
};

// Fetches what lists show before the user opens it: one mail at a time, whatever the account, behind everything that
// somebody waits for.
class MailListPreloadFlowScheduler final : public FlowScheduler {
 public:
  // Asks the delegate until it has no more. Of several the one with the lowest priority comes first.
  void AddRequester(const std::shared_ptr<PreloadMailDelegate>& delegate, int priority);
  void RemoveRequester(const PreloadMailDelegate* delegate);  // until it is added again

 private:
  struct Requester {
    std::weak_ptr<PreloadMailDelegate> delegate;
    int priority;
    bool pending;
  };
  void SetPending(const PreloadMailDelegate* delegate, bool pending);
  void RunNext();
  bool Preload(const std::shared_ptr<PreloadMailDelegate>& delegate);  // false: it has nothing that can be fetched
  void DidFetch(const entity::MailPtr& mail, const shared::ErrorPtr& error);
  void OnTimeout();

  std::vector<Requester> requesters_;  // by priority
  bool running_ = false;
  std::weak_ptr<PreloadMailDelegate> current_;  // who gets the answer
  entity::MailKey mail_;
  platform::Timer guard_;
  platform::WeakBinder weak_;
};

}  // namespace qx
