#include "engine/frame/detach_flow.h"

#include <set>

#include "platform/base/exit_manager.h"

namespace qx {
namespace {

// Those that run. What is left at the exit goes with it.
struct DetachedFlows {
  static DetachedFlows* GetInstance() { return platform::Lazy<DetachedFlows>::Get(); }
  std::set<std::shared_ptr<DetachFlow>> flows;
};

}  // namespace

void DetachFlow::Start() {
  DetachedFlows::GetInstance()->flows.insert(shared_from_this());
  SetCompletion([this] { DetachedFlows::GetInstance()->flows.erase(shared_from_this()); });
}

void DetachFlow::Finish() {
  const auto self = shared_from_this();
  Complete();
  if (const auto callback = std::exchange(finish_callback_, nullptr)) callback();
}

}  // namespace qx
