/*
 * Edits the nickname, company, department, career and avatar of the cloud profile. InitWindow
 * keeps a copy of the profile as shown, and Save compares the fields with it to find what the user
 * changed. Typing or choosing a photo sets modified_; without it OK just closes the window. A
 * chosen photo is only previewed until Save writes its address to the profile.
 */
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
  shown_ = cache::GetAppCloudCache()->GetProfile();
  nickname_ = InitField("rch_nickname", shown_.nickname);
  company_ = InitField("rch_company", shown_.company);
  department_ = InitField("rch_department", shown_.department);
  career_ = InitField("rch_career", shown_.career);
  modified_ = false;
  constexpr int kLarge = 4;
  portrait_ = std::make_unique<CloudPortrait>(FindControl("icon_avatar"), kLarge, "photo84x84.svg");
  portrait_->Load();
  OfferPortraitChange(this);
  nickname_->SetFocus();
}

RichEdit* ModifyProfileWindow::InitField(const char* name, const std::string& text) {
  auto* const field = FindControl<RichEdit>(name);
  // Set before the change handler is attached, so that filling the field does not count as an
  // edit.
  field->SetText(text);
  field->AttachTextChange([this](const EventArgs&) {
    modified_ = true;
    return true;
  });
  field->AttachReturn([this](const EventArgs&) {
    OnClick("btn_ok");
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
                // Both are needed: the path for the preview, the address for the profile. If
                // either is empty, the old avatar stays.
                if (path.empty() || url.empty()) return;
                new_avatar_url_ = url;
                modified_ = true;
                portrait_->ShowPhoto(path);
              }));
}

// Another computer may have changed the rest since the window opened.
void ModifyProfileWindow::Save() {
  cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  // Starts from the current profile and overwrites only edited fields. If company was A when shown
  // and is B by now, an untouched field still reads A, equals shown_, and B is kept.
  cache::CloudProfile profile = cloud->GetProfile();
  if (!new_avatar_url_.empty()) {
    // Must precede the assignment below, because the old address is what finds the files to
    // remove.
    cache::GetPhotoCache()->RemovePhotoFiles(cache::PhotoCache::kCloudFiles, profile.avatar_url);
    profile.avatar_url = new_avatar_url_;
  }
  const std::string nickname(shared::TrimAscii(nickname_->GetText()));
  // The nickname is compared after trimming, so blanks added around it are no change.
  if (nickname != shown_.nickname) profile.nickname = nickname;
  if (company_->GetText() != shown_.company) profile.company = company_->GetText();
  if (department_->GetText() != shown_.department) profile.department = department_->GetText();
  if (career_->GetText() != shown_.career) profile.career = career_->GetText();
  cloud->SetProfile(profile);
  qx::CloudSyncOccasion::SyncCloudContacts(true);
  // Comes after SetProfile because observers such as LogoBox read the profile from the cache
  // again.
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudDataChanged);
}

void ShowModifyProfileWindow(WindowId owner) {
  if (DialogWindow::ActivateOpen(ModifyProfileWindow::kName)) return;
  auto* const window = new ModifyProfileWindow;
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace ui
