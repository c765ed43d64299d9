#pragma once

#include <string>

#include "model/notify/delegates.h"
#include "ui/framework/control.h"

namespace ui {

// Shows a portrait of the cloud account: the picture behind an address on the web, until it is here the first character
// of the nickname, and for somebody without one a silhouette. UI thread.
class CloudPortrait final {
 public:
  // The control outlives this. Size kinds: see qx::GetAvatarSize.
  CloudPortrait(Control* portrait, int size_kind, std::string default_image);
  void Load();                              // that of the cloud account
  void ShowPhoto(const std::string& path);  // another one
  void ShowImage(std::string_view image);   // that is no portrait

 private:
  void ShowLetter();

  Control* const portrait_;
  const int size_kind_;
  const std::string default_image_;
  std::string url_;
  WeakCallbackFlag letter_;
  notify::PhotoNotificationDelegate photos_;
};

// In a window with the parts of a profile: the portrait says that a click changes it while the pointer is there.
void OfferPortraitChange(Window* window);

}  // namespace ui
