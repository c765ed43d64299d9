#pragma once

#include <functional>
#include <memory>

#include "engine/frame/mission_complete.h"

namespace qx {

// A flow without a scheduler: once started it keeps itself until it finishes. Make it with std::make_shared.
class DetachFlow : public MissionComplete, public std::enable_shared_from_this<DetachFlow> {
 public:
  void SetFinishCallback(std::function<void()> callback) { finish_callback_ = std::move(callback); }

 protected:
  void Start();   // then begin the first step
  void Finish();  // the last step; deletes the flow unless somebody else holds it

 private:
  std::function<void()> finish_callback_;
};

}  // namespace qx
