#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "quorvane/notify/delegates.h"
#include "ui/network/network_status_manager.h"

namespace ui {

class MainWindow;

// What the main window does when something happens elsewhere: to accounts, mails, the cloud account, the network, the
// clock. The window owns it, from the moment that its controls exist. UI thread.
class MainWindowNotifications {
 public:
  explicit MainWindowNotifications(MainWindow* window);
  ~MainWindowNotifications();

  void CheckCloudLogin();  // the tip and the windows that fit the cloud account as it is now

 private:
  MainWindow* const window_;
};

}  // namespace ui
