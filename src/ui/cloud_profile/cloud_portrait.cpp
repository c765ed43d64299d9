/*
 * Fills a control with the avatar of the cloud account, falling back to a letter made from the
 * nickname and then to a default image. Load remembers the address it wants and shows the cached
 * file at once if there is one; otherwise the fallback stands until the photo notification brings
 * a path. Letters are also made asynchronously, so each new picture first cancels a pending one.
 */
#include "ui/cloud_profile/cloud_portrait.h"

#include "engine/people/image_bucket.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "shared/pinyin.h"
#include "ui/framework/window.h"
#include "ui/portrait/photo_chooser.h"
#include "ui/utils/photo_creator.h"

namespace ui {

CloudPortrait::CloudPortrait(Control* portrait, int size_kind, std::string default_image)
    : portrait_(portrait), size_kind_(size_kind), default_image_(std::move(default_image)) {
  photos_.OnImageReady = [this](const std::string& url, const std::string& path) {
    // An empty path brings no picture, and an image for another address, such as the avatar before
    // a change, must not replace the current one.
    if (!path.empty() && !url_.empty() && url == url_) ShowPhoto(path);
  };
}

void CloudPortrait::Load() {
  const std::string url = cache::GetAppCloudCache()->GetAvatarUrl();
  url_ = url;
  cache::PhotoCache* const photos = cache::GetPhotoCache();
  if (!url.empty() && photos->EnsureCloudPhoto(url)) {
    ShowPhoto(photos->GetPhotoPath(url, cache::PhotoCache::kCloud, 0));
  } else {
    ShowLetter();
  }
}

void CloudPortrait::ShowImage(std::string_view image) {
  // A letter still being made would otherwise arrive later and cover this image.
  letter_.Cancel();
  portrait_->SetClip(false);
  portrait_->SetBorderRound(0, 0);
  portrait_->SetBkImage(image);
}

void CloudPortrait::ShowLetter() {
  // Shown first, so it remains when the nickname gives no initial or the letter comes back with an
  // empty path.
  ShowImage(default_image_);
  const std::string letter = shared::GetInitial(cache::GetAppCloudCache()->GetProfile().nickname);
  if (letter.empty()) return;
  PhotoCreator::GetInstance()->Create(letter, size_kind_, portrait_->GetWindow()->GetDpi(),
                                      letter_.ToWeakCallback([this](const std::string& path) {
                                        if (!path.empty()) portrait_->SetBkImage(path);
                                      }));
}

void CloudPortrait::ShowPhoto(const std::string& path) {
  letter_.Cancel();
  const int side = qx::GetAvatarSize(size_kind_);
  portrait_->SetBkImage(path);
  portrait_->SetBorderRound(side, side);
  portrait_->SetClip(true);
}

void OfferPortraitChange(Window* window) {
  Control* const avatar = window->FindControl("bb_avatar");
  avatar->SetEnabled(HasPortraitUpload());
  // Attaches two handlers, each with its own copy of inside: entering shows the mask and the
  // label, leaving hides them.
  for (const bool inside : {true, false}) {
    avatar->AttachEvent(inside ? kEventMouseEnter : kEventMouseLeave, [window, inside](const EventArgs&) {
      for (const char* const name : {"icon_mask", "label_modify"}) window->FindControl(name)->SetVisible(inside);
      return true;
    });
  }
}

}  // namespace ui
