#include "ui/cloud_profile/modify_profile_window.h"

#include "engine/cloud/cloud_syncer.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/notify/notification_center.h"
#include "shared/text.h"
#include "ui/framework/rich_edit.h"
#include "ui/portrait/photo_chooser.h"

namespace ui {

void ModifyProfileWindow::InitWindow() {
  const cache::CloudProfile& profile = cache::GetAppCloudCache()->GetProfile();
  nickname_ = InitField("rch_nickname", profile.nickname);
  company_ = InitField("rch_company", profile.company);
  department_ = InitField("rch_department", profile.department);
  career_ = InitField("rch_career", profile.career);
  modified_ = false;
  constexpr int kLarge = 4;
  portrait_ = std::make_unique<CloudPortrait>(FindControl("icon_avatar"), kLarge, "photo84x84.svg");
  portrait_->Load();
  Control* const avatar = FindControl("bb_avatar");
  avatar->SetEnabled(HasPortraitUpload());
  for (const bool inside : {true, false}) {
    avatar->AttachEvent(inside ? kEventMouseEnter : kEventMouseLeave, [this, inside](const EventArgs&) {
      for (const char* const name : {"icon_mask", "label_modify"}) FindControl(name)->SetVisible(inside);
      return true;
    });
  }
  nickname_->SetFocus();
}

RichEdit* ModifyProfileWindow::InitField(const char* name, const std::string& text) {
  auto* const field = FindControl<RichEdit>(name);
  field->SetText(text);
  field->AttachTextChange([this](const EventArgs&) {
    modified_ = true;
    return true;
  });
  return field;
}

void ModifyProfileWindow::OnClick(const std::string& name) {
  if (name == "bb_avatar") ChangePhoto();
  if (name == "btn_ok" && modified_) Save();
  if (name == "btn_ok" || name == "btn_cancel") Close(1);
}

void ModifyProfileWindow::ChangePhoto() {
  ChoosePhoto(GetHandle(), nickname_->GetText(),
              ToWeakCallback([this](const std::string& path, const std::string& url) {
                if (path.empty() || url.empty()) return;
                new_avatar_url_ = url;
                modified_ = true;
                portrait_->ShowPhoto(path);
              }));
}

void ModifyProfileWindow::Save() {
  cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  const std::string old_avatar = cloud->GetAvatarUrl();
  if (!new_avatar_url_.empty()) {
    cache::GetPhotoCache()->RemovePhotoFiles(cache::PhotoCache::kCloudFiles, old_avatar);
  }
  cloud->SetProfile({.avatar_url = new_avatar_url_.empty() ? old_avatar : new_avatar_url_,
                     .nickname = std::string(shared::TrimAscii(nickname_->GetText())),
                     .company = company_->GetText(),
                     .department = department_->GetText(),
                     .career = career_->GetText()});
  qx::CloudSyncOccasion::SyncCloudContacts(true);
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudDataChanged);
}

void ShowModifyProfileWindow(WindowId owner) {
  if (DialogWindow::ActivateOpen(ModifyProfileWindow::kName)) return;
  auto* const window = new ModifyProfileWindow;
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace ui
