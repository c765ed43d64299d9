/*
 * Keeps what a window looks up: controls by name, attributes by class, option groups and fonts.
 * InitControls enters a tree of controls into the name index, RenameControl moves an entry, and
 * ReapObjects removes it together with the window's own pointers to the control. FindControl reads
 * that index, while FindSubControlByName walks the tree and ignores case.
 */
#include <algorithm>

#include "platform/base/ascii.h"
#include "ui/framework/box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/window.h"

namespace ui {

bool Window::InitControls(Control* control, Box* parent) {
  if (!control) return false;
  control->SetWindow(this, parent ? parent : control->GetParent(), true);
  const auto note = [this](Control* one) {
    // Of two controls with the same name the one visited last has the entry.
    if (!one->GetName().empty()) names_[one->GetName()] = one;
    return false;
  };
  control->FindControl(note, {}, kFindAll);
  return true;
}

void Window::ReapObjects(Control* control) {
  // Has to come before the loop, which clears the entered_ that is compared here.
  if (entered_ == control) ScheduleToolTip(nullptr);
  for (Control** slot : {&focus_, &hover_, &entered_, &capture_, &key_target_, &drop_, &shadow_}) {
    if (*slot == control) *slot = nullptr;
  }
  const auto named = names_.find(control->GetName());
  // Another control of the same name may have taken over the entry, which must then stay.
  if (named != names_.end() && named->second == control) names_.erase(named);
}

void Window::RenameControl(PlaceHolder* control, const std::string& old_name) {
  // The control already bears its new name, so its entry can only be found by the old one.
  const auto named = names_.find(old_name);
  if (named == names_.end() || named->second != control) return;
  Control* const same = named->second;
  names_.erase(named);
  if (!control->GetName().empty()) names_[control->GetName()] = same;
}

Control* Window::FindControl(std::string_view name) const {
  const auto found = names_.find(name);
  return root_ && found != names_.end() ? found->second : nullptr;
}

Control* Window::FindSubControlByName(const Control* parent, std::string_view name) const {
  Control* top = parent ? const_cast<Control*>(parent) : root_;
  if (!top) return nullptr;
  const auto is_it = [name](Control* one) { return platform::EqualsIgnoringCase(one->GetName(), name); };
  return top->FindControl(is_it, {}, kFindAll);
}

void Window::SetResourcePath(std::string_view path) {
  resource_path_ = path;
  if (!path.ends_with('/')) resource_path_ += '/';
}

void Window::AddClass(const std::string& name, const std::string& attributes) {
  classes_[name] = attributes;
}

const std::string& Window::GetClassAttributes(std::string_view name) const {
  // Static, so that a reference to it can be returned for an unknown class.
  static const std::string none;
  const auto found = classes_.find(name);
  return found == classes_.end() ? none : found->second;
}

bool Window::AddOptionGroup(const std::string& group, Control* control) {
  std::vector<Control*>& members = option_groups_[group];
  if (std::find(members.begin(), members.end(), control) != members.end()) return false;
  members.push_back(control);
  return true;
}

const std::vector<Control*>* Window::GetOptionGroup(const std::string& group) const {
  const auto found = option_groups_.find(group);
  return found == option_groups_.end() ? nullptr : &found->second;
}

void Window::RemoveOptionGroup(const std::string& group, Control* control) {
  const auto found = option_groups_.find(group);
  if (found == option_groups_.end()) return;
  std::erase(found->second, control);
  // Without members the group goes, and GetOptionGroup returns null for it. A list obtained
  // earlier is then no longer valid.
  if (found->second.empty()) option_groups_.erase(found);
}

const platform::FontPtr& Window::GetFont(int index) {
  platform::FontPtr& font = fonts_[index];
  // Made at first use with the scale of that moment, so a change of scale needs ClearFontCache.
  if (!font) {
    FontDescription description = GetFontDescription(index);
    description.size = ScaleInt(description.size);
    font = ui::GetFont(description);
  }
  return font;
}

void Window::ClearFontCache() {
  fonts_.clear();
}

}  // namespace ui
