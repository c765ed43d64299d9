/*
 * Keeps a control on the right picture of a person while answers arrive late. Load shows the
 * letter and asks the photo cache for the address; the handlers set in the constructor then change
 * to the photo, or back to the letter when the photo is gone. address_ tells which answers are
 * meant for this control, and has_photo_ keeps a late letter from covering a photo.
 */
#include "ui/utils/photo_helper.h"

#include <utility>

#include "engine/people/image_bucket.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "platform/base/ascii.h"
#include "shared/pinyin.h"
#include "ui/framework/window.h"
#include "ui/utils/photo_creator.h"

namespace ui {

void HearPhotos(notify::PhotoNotificationDelegate* photos,
                const std::function<void(const std::string& address, const std::string& path)>& heard) {
  // An unknown state does not say that there is no photo, so it is not passed on.
  photos->OnPhotoRequested = [heard](bool unknown, const std::string& address, const std::string& path) {
    if (!unknown) heard(address, path);
  };
  photos->OnPhotoLoaded = [heard](bool, const std::string& address, const std::string& path) { heard(address, path); };
  photos->OnPhotoReady = heard;
}

void ShowRoundPhoto(Control* portrait, const std::string& path) {
  const int side = portrait->GetFixedWidth(true);
  portrait->SetBkImage(path);
  portrait->SetBorderRound(side, side);
  portrait->SetClip(true);
}

PhotoHelper::PhotoHelper(Control* portrait, int size_kind, std::string default_image)
    : portrait_(portrait), size_kind_(size_kind), default_image_(std::move(default_image)) {
  HearPhotos(&photos_, [this](const std::string& address, const std::string& path) {
    // Answers for other addresses arrive here too, among them that of a person shown before.
    if (address_.empty() || address != address_) return;
    if (!path.empty()) {
      ShowPhoto(path);
    } else if (has_photo_) {
      // Without a photo the letter or the default image is set already.
      ShowLetter();
    }
  });
  photos_.OnPhotoChanged = [this](const std::string& address) {
    // Only asks again; the answer comes through the handlers above.
    if (!address_.empty() && address == address_) cache::GetPhotoCache()->RequestContactPhoto(address_);
  };
}

void PhotoHelper::Load(const std::string& name, const std::string& address) {
  const std::string lower = platform::ToLowerAscii(address);
  // While a letter is still being drawn the image is empty, so the same person is then loaded
  // anew.
  if (!portrait_->GetBkImage().empty() && name == name_ && lower == address_) return;
  name_ = name;
  address_ = lower;
  ShowLetter();
  if (!address_.empty() && cache::GetPhotoCache()) cache::GetPhotoCache()->RequestContactPhoto(address_);
}

void PhotoHelper::ShowLetter() {
  // Must come before Create, which may run the callback at once.
  has_photo_ = false;
  portrait_->SetClip(false);
  portrait_->SetBorderRound(0, 0);
  // Drops a letter still on its way for an earlier name, which could otherwise replace the new
  // one.
  letter_.Cancel();
  const std::string letter = shared::GetInitial(name_);
  portrait_->SetBkImage(letter.empty() ? default_image_ : "");
  if (letter.empty() || !cache::GetPhotoCache()) return;
  PhotoCreator::GetInstance()->Create(letter, size_kind_, portrait_->GetWindow()->GetDpi(),
                                      letter_.ToWeakCallback([this](const std::string& path) {
                                        if (!has_photo_) portrait_->SetBkImage(path.empty() ? default_image_ : path);
                                      }));
}

void PhotoHelper::ShowPhoto(const std::string& path) {
  has_photo_ = true;
  ShowRoundPhoto(portrait_, path);
}

}  // namespace ui
