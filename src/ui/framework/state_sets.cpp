/*
 * Picks and paints the colour or picture for a control's state, with fallbacks where a state has
 * none. While a hot animation exists and the control is normal or hot, both looks are blended by
 * the hot alpha; otherwise one look is drawn. Colours lie in an array indexed by state, pictures
 * in a short list searched by set and state.
 */
#include "ui/framework/state_sets.h"

#include <algorithm>

#include "ui/framework/control.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"

namespace ui {
namespace {

bool IsFadingHot(const Control& owner) {
  return owner.animations().FindPlayer(kAnimateHot) && owner.GetState() <= kStateHot;
}

// The state whose looks are there for this one.
template <class Has>
ControlState ChooseState(ControlState state, const Has& has) {
  // Runs in two steps, so pushed can fall through hot to normal. Normal is returned even if it has
  // no look, so callers must cope with an empty one.
  if (state == kStatePushed && !has(state)) state = kStateHot;
  return has(state) ? state : kStateNormal;
}

}  // namespace

std::optional<ControlState> FindState(std::string_view name, std::string_view before, std::string_view after) {
  static constexpr std::pair<std::string_view, ControlState> kStates[] = {
      {"normal", kStateNormal}, {"hot", kStateHot}, {"pushed", kStatePushed}, {"disabled", kStateDisabled}};
  if (!name.starts_with(before) || !name.ends_with(after)) return std::nullopt;
  for (const auto& [word, state] : kStates) {
    // The lengths must add up exactly: "selectedhotimage" has 16 = 8 + 3 + 5. This also rejects
    // longer names that merely start with the right word.
    if (name.size() == before.size() + word.size() + after.size() && name.substr(before.size()).starts_with(word)) {
      return state;
    }
  }
  return std::nullopt;
}

void StateColorMap::SetStateColor(ControlState state, std::string_view name) {
  names_[state] = name;
}

const std::string& StateColorMap::GetStateColor(ControlState state) const {
  return names_[state];
}

const std::string& StateColorMap::GetShownColor(ControlState state) const {
  return names_[ChooseState(state, [this](ControlState one) { return HasColor(one); })];
}

void StateColorMap::PaintStatusColor(platform::Canvas* canvas, const Control& owner, const Rect& rect) const {
  const auto fill = [&](const std::string& name, int fade) {
    if (!name.empty()) DrawColor(canvas, rect, GetColorByName(name), fade);
  };
  if (IsFadingHot(owner) && HasColor(kStateHot)) {
    // Normal stays at full strength below, and only the hot colour above it fades.
    fill(GetStateColor(kStateNormal), 255);
    fill(GetStateColor(kStateHot), owner.GetHotAlpha());
  } else {
    fill(GetShownColor(owner.GetState()), 255);
  }
}

void StateImageMap::SetStateImage(StateImageSet set, ControlState state, std::string_view value) {
  Image* image = GetStateImage(set, state);
  // Each entry has its own allocation, so an Image pointer handed out earlier stays good when the
  // vector grows.
  if (!image) image = &entries_.emplace_back(std::make_unique<Entry>(Entry{set, state, {}}))->image;
  image->Set(value);
}

Image* StateImageMap::GetStateImage(StateImageSet set, ControlState state) {
  for (const auto& entry : entries_) {
    if (entry->set == set && entry->state == state) return &entry->image;
  }
  return nullptr;
}

Image* StateImageMap::GetEstimateImage(StateImageSet set) {
  for (const ControlState state : {kStateNormal, kStateHot, kStatePushed, kStateDisabled}) {
    Image* image = GetStateImage(set, state);
    if (image && !image->empty()) return image;
  }
  return nullptr;
}

bool StateImageMap::PaintStatusImage(platform::Canvas* canvas, Control* owner, StateImageSet set,
                                     const ImageArea& area) {
  if (entries_.empty()) return false;
  const auto find = [&](ControlState state) {
    Image* image = GetStateImage(set, state);
    // An entry with an empty text counts as missing, so the fallback passes over it.
    return image && !image->attribute.text.empty() ? image : nullptr;
  };
  const auto draw = [&](Image* image, int fade) { return image && owner->DrawImage(canvas, image, area, fade); };
  if (!IsFadingHot(*owner)) {
    const ControlState state = owner->GetState(), shown = ChooseState(state, find);
    return draw(find(shown), state == kStatePushed && shown == kStateHot ? 255 : -1);
  }
  Image *const normal = find(kStateNormal), *const hot = find(kStateHot);
  if (!hot) return draw(normal, -1);
  // The picture's own fade is scaled by the animation: a fade of 200 at alpha 51 gives 200 * 51 /
  // 255 = 40 for hot and 160 for normal.
  const int alpha = owner->GetHotAlpha(), hot_fade = hot->attribute.fade * alpha / 255;
  if (!normal) return draw(hot, hot_fade);
  const int normal_fade = normal->attribute.fade * (255 - alpha) / 255;
  const bool same = normal->attribute.file == hot->attribute.file && normal->attribute.source == hot->attribute.source;
  // One picture for both states is drawn once with the fades added, 160 + 40 = 200. Two layers of
  // 160 and 40 would cover less than that.
  if (same) return draw(hot, normal_fade + hot_fade);
  const bool drawn = draw(normal, normal_fade);
  // The call stands before the "||", so hot is painted even when normal already was.
  return draw(hot, hot_fade) || drawn;
}

}  // namespace ui
