#pragma once

#include <string>
#include <string_view>

#include "platform/base/timer.h"
#include "ui/base/window_ex.h"

namespace ui {

// An icon and a few words over a window. It never takes the focus.
class ToastWindow final : public WindowEx {
 public:
  enum IconType { kIconOk = 0, kIconError = 1, kIconBusy = 2 };

  ToastWindow();
  void SetIconType(int type);
  void SetText(std::string_view text_id);  // "": the icon alone
  void FitAndFadeIn();
  void Show();  // and goes by itself
  void FadeOut();

  std::string GetWindowClassName() const override { return "ToastWindow"; }
  std::string GetSkinFolder() const override { return "toast_window"; }
  std::string GetSkinFile() const override { return "toast_window.xml"; }
  void InitWindow() override;
  void OnInitLayout() override;

 private:
  bool painted_ = false;
  platform::Timer close_timer_;
};

void ShowToast(WindowId parent, int icon_type, std::string_view text_id);  // clicks go through it
// Disables the parent until its FadeOut. It goes with the parent, so keep a WeakReference. Null: there is no window.
ToastWindow* ShowModalToast(WindowId parent, int icon_type, std::string_view text_id);

}  // namespace ui
