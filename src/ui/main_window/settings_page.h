#pragma once

#include <cstdint>

#include "platform/base/timer.h"
#include "platform/system/system_info.h"
#include "ui/base/tab_pages.h"

namespace ui {

class SettingsView;

// The page of the settings tab. Its web view is made when the tab is entered; a computer with little memory gets that
// back a while after the user has left.
class SettingsPage final : public TabPage {
 public:
  explicit SettingsPage(int64_t memory = platform::GetPhysicalMemory(), int64_t close_delay_ms = 10'000)
      : memory_(memory), close_delay_ms_(close_delay_ms) {}

  void SetParams(const PageViewParams& params) { params_ = params; }
  void InitSettingsView();
  void CloseSettingsView();
  SettingsView* GetSettingsView() const { return view_; }  // null: there is none now

  void OnEnter() override;
  void OnLeave() override { CloseSettingsView(); }
  void TakeFocus() override;
  void OnCalendarsChanged() override;

 private:
  void DoInit() override;
  void FitTitle();
  void DoCloseView();
  Box* GetViewBox();

  const int64_t memory_, close_delay_ms_;
  PageViewParams params_;
  SettingsView* view_ = nullptr;
  platform::Timer pending_close_;
};

}  // namespace ui
