#pragma once

#include <functional>
#include <string>

#include "ui/framework/label.h"
#include "ui/utils/value_animations.h"

namespace ui {

class Progress;

// The mark of the mail page that shows mails being sent: a plane above a bar, their count under the pointer, and at the
// end a tick. The page tells it, for one sending:
//
//   at first                     SetResultState(kNoResult), ShowSuccess(false), SetSendingState(kFlying)
//   the flying plane has landed  FadeInPlane
//   it has faded                 SetSendingState(kSending), StartProgress
//   on the way                   SetCount, SetProgress up to 99
//   at the end                   SetResultState, then CompleteProgress when a mail was sent, else Finish
class SendingState final : public ButtonBox {
 public:
  enum State { kIdle, kFlying, kSending };
  enum Result { kNoResult, kSomeSent, kAllFailed };

  SendingState() { SetVisible(false); }

  void SetSuccessImage(bool variant) { success_variant_ = variant; }  // each layout of the page has its own
  void EnableTaskbarProgress() { taskbar_progress_ = true; }
  void SetSuccessFinishedCallback(std::function<void()> callback) { success_finished_ = std::move(callback); }

  State GetSendingState() const { return sending_state_; }
  void SetSendingState(State state) { sending_state_ = state; }
  void SetResultState(Result result) { result_ = result; }

  void FadeInPlane();
  void StartProgress();
  void SetCount(int sent, int total);
  void SetProgress(int percent);
  void CompleteProgress();
  void Finish();
  void Clear();
  void ShowSuccess(bool show);
  void SetShown(bool shown);

 private:
  void DoInit() override;
  bool ShowCount(bool shown);
  void AnimateTo(int percent);
  void OnProgressStep(int percent);
  void SetBar(int percent);
  std::string GetSuccessImage() const;

  Control *plane_ = nullptr, *success_ = nullptr;
  Label* count_ = nullptr;
  Progress* bar_ = nullptr;
  State sending_state_ = kIdle;
  Result result_ = kNoResult;
  int progress_ = 0, total_ = 0;
  bool shown_ = false;  // with its bar
  bool success_shown_ = false;
  bool success_variant_ = false, taskbar_progress_ = false;
  LineBezier plane_fade_;
  SmoothProgress animator_;
  std::function<void()> success_finished_;
};

}  // namespace ui
