#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/arrival/bring_home_queue.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"

namespace qx {

// Mailbox by mailbox: asks for the ids of all its messages, lists those that are not here with their texts, page by
// page, then has the texts fetched that mails lack still. While the server is away it waits.
class BringHomeRorav final : public BringHomeQueue {
 public:
  BringHomeRorav(entity::Mailboxes mailboxes, DoneCallback done);
  void Run() override;

 private:
  using Ids = std::vector<std::string>;

  // The steps for each mailbox, in the order in which they run.
  void AskForIds();
  void DidGetIds(const shared::ErrorPtr& error, const Ids& ids);
  void ListPages();
  void ListPage();
  void DidListPage(const Ids& page, const shared::ErrorPtr& error);
  void FetchMissingTexts();
  void Next();

  void HandleError(const shared::ErrorPtr& error);

  const entity::Mailboxes mailboxes_;
  const DoneCallback done_;
  size_t current_ = 0;  // of the mailboxes
  int32_t asked_ = 0;   // of its messages
  std::string last_id_;
  Ids unknown_;             // of those, still to be listed
  int working_ = 0;         // pages
  shared::ErrorPtr error_;  // of one of them, until the others have ended
  platform::Timer timer_;
  platform::WeakBinder weak_;
};

}  // namespace qx
