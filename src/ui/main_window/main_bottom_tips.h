#pragma once

#include <array>

#include "platform/base/timer.h"
#include "ui/framework/box.h"

namespace ui {

// The bars at the bottom of the main window: shows each tip that was asked for and fits the page, and takes no room
// while there is none. Clicks on their buttons bubble up to the window.
class MainBottomTips final : public Box {
 public:
  enum Kind {
    kSyncCloudContacts,
    kMailboxRemind,
    kDefaultClient,
    kMigration,
    kProxyError,
    kMissingMails,
    kNetError,
    kKindCount
  };
  enum Page { kMailPage, kContactsPage, kCalendarPage, kSettingsPage, kCloudPage };

  // Not immediately: a moment later, so that the tip can still be read; that does not hold for the first two kinds. A
  // later request for the kind replaces one that waits.
  void Show(Kind kind, bool on, bool immediately);
  // choice: the question; else the confirmation, which goes by itself.
  void ShowDefaultClient(bool choice, bool on, bool immediately);
  void SetPage(Page page);
  bool IsTipShown(Kind kind) const;

 protected:
  void DoInit() override;

 private:
  void Update();

  struct Tip {
    Control* box = nullptr;
    bool requested = false;
    platform::Timer delay;
  };
  std::array<Tip, kKindCount> tips_;
  Page page_ = kMailPage;
};

}  // namespace ui
