/*
 * Shows the progress of sending as a bar, a plane and a count, and a success mark at the end.
 * StartProgress and SetProgress move the bar through animator_, and each step passes through
 * OnProgressStep, which ends the display at 100 and shows the mark if mails were still being sent.
 * DoInit has to run first, since the other methods use the controls it finds.
 */
#include "ui/sending/sending_state.h"

#include "platform/window/window.h"
#include "ui/framework/progress.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

constexpr int kHeadStart = 20;  // percent that the bar shows before the server has taken anything
constexpr int kPlaneFadeMs = 160;

}  // namespace

void SendingState::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/controls/sending_state.xml");
  plane_ = FindSubControl("icon_plane");
  success_ = FindSubControl("icon_success");
  count_ = static_cast<Label*>(FindSubControl("progress_text"));
  bar_ = static_cast<Progress*>(FindSubControl("progress_bar"));
  AttachMouseEnter([this](const EventArgs&) { return ShowCount(total_ > 1); });
  AttachMouseLeave([this](const EventArgs&) { return ShowCount(false); });
  success_->SetGifLoopCallback([this] {
    ShowSuccess(false);
    if (success_finished_) success_finished_();
  });
}

bool SendingState::ShowCount(bool shown) {
  if (success_shown_) return true;
  count_->SetVisible(shown);
  plane_->SetVisible(!shown);
  return true;
}

void SendingState::SetShown(bool shown) {
  // SetProgress calls this each time. Without the early return, each call would hide the count
  // that the mouse has brought up.
  if (std::exchange(shown_, shown) == shown) return;
  count_->SetVisible(false);
  success_->SetVisible(false);
  bar_->SetVisible(shown);
  plane_->SetVisible(true);
  SetVisible(shown);
}

void SendingState::FadeInPlane() {
  if (plane_fade_.IsRunning()) return;
  plane_fade_.Start(1, 255, kPlaneFadeMs, [this](float alpha) {
    count_->SetVisible(false);
    success_->SetVisible(false);
    plane_->SetAlpha(static_cast<int>(alpha));
    plane_->SetVisible(true);
    SetVisible(true);
  });
}

// The mails may have been faster than the plane.
void SendingState::StartProgress() {
  if (result_ == kAllFailed) {
    sending_state_ = kIdle;
    return Finish();
  }
  // shown_ is still the old value here, so a bar that is already visible goes on from where it
  // stands instead of starting again.
  if (!shown_) progress_ = 0;
  if (result_ == kSomeSent) {
    AnimateTo(100);
  } else if (!shown_) {
    AnimateTo(kHeadStart);
  }
  SetShown(true);
}

void SendingState::SetCount(int sent, int total) {
  total_ = total;
  count_->SetText(FormatString("%d/%d", sent, total));
}

void SendingState::SetProgress(int percent) {
  if (sending_state_ != kSending) {
    progress_ = 0;
    return;
  }
  SetShown(true);
  // With one mail, 10 percent leaves the bar at its head start of 20, and 40 moves it on. With
  // several, a fall from 50 to 33 fails the first test and is set at once, without animation.
  if (percent > progress_ && (total_ > 1 || percent > kHeadStart)) {
    AnimateTo(percent);
  } else if (total_ > 1) {  // one more mail makes the share smaller
    animator_.Stop();
    OnProgressStep(percent);
  }
}

void SendingState::CompleteProgress() {
  if (sending_state_ == kSending) AnimateTo(100);
}

void SendingState::AnimateTo(int percent) {
  animator_.Start(progress_, percent, [this](int value) { OnProgressStep(value); });
}

void SendingState::OnProgressStep(int percent) {
  SetBar(percent);
  if (percent < 100) return;
  // Finish hides the whole control, so the success mark can only be shown after it.
  Finish();
  if (sending_state_ != kSending) return;
  sending_state_ = kIdle;
  ShowSuccess(true);
}

// Below 0: nothing is being sent.
void SendingState::SetBar(int percent) {
  // The -1 from Finish sets the bar to 0 but reaches the taskbar as -1, which differs there from a
  // progress of 0.
  progress_ = std::max(percent, 0);
  bar_->SetValue(progress_);
  if (!taskbar_progress_) return;
  if (const platform::WindowId window = GetMainWindowHWND()) platform::SetTaskProgress(window, std::max(percent, -1));
}

void SendingState::Finish() {
  total_ = 0;
  animator_.Stop();
  SetBar(-1);
  SetShown(false);
  // A plane that has landed shows the mark, too.
  plane_fade_.Stop();
  plane_->SetAlpha(255);
  SetVisible(success_shown_);
}

void SendingState::Clear() {
  Finish();
  ShowSuccess(false);
}

void SendingState::ShowSuccess(bool show) {
  if (std::exchange(success_shown_, show) == show) return;
  if (show) {
    plane_fade_.Stop();
    for (Control* control : std::initializer_list<Control*>{plane_, count_, bar_}) control->SetVisible(false);
    success_->SetBkImage(GetSuccessImage());
  } else {
    success_->StopGifAnimation(kGifFirst);
  }
  success_->SetVisible(show);
  SetVisible(show);
}

std::string SendingState::GetSuccessImage() const {
  const double scale = GetWindow()->GetScale();
  // A scale of 1.25 gives 125 and so "controls/send_ok.125.gif", or "controls/send_ok1.125.gif"
  // for the variant. From 1.5 upwards, 2.0 included, it is 150.
  const int percent = scale < 1.25 ? 100 : scale < 1.5 ? 125 : 150;
  return FormatString("controls/send_ok%s.%d.gif", success_variant_ ? "1" : "", percent);
}

}  // namespace ui
