/*
 * Makes the settings view when the page is entered and drops it some time after it is left, unless
 * the computer has ample memory. `view_` is the state that entering, leaving and the timer share:
 * null means that the next entry builds a view. GetViewBox and FitTitle need the controls that
 * DoInit has built.
 */
#include "ui/main_window/settings_page.h"

#include "platform/base/log.h"
#include "ui/framework/label.h"
#include "ui/framework/window_builder.h"
#include "ui/settings_page/settings_view.h"
#include "ui/settings_page/settings_view_controller.h"

namespace ui {

void SettingsPage::DoInit() {
  BuildBoxFromXml(this, "main_window/settings_page.xml");
  AttachResize([this](const EventArgs& args) {
    if (args.sender == this) FitTitle();
    return true;
  });
}

// As wide as the page's list of sections, which settings.css narrows.
void SettingsPage::FitTitle() {
  constexpr int kNarrowPage = 720, kWide = 230, kNarrow = 46;
  auto* const title = static_cast<Label*>(FindSubControl("settings_title"));
  const bool narrow = GetWidth() <= Scale(kNarrowPage);
  // Without a change between narrow and wide there is nothing to set again.
  if (title->GetFixedWidth(true) == (narrow ? kNarrow : kWide)) return;
  title->SetTextPadding({narrow ? 7 : 20, 0, 0, 0});
  title->SetFixedWidth(narrow ? kNarrow : kWide);
}

void SettingsPage::InitSettingsView() {
  // Comes before the check, so that a return within the delay keeps the view that was about to go.
  pending_close_.Stop();
  if (view_) {
    VLOG(1) << "InitSettingsView: Settings view has created.";
    return;
  }
  view_ = new SettingsView;
  GetViewBox()->Add(view_);
  view_->Start(params_);
}

Box* SettingsPage::GetViewBox() {
  return static_cast<Box*>(FindSubControl("settings_view_box"));
}

void SettingsPage::CloseSettingsView() {
  constexpr int64_t kEnoughMemory = int64_t{2} << 30;
  if (!view_) {
    VLOG(1) << "CloseSettingsView: Settings view has closed.";
    return;
  }
  // From 2 GiB upwards the view stays, and no timer starts.
  if (memory_ >= kEnoughMemory) return;
  LOG(INFO) << "CloseSettingsView: Close settings view 10s later.";
  pending_close_.Start(close_delay_ms_, [this] { DoCloseView(); });
}

void SettingsPage::DoCloseView() {
  // A page that is on screen keeps its view even if the timer fires.
  if (IsVisible()) return;
  LOG(INFO) << "CloseSettingsView: Do close Settings view.";
  GetViewBox()->Remove(std::exchange(view_, nullptr));
}

void SettingsPage::OnEnter() {
  InitSettingsView();
  view_->GetController()->SelectAccount(0);
}

void SettingsPage::TakeFocus() {
  if (view_) view_->SetFocusToBrowser();
}

void SettingsPage::OnCalendarsChanged() {
  if (view_) view_->GetController()->PushAccountCalendars();
}

}  // namespace ui
