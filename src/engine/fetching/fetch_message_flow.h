#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/frame/detach_flow.h"
#include "shared/error.h"

namespace qx {

// A message as its server has it, byte for byte: as a file that is the asker's own, or in memory.
struct FetchedMessage {
  bool empty() const { return path.empty() && !text; }
  std::string path = {};
  std::shared_ptr<const std::string> text = nullptr;
};

// Fetches the message of one stored mail. Base of the flows of each protocol, which implement DoFetch and end with
// FinishWith.
class FetchMessageFlow : public DetachFlow {
 public:
  // Without an error an empty one says that the server does not have it.
  using Callback = std::function<void(const shared::ErrorPtr& error, const FetchedMessage& message)>;
  void Fetch(Callback done);  // once

 protected:
  virtual void DoFetch() = 0;
  void FinishWith(const shared::ErrorPtr& error, const FetchedMessage& message);

 private:
  Callback done_;
};

}  // namespace qx
