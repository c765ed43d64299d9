#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "engine/exchange/collection_sync.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Fetches the whole message of one stored mail. UI thread; who destroys it hears nothing more.
class FetchItem {
 public:
  // Neither: the server does not have it.
  using Callback = std::function<void(const shared::ErrorPtr& error, std::shared_ptr<std::string> message)>;
  void Run(const entity::MailKey& mail, int priority, Callback done);  // once
  bool RaisePriority(int priority);

 private:
  // The steps, in the order in which they run.
  void DoFindPlace();
  void DidFindPlace(const storage::ServerPlace& place);
  void DoFetch(const storage::ServerPlace& place);
  void DidFetch(const std::string& mailbox, const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message);
  void List(const std::string& mailbox, std::function<void()> then);

  entity::MailKey mail_;
  int priority_ = 0;
  Callback done_;
  bool has_listed_ = false;
  CollectionSync sync_;
  platform::WeakBinder weak_;
};

}  // namespace qx
