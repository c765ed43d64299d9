#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "model/notify/delegates.h"
#include "ui/framework/control.h"

namespace ui {

// For who shows photos of addresses: `heard` gets what is known of each that somebody has asked for, "" for no photo.
// The address is in lower case.
void HearPhotos(notify::PhotoNotificationDelegate* photos,
                const std::function<void(const std::string& address, const std::string& path)>& heard);

void ShowRoundPhoto(Control* portrait, const std::string& path);  // in the whole control, a square

// Shows the portrait of a person: the photo that is known of the address, until there is one the first character of the
// name on a disc, and a silhouette for somebody without a name. UI thread.
class PhotoHelper final {
 public:
  // The control outlives this. Size kinds: see qx::GetAvatarSize.
  PhotoHelper(Control* portrait, int size_kind, std::string default_image);

  void Load(const std::string& name, const std::string& address);
  bool HasPhoto() const { return has_photo_; }
  const std::string& GetAddress() const { return address_; }

 private:
  void ShowLetter();
  void ShowPhoto(const std::string& path);

  Control* const portrait_;
  const int size_kind_;
  const std::string default_image_;
  std::string name_, address_;  // the address in lower case, as the observers hear it
  bool has_photo_ = false;
  WeakCallbackFlag letter_;
  notify::PhotoNotificationDelegate photos_;
};

}  // namespace ui
