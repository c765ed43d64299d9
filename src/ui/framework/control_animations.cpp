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

AnimationPlayer* ControlAnimations::Put(AnimationType type, int start, int end, std::function<void(int)> callback) {
  auto player = std::make_unique<AnimationPlayer>();
  player->SetStartValue(start);
  player->SetEndValue(end);
  player->SetSpeedUpRatio(0.3);
  player->SetSpeedDownRatio(0.7);
  player->SetCallback(std::move(callback));
  return (players_[type] = std::move(player)).get();
}

int ControlAnimations::GetSlide(int pixels) const {
  const Window* window = owner_->GetWindow();
  return pixels < 1 ? kLeastSlide : window ? window->UnscaleInt(pixels) : pixels;
}

AnimationPlayer* ControlAnimations::SetFadeAlpha(bool on) {
  owner_->SetAlpha(on ? 0 : 255);
  players_.erase(kAnimateAlpha);
  if (!on) return nullptr;
  AnimationPlayer* player = Put(kAnimateAlpha, 0, 255, [this](int value) { owner_->SetAlpha(value); });
  player->SetTotalMillSeconds(kFadeMs);
  return player;
}

AnimationPlayer* ControlAnimations::SetFadeHot(bool on) {
  players_.erase(kAnimateHot);
  if (!on) return nullptr;
  AnimationPlayer* player = Put(kAnimateHot, 0, 255, [this](int value) { owner_->SetHotAlpha(value); });
  player->SetTotalMillSeconds(kFadeMs);
  return player;
}

AnimationPlayer* ControlAnimations::SetFadeHeight(bool on) {
  players_.erase(kAnimateHeight);
  if (!on) return nullptr;
  const auto set = [this](int value) { owner_->SetFixedHeightInPixels(value); };
  AnimationPlayer* player = Put(kAnimateHeight, 0, owner_->EstimateSize(kUnlimited).height, set);
  player->SetSpeedUpFactor(kSizeFactor);
  return player;
}

AnimationPlayer* ControlAnimations::SetFadeWidth(bool on) {
  players_.erase(kAnimateWidth);
  if (!on) return nullptr;
  const auto set = [this](int value) { owner_->SetFixedWidthInPixels(value); };
  AnimationPlayer* player = Put(kAnimateWidth, 0, owner_->EstimateSize(kUnlimited).width, set);
  player->SetSpeedUpFactor(kSizeFactor);
  return player;
}

AnimationPlayer* ControlAnimations::SetFadeInOutX(bool on, bool from_right) {
  const AnimationType type = from_right ? kAnimateFromRight : kAnimateFromLeft;
  players_.erase(type);
  if (!on) return nullptr;
  const int distance = GetSlide(owner_->EstimateSize(kUnlimited).width);
  const auto set = [this](int value) { owner_->SetRenderOffsetX(value); };
  AnimationPlayer* player = Put(type, from_right ? -distance : distance, 0, set);
  player->SetSpeedUpFactor(kSlideFactor);
  return player;
}

AnimationPlayer* ControlAnimations::SetFadeInOutY(bool on, bool from_bottom) {
  const AnimationType type = from_bottom ? kAnimateFromBottom : kAnimateFromTop;
  players_.erase(type);
  if (!on) return nullptr;
  const int distance = GetSlide(owner_->EstimateSize(kUnlimited).height);
  const auto set = [this](int value) { owner_->SetRenderOffsetY(value); };
  AnimationPlayer* player = Put(type, from_bottom ? -distance : distance, 0, set);
  player->SetSpeedUpFactor(kSlideFactor);
  return player;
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
