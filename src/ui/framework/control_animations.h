#pragma once

#include <map>
#include <memory>

#include "ui/framework/animation_player.h"

namespace ui {

class Control;

enum AnimationType : int {
  kAnimateAlpha = 1,
  kAnimateHeight = 2,
  kAnimateWidth = 3,
  kAnimateHot = 4,
  kAnimateFromLeft = 5,
  kAnimateFromRight = 6,
  kAnimateFromTop = 7,
  kAnimateFromBottom = 8
};

// How one control appears, disappears and answers the pointer. Each function that switches a fade on answers its new
// player, which the control keeps until it is switched again.
class ControlAnimations {
 public:
  explicit ControlAnimations(Control* owner) : owner_(owner) {}
  ControlAnimations(const ControlAnimations&) = delete;

  AnimationPlayer* SetFadeAlpha(bool on);  // the control stays transparent until it is shown by ShowAnimated
  AnimationPlayer* SetFadeHeight(bool on);
  AnimationPlayer* SetFadeWidth(bool on);
  AnimationPlayer* SetFadeHot(bool on);
  AnimationPlayer* SetFadeInOutX(bool on, bool from_right);
  AnimationPlayer* SetFadeInOutY(bool on, bool from_bottom);

  void ShowAnimated();
  void HideAnimated();  // invisible in the end
  void HotFadeIn();
  void HotFadeOut();
  AnimationPlayer* FindPlayer(AnimationType type) const;

 private:
  int GetSlide(int pixels) const;
  // `factor`: how fast it gets faster; 0: it takes a quarter of a second.
  AnimationPlayer* Switch(bool on, AnimationType type, int start, int end, double factor,
                          std::function<void(int)> callback);

  Control* const owner_;
  std::map<AnimationType, std::unique_ptr<AnimationPlayer>> players_;
};

}  // namespace ui
