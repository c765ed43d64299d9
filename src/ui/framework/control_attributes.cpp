#include <unordered_map>

#include "ui/framework/box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/resource_package.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

int ReadLength(std::string_view value) {
  return value == "stretch" ? PlaceHolder::kStretch : value == "auto" ? PlaceHolder::kAuto : ReadPixels(value);
}

template <class T>
void ReadWord(std::string_view value, std::initializer_list<std::pair<std::string_view, T>> words, T* result) {
  for (const auto& [word, meaning] : words) {
    if (word == value) *result = meaning;
  }
}

// The spinners, in the size that is nearest to the window's.
std::string GetSpinner(std::string_view name, int dpi) {
  const char* const scale = dpi >= 144 ? "150" : dpi >= 120 ? "125" : "100";
  return FormatString(" bkimage=\"../public/animation/%s.%s.gif\"", name, scale);
}

}  // namespace

// What each attribute of a skin does to a control.
struct ControlAttributes {
  using Setter = void (*)(Control&, std::string_view);
  static const std::unordered_map<std::string_view, Setter>& Get();
};

const std::unordered_map<std::string_view, ControlAttributes::Setter>& ControlAttributes::Get() {
  using C = Control;
  using V = std::string_view;
  static const std::unordered_map<V, Setter> setters = {
      {"class", [](C& c, V v) { c.SetClass(v); }},
      {"name", [](C& c, V v) { c.SetName(v); }},
      {"dataid", [](C& c, V v) { c.SetDataID(v); }},
      {"tooltip", [](C& c, V v) { c.SetToolTipText(v); }},
      {"tooltipid", [](C& c, V v) { c.SetToolTipTextId(v); }},

      {"width", [](C& c, V v) { c.SetFixedWidth(ReadLength(v)); }},
      {"height", [](C& c, V v) { c.SetFixedHeight(ReadLength(v)); }},
      {"minwidth", [](C& c, V v) { c.SetMinWidth(ReadPixels(v)); }},
      {"minheight", [](C& c, V v) { c.SetMinHeight(ReadPixels(v)); }},
      {"maxwidth", [](C& c, V v) { c.SetMaxWidth(ReadLength(v)); }},
      {"maxheight", [](C& c, V v) { c.SetMaxHeight(ReadLength(v)); }},
      {"float", [](C& c, V v) { c.SetFloat(ReadBool(v)); }},
      {"noscale", [](C& c, V) { c.SetNoScale(); }},
      {"halign",
       [](C& c, V v) {
         PlaceHolder::Alignment alignment = c.GetHorAlignment();
         ReadWord(v, {{"left", C::kAlignBegin}, {"center", C::kAlignCenter}, {"right", C::kAlignEnd}}, &alignment);
         c.SetHorAlignment(alignment);
       }},
      {"valign",
       [](C& c, V v) {
         PlaceHolder::Alignment alignment = c.GetVerAlignment();
         ReadWord(v, {{"top", C::kAlignBegin}, {"center", C::kAlignCenter}, {"bottom", C::kAlignEnd}}, &alignment);
         c.SetVerAlignment(alignment);
       }},
      {"margin",
       [](C& c, V v) {
         const Rect margin = ReadRect(v);
         c.SetMargin(margin.left, margin.top, margin.right, margin.bottom);
       }},

      {"bkcolor", [](C& c, V v) { c.SetBkColor(Trim(v)); }},
      {"bkcolor1", [](C& c, V v) { c.SetBkColor(Trim(v)); }},
      {"normalcolor", [](C& c, V v) { c.SetStateColor(kStateNormal, v); }},
      {"hotcolor", [](C& c, V v) { c.SetStateColor(kStateHot, v); }},
      {"pushedcolor", [](C& c, V v) { c.SetStateColor(kStatePushed, v); }},
      {"disabledcolor", [](C& c, V v) { c.SetStateColor(kStateDisabled, v); }},
      {"bkimage", [](C& c, V v) { c.SetBkImage(v); }},
      {"normalimage", [](C& c, V v) { c.SetStateImage(kStateNormal, v); }},
      {"hotimage", [](C& c, V v) { c.SetStateImage(kStateHot, v); }},
      {"pushedimage", [](C& c, V v) { c.SetStateImage(kStatePushed, v); }},
      {"disabledimage", [](C& c, V v) { c.SetStateImage(kStateDisabled, v); }},
      {"forenormalimage", [](C& c, V v) { c.SetForeStateImage(kStateNormal, v); }},
      {"forehotimage", [](C& c, V v) { c.SetForeStateImage(kStateHot, v); }},
      {"forepushedimage", [](C& c, V v) { c.SetForeStateImage(kStatePushed, v); }},
      {"foredisabledimage", [](C& c, V v) { c.SetForeStateImage(kStateDisabled, v); }},
      {"bordercolor", [](C& c, V v) { c.SetBorderColor(v); }},
      {"bordersize",
       [](C& c, V v) {
         const Rect sides = ReadRect(v);
         if (v.find(',') == v.npos) {
           c.SetBorderSize(sides.left);
         } else {
           c.SetBorderSize(sides.left, sides.top, sides.right, sides.bottom);
         }
       }},
      {"leftbordersize", [](C& c, V v) { c.SetLeftBorderSize(ReadPixels(v)); }},
      {"topbordersize", [](C& c, V v) { c.SetTopBorderSize(ReadPixels(v)); }},
      {"rightbordersize", [](C& c, V v) { c.SetRightBorderSize(ReadPixels(v)); }},
      {"bottombordersize", [](C& c, V v) { c.SetBottomBorderSize(ReadPixels(v)); }},
      {"borderround",
       [](C& c, V v) {
         const Size round = ReadSize(v);
         c.SetBorderRound(round.width, round.height);
       }},
      {"renderoffset",
       [](C& c, V v) {
         const Point offset = ReadPoint(v);
         c.SetRenderOffset(offset.x, offset.y);
       }},
      {"alpha", [](C& c, V v) { c.SetAlpha(ReadInt(v)); }},

      {"visible", [](C& c, V v) { c.SetVisible(ReadBool(v)); }},
      {"fadevisible", [](C& c, V v) { c.SetFadeVisible(ReadBool(v)); }},
      {"enabled", [](C& c, V v) { c.SetEnabled(ReadBool(v)); }},
      {"mouse", [](C& c, V v) { c.SetMouseEnabled(ReadBool(v)); }},
      {"keyboard", [](C& c, V v) { c.SetKeyboardEnabled(ReadBool(v)); }},
      {"menu", [](C& c, V v) { c.menu_ = ReadBool(v); }},
      {"nofocus", [](C& c, V v) { v == "click" ? c.SetFocusByClick(false) : c.SetNoFocus(); }},
      {"droptarget", [](C& c, V v) { c.drop_target_ = ReadBool(v); }},
      {"state",
       [](C& c, V v) {
         ControlState state = c.state_;
         ReadWord(
             v, {{"normal", kStateNormal}, {"hot", kStateHot}, {"pushed", kStatePushed}, {"disabled", kStateDisabled}},
             &state);
         c.SetState(state);
       }},
      {"cursortype",
       [](C& c, V v) {
         ReadWord(v,
                  {{"arrow", kCursorArrow}, {"hand", kCursorHand}, {"ibeam", kCursorText}, {"sizewe", kCursorSizeWE}},
                  &c.cursor_type_);
       }},

      {"fadealpha", [](C& c, V v) { c.animations_.SetFadeAlpha(ReadBool(v)); }},
      {"fadehot", [](C& c, V v) { c.animations_.SetFadeHot(ReadBool(v)); }},
      {"fadewidth", [](C& c, V v) { c.animations_.SetFadeWidth(ReadBool(v)); }},
      {"fadeheight", [](C& c, V v) { c.animations_.SetFadeHeight(ReadBool(v)); }},
      {"fadeinoutxfromleft", [](C& c, V v) { c.animations_.SetFadeInOutX(ReadBool(v), false); }},
      {"fadeinoutxfromright", [](C& c, V v) { c.animations_.SetFadeInOutX(ReadBool(v), true); }},
      {"fadeinoutyfromtop", [](C& c, V v) { c.animations_.SetFadeInOutY(ReadBool(v), false); }},
      {"fadeinoutyfrombottom", [](C& c, V v) { c.animations_.SetFadeInOutY(ReadBool(v), true); }},
  };
  return setters;
}

void Control::SetAttribute(std::string_view name, std::string_view value) {
  const auto& setters = ControlAttributes::Get();
  if (const auto found = setters.find(name); found != setters.end()) return found->second(*this, value);
  ReportFault("No attribute " + std::string(name) + "=\"" + std::string(value) + "\", for " +
              (GetName().empty() ? "a control without a name" : GetName()) +
              (window_ ? " in " + window_->GetResourcePath() : ""));
}

// What hides a control may end in a callback that destroys it; here, as in the next function.
void Control::SetClass(std::string_view names) {
  const WeakFlag alive = GetWeakFlag();
  for (const std::string& name : SplitString(names, " ")) {
    if (alive.expired()) return;
    std::string attributes = GetClassAttributes(name);
    if (attributes.empty() && window_) attributes = window_->GetClassAttributes(name);
    if (window_ && (name == "animation" || name == "animation2")) {
      attributes += GetSpinner(name == "animation" ? "loading" : "loading2", window_->GetDpi());
    }
    ApplyAttributeList(attributes);
  }
}

void Control::ApplyAttributeList(std::string_view attributes) {
  const WeakFlag alive = GetWeakFlag();
  if (attributes.starts_with(' ')) attributes.remove_prefix(1);
  while (!attributes.empty() && !alive.expired()) {
    const size_t equals = attributes.find('='), end = attributes.find('"', equals + 2);
    if (equals == attributes.npos || attributes.substr(equals + 1, 1) != "\"" || end == attributes.npos) return;
    SetAttribute(attributes.substr(0, equals), attributes.substr(equals + 2, end - equals - 2));
    if (attributes.substr(end + 1, 1) != " ") return;
    attributes.remove_prefix(end + 2);
  }
}

bool Control::ApplyAttributeAction(std::string_view receiver, std::string_view attributes) {
  Control* control = nullptr;
  if (receiver.starts_with("./") || receiver.starts_with(".\\")) {
    const Box* box = dynamic_cast<const Box*>(this);
    if (box) control = box->FindSubControl(receiver.substr(2));
  } else if (window_) {
    control = window_->FindControl(receiver);
  }
  if (control) control->ApplyAttributeList(attributes);
  return true;
}

}  // namespace ui
