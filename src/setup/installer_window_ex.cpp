#include "setup/installer_window_ex.h"

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/window/placement.h"
#include "platform/window/screen.h"
#include "ui/framework/image.h"
#include "ui/framework/resource_package.h"

namespace ui {

WindowId InstallerWindowEx::Create(const WindowOptions& options) {
  InstallerWindowRegistry::GetInstance()->AddWindow(GetWindowClassName(), GetWindowId(), this);
  WindowOptions own = options;
  own.translucent = true;  // for the ring of the shadow
  if (!WindowImplBase::Create(own)) return 0;
  if (const ImageInfoPtr icon = GetImageInfo({.path = ResolveResourcePath("program/101.svg"), .cache = true})) {
    SetIcon(icon->animation.frames.front());
  }
  return GetHandle();
}

void InstallerWindowEx::ShowModalFake() {
  held_owner_ = platform::GetOwner(GetHandle());
  platform::SetEnabled(held_owner_, false);
  CenterWindow();
  platform::ShowWindow(GetHandle(), platform::Show::kNormal);
}

void InstallerWindowEx::ActivateWindow() {
  platform::ActivateWindow(GetHandle());
}

void InstallerWindowEx::OnFocus(bool focused) {
  const WeakFlag alive = GetWeakFlag();
  WindowImplBase::OnFocus(focused);
  if (!alive.expired() && !focused) KillFocus();
}

void InstallerWindowEx::OnClose() {
  if (!platform::IsEnabled(GetHandle())) return ActivateWindow();  // which hands the focus to the window above it
  WindowImplBase::OnClose();
}

void InstallerWindowEx::Destroy() {
  ReleaseOwner();  // which is active next
  WindowImplBase::Destroy();
}

void InstallerWindowEx::OnFinalMessage() {
  ReleaseOwner();
  InstallerWindowRegistry::GetInstance()->RemoveWindow(GetWindowClassName(), GetWindowId(), this);
  WindowImplBase::OnFinalMessage();
}

void InstallerWindowEx::ReleaseOwner() {
  if (const WindowId owner = std::exchange(held_owner_, 0)) platform::SetEnabled(owner, true);
}

void InstallerWindowEx::FitToContent() {
  const Rect place = GetPos(true);
  const Size size = GetInitSize();
  const Rect wanted = {place.left, place.top, place.left + size.width, place.top + size.height};
  platform::SetSizeLimits(GetHandle(), {}, {});
  SetPos(platform::MoveInto(platform::GetMonitorAt(place).work_area, wanted), true);
  platform::SetSizeLimits(GetHandle(), size, size);  // so that nothing maximises it
}

InstallerWindowRegistry* InstallerWindowRegistry::GetInstance() {
  return platform::Lazy<InstallerWindowRegistry>::Get();
}

bool InstallerWindowRegistry::AddWindow(const std::string& name, const std::string& id, InstallerWindowEx* window) {
  if (!windows_[name].emplace(id, window).second) {
    LOG(WARNING) << "!!! Repeat window,Window Name: " << name << ",Window Id: " << id;
  }
  return true;
}

void InstallerWindowRegistry::RemoveWindow(const std::string& name, const std::string& id,
                                           const InstallerWindowEx* window) {
  const auto same_name = windows_.find(name);
  if (same_name == windows_.end()) return;
  const auto found = same_name->second.find(id);
  if (found != same_name->second.end() && found->second == window) same_name->second.erase(found);
}

InstallerWindowEx* InstallerWindowRegistry::FindWindow(const std::string& name) const {
  const auto found = windows_.find(name);
  return found == windows_.end() || found->second.empty() ? nullptr : found->second.begin()->second;
}

}  // namespace ui
