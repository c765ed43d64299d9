#pragma once

#include <cstdint>
#include <map>

#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "shared/error.h"

namespace ui {

class MainBottomTips;

// The bar that says of which account the mails stay away, and why, from when the client notices until they come again.
// Of a refused password the user is asked instead, and a missing network has a bar of its own. UI thread.
class MissingMailsTip {
 public:
  explicit MissingMailsTip(MainBottomTips* tips);
  ~MissingMailsTip();
  void Update();  // also when the network has come or gone

 private:
  void DidReach(int64_t account, const shared::ErrorPtr& error);

  struct Fault {
    shared::ErrorPtr error;
    int64_t since = 0;  // ticks
  };
  MainBottomTips* const tips_;
  std::map<int64_t, Fault> faults_;  // by account
  platform::Timer lasts_;
  notify::AccountNotificationDelegate accounts_;
};

}  // namespace ui
