#include "ui/framework/control_animations.h"

#include "ui/framework/control.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr Size kUnlimited{999999, 999999};
constexpr int kFadeMs = 250, kLeastSlide = 100;
constexpr double kSizeFactor = 0.00084, kSlideFactor = 0.006;

// Those that show and hide, in the order in which they start.
constexpr AnimationType kShowing[] = {kAnimateAlpha,     kAnimateWidth,   kAnimateHeight,    kAnimateFromLeft,
                                      kAnimateFromRight, kAnimateFromTop, kAnimateFromBottom};

}  // namespace

AnimationPlayer* ControlAnimations::FindPlayer(AnimationType type) const {
  const auto found = players_.find(type);
  return found == players_.end() ? nullptr : found->second.get();
}

int ControlAnimations::GetSlide(int pixels) const {
  const Window* window = owner_->GetWindow();
  return pixels < 1 ? kLeastSlide : window ? window->UnscaleInt(pixels) : pixels;
}

AnimationPlayer* ControlAnimations::Switch(bool on, AnimationType type, int start, int end, double factor,
                                           std::function<void(int)> callback) {
  players_.erase(type);
  if (!on) return nullptr;
  auto player = std::make_unique<AnimationPlayer>();
  player->SetStartValue(start);
  player->SetEndValue(end);
  player->SetSpeedUpRatio(0.3);
  player->SetSpeedDownRatio(0.7);
  if (factor > 0) {
    player->SetSpeedUpFactor(factor);
  } else {
    player->SetTotalMillSeconds(kFadeMs);
  }
  player->SetCallback(std::move(callback));
  return (players_[type] = std::move(player)).get();
}

AnimationPlayer* ControlAnimations::SetFadeAlpha(bool on) {
  owner_->SetAlpha(on ? 0 : 255);
  return Switch(on, kAnimateAlpha, 0, 255, 0, [this](int value) { owner_->SetAlpha(value); });
}

AnimationPlayer* ControlAnimations::SetFadeHot(bool on) {
  // Every new image asks for it. A fade that runs goes on, or the control would stay half lit.
  if (AnimationPlayer* player = on ? FindPlayer(kAnimateHot) : nullptr) return player;
  return Switch(on, kAnimateHot, 0, 255, 0, [this](int value) { owner_->SetHotAlpha(value); });
}

AnimationPlayer* ControlAnimations::SetFadeHeight(bool on) {
  const int height = on ? owner_->EstimateSize(kUnlimited).height : 0;
  return Switch(on, kAnimateHeight, 0, height, kSizeFactor,
                [this](int value) { owner_->SetFixedHeightInPixels(value); });
}

AnimationPlayer* ControlAnimations::SetFadeWidth(bool on) {
  const int width = on ? owner_->EstimateSize(kUnlimited).width : 0;
  return Switch(on, kAnimateWidth, 0, width, kSizeFactor, [this](int value) { owner_->SetFixedWidthInPixels(value); });
}

AnimationPlayer* ControlAnimations::SetFadeInOutX(bool on, bool from_right) {
  const int way = on ? GetSlide(owner_->EstimateSize(kUnlimited).width) : 0;
  return Switch(on, from_right ? kAnimateFromRight : kAnimateFromLeft, from_right ? -way : way, 0, kSlideFactor,
                [this](int value) { owner_->SetRenderOffsetX(value); });
}

AnimationPlayer* ControlAnimations::SetFadeInOutY(bool on, bool from_bottom) {
  const int way = on ? GetSlide(owner_->EstimateSize(kUnlimited).height) : 0;
  return Switch(on, from_bottom ? kAnimateFromBottom : kAnimateFromTop, from_bottom ? -way : way, 0, kSlideFactor,
                [this](int value) { owner_->SetRenderOffsetY(value); });
}

// Showing and hiding may take the focus, whose callbacks may destroy the control.
void ControlAnimations::ShowAnimated() {
  const WeakFlag alive = owner_->GetWeakFlag();
  owner_->SetVisible(true);
  for (const AnimationType type : kShowing) {
    if (alive.expired()) return;
    AnimationPlayer* player = FindPlayer(type);
    if (!player) continue;
    player->SetCompleteCallback({});
    player->PlayForward();
  }
}

void ControlAnimations::HideAnimated() {
  const WeakFlag alive = owner_->GetWeakFlag();
  bool animated = false;
  for (const AnimationType type : kShowing) {
    if (alive.expired()) return;
    AnimationPlayer* player = FindPlayer(type);
    if (!player) continue;
    animated = true;
    player->SetCompleteCallback([this] { owner_->SetVisible(false); });
    player->PlayBackward();
  }
  if (!animated) owner_->SetVisible(false);
}

void ControlAnimations::HotFadeIn() {
  if (AnimationPlayer* player = FindPlayer(kAnimateHot)) player->PlayForward();
}

void ControlAnimations::HotFadeOut() {
  if (AnimationPlayer* player = FindPlayer(kAnimateHot)) player->PlayBackward();
}

}  // namespace ui
