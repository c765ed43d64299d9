#include "ui/cloud_profile/profile_windows.h"

#include <charconv>

#include "engine/cloud/cloud_service.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/time.h"
#include "ui/base/main_window_base.h"
#include "ui/cloud_profile/bind_cloud_window.h"
#include "ui/cloud_profile/modify_profile_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/login_window/cloud_msgbox.h"
#include "ui/portrait/photo_chooser.h"

namespace ui {
namespace {

void ShowAt(ArrowWindow* window, WindowId owner, const Rect& target) {
  if (window->Create({.owner = owner})) window->ShowAt(target);
}

}  // namespace

// The click that opens it asks the cloud account, too, whose answer comes a little later.
SimpleProfileWindow::SimpleProfileWindow(const Rect& target) : ArrowWindow(kLeft, kNearTop) {
  cloud_.OnCloudDataChanged = [this, target] {
    InitData();
    PlaceAt(target);
  };
}

void SimpleProfileWindow::InitContent() {
  auto* const page = new VBox;
  content_box_->Add(page);
  BuildBoxFromXml(page, "cloud_profile/simple_profile_window.xml");
  page->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    OnClick(args.sender->GetName());
    return true;
  });
  OfferPortraitChange(this);
}

void SimpleProfileWindow::OnClick(const std::string& name) {
  MainWindowBase* const main = GetMainWindow();
  if (!main) return;
  // A window that opens takes the focus, with which this one goes.
  if (name == "bb_avatar") ChooseCloudPhoto();
  if (name == "btn_modify") ShowModifyProfileWindow(main->GetHandle());
  if (name.starts_with("bb_") && name != "bb_avatar") ShowBindCloudWindow(main->GetHandle());
  if (name != "btn_manage") return;
  main->GotoSettingsLabel("account");
  Close(1);
}

void SimpleProfileWindow::InitData() {
  constexpr int kSize = 1;
  portrait_ = std::make_unique<CloudPortrait>(FindControl("avatar"), kSize, "../cloud_profile/photo64x64.svg");
  portrait_->Load();
  const std::string& nickname = cache::GetAppCloudCache()->GetProfile().nickname;
  FindControl("nickname")->SetEnabled(!nickname.empty());
  FindControl<Label>("nickname")->SetText(nickname.empty() ? "未填写昵称" : nickname);
  ShowJob();
  ShowLogins();
  ShowMembership();
}

void SimpleProfileWindow::ShowJob() {
  const cache::CloudProfile& profile = cache::GetAppCloudCache()->GetProfile();
  std::string job;
  for (const std::string& part : {profile.company, profile.department, profile.career}) {
    if (!part.empty()) job += (job.empty() ? "" : " / ") + part;
  }
  auto* const text = FindControl<Label>("re_job");
  text->SetText(job.empty() ? GetStringById("STRID_CLOUD_PROFILE_JOB_NOT_SET") : job);
  text->SetToolTipText(job);
}

void SimpleProfileWindow::ShowLogins() {
  const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  for (int kind = cache::CloudBinding::kMobile; kind <= cache::CloudBinding::kWeibo; ++kind) {
    const std::string name = qx::GetBindTypeName(kind);
    const bool bound = cloud->IsBound(kind);
    FindControl("icon_" + name)->SetEnabled(bound);
    if (bound) FindControl("bb_" + name)->SetToolTipText(cloud->GetBinding(kind).nickname);
  }
}

void SimpleProfileWindow::ShowMembership() {
  const bool is_member = config::GetAppBool("IsVip");
  FindControl("ctl_vip_icon")->SetVisible(is_member);
  const std::string text = config::GetAppString("VipExpirationTime");
  int64_t seconds = 0;
  const bool expires =
      is_member && !text.empty() && std::from_chars(text.data(), text.data() + text.size(), seconds).ec == std::errc();
  auto* const expiry = FindControl<Label>("lab_vip_expiration_time");
  expiry->SetVisible(expires);
  if (!is_member) return;
  constexpr int kLargeDpi = 168, kMediumDpi = 120;
  const char* const size = GetDpi() > kLargeDpi ? "_200" : GetDpi() > kMediumDpi ? "_150" : "";
  FindControl("ctl_vip_icon")->SetBkImage(std::string("../cloud_profile/dravel_mark") + size + ".png");
  if (!expires) return;
  const platform::CalendarTime day = platform::ToLocal(seconds * 1000);
  expiry->SetText(FormatString(GetStringById("STRID_VIP_EXPIRATION_TIME"), day.year, day.month, day.day));
}

void LogoutArrowWindow::InitContent() {
  auto* const page = new Box;
  content_box_->Add(page);
  BuildBoxFromXml(page, "cloud_profile/logout_arrow_window.xml");
  FindControl("btn_logout")->AttachClick([](const EventArgs&) {
    if (const MainWindowBase* const main = GetMainWindow()) CloudMsgbox::QueryLogout(main->GetHandle());
    return true;
  });
}

void ShowSimpleProfileWindow(WindowId owner, const Rect& target) {
  ShowAt(new SimpleProfileWindow(target), owner, target);
}

void ShowLogoutArrowWindow(WindowId owner, const Rect& target) {
  ShowAt(new LogoutArrowWindow, owner, target);
}

}  // namespace ui
