/*
 * Drives the logo corner: it draws the sign or the portrait, invites to log in under the pointer,
 * and turns a click into the fitting window. Refresh sets the whole state from the cache and the
 * settings, in the constructor and on cloud notifications. Being logged in means here that the
 * cache has a binding; whether the login still works is a separate question, asked only on a
 * click.
 */
#include "ui/cloud_profile/logo_box.h"

#include "engine/cloud/cloud_login.h"
#include "engine/cloud/cloud_syncer.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/notify/notification_center.h"
#include "platform/window/window.h"
#include "ui/base/main_window_base.h"
#include "ui/base/sys_setting.h"
#include "ui/cloud_profile/profile_windows.h"
#include "ui/framework/window.h"
#include "ui/login_window/tavik_login_window.h"

namespace ui {
namespace {

constexpr int kPortraitSize = 3;
constexpr char kSign[] = "tab/sign.svg";

bool IsLoggedIn() {
  return cache::GetAppCloudCache()->HasAnyBinding();
}

}  // namespace

// portrait_ is built from icon_, so icon_ must stay declared before it in the class: members are
// initialised in the order of declaration, whatever the order here.
LogoBox::LogoBox(Box* box)
    : box_(box),
      icon_(box->FindSubControl("icon_logo")),
      mask_(box->FindSubControl("icon_mask")),
      text_(box->FindSubControl("text_login")),
      dot_(box->FindSubControl("red_dot")),
      portrait_(icon_, kPortraitSize, "login42x42.svg") {
  box_->SetEnabled(true);
  box_->AttachMouseEnter([this](const EventArgs&) {
    ShowInvitation(true);
    return true;
  });
  box_->AttachMouseLeave([this](const EventArgs&) {
    ShowInvitation(false);
    return true;
  });
  box_->AttachClick([this](const EventArgs&) {
    OnClick();
    return true;
  });
  cloud_.OnCloudDataChanged = [this] { Refresh(); };
  cloud_.OnCloudLoginChanged = [this](bool) { Refresh(); };
  Refresh();
}

void LogoBox::Refresh() {
  // Hides the invitation even with the pointer still on the box; it returns with the next mouse
  // enter.
  ShowInvitation(false);
  dot_->SetVisible(GetSysSettingConfig().ShowLogoRedTip);
  if (IsLoggedIn()) return portrait_.Load();
  portrait_.ShowImage(kSign);
}

void LogoBox::ShowInvitation(bool under_pointer) {
  const bool invites = under_pointer && !IsLoggedIn();
  mask_->SetVisible(invites);
  text_->SetVisible(invites);
}

void LogoBox::OnClick() {
  MainWindowBase* const main = GetMainWindow();
  if (!main) return;
  // Stored as well as hidden, or the next Refresh would bring the dot back.
  if (GetSysSettingConfig().ShowLogoRedTip) SetSysSetting(&config::SysSettingConfigValue::ShowLogoRedTip, false);
  dot_->SetVisible(false);
  if (!IsLoggedIn()) {
    return ShowTavikLoginWindow(main->GetHandle(), cache::CloudBinding::kMobile, "", [](const TavikLogin& login) {
      // Looked up again because the main window may be gone when the login ends. Without addresses
      // there is nothing to offer, and no page is shown.
      MainWindowBase* const main = GetMainWindow();
      if (main && !login.addresses.empty()) main->ShowCloudPage(login.addresses);
    });
  }
  if (!qx::HasCloudLogin()) {  // it has expired: the main window asks for a new one
    using Observer = notify::CloudNotification::Observer;
    return notify::CloudNotification::GetList()->Notify(&Observer::OnCloudTokenExpired);
  }
  qx::CloudSyncOccasion::SyncCloudContacts(true);
  constexpr int kRaised = 10;
  const Rect place = box_->GetPos();
  const int raised = box_->GetWindow()->ScaleInt(kRaised);
  // Gives the window a target of the size of the box, raised by the scaled distance. If 10 scales
  // to 15, a 40 by 40 box at (20, 600) is converted from (20, 585), still 40 by 40.
  const Point corner = platform::ToScreen(main->GetHandle(), {place.left, place.top - raised});
  const Rect target = {corner.x, corner.y, corner.x + place.width(), corner.y + place.height()};
  // On the cloud tab, or without accounts, the smaller window with the logout replaces the
  // profile.
  const bool only_logout = main->IsCurrentTab(kTabCloud) || cache::GetAccountCount() == 0;
  only_logout ? ShowLogoutArrowWindow(main->GetHandle(), target) : ShowSimpleProfileWindow(main->GetHandle(), target);
}

}  // namespace ui
