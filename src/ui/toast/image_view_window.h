#pragma once

#include <string>

#include "ui/base/window_ex.h"

namespace ui {

// Shows one picture, a contact's photo. There is at most one of these windows.
class ImageViewWindow final : public WindowEx {
 public:
  static constexpr char kWindowId[] = "ImageViewWindow";

  ImageViewWindow();
  void SetImage(const std::string& path);

  std::string GetWindowClassName() const override { return kWindowId; }
  std::string GetSkinFolder() const override { return "image_view"; }
  std::string GetSkinFile() const override { return "image_view_window.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
};

bool ShowImageFile(const std::string& path);        // false: there is none. An empty file is deleted
bool ShowContactPhoto(const std::string& address);  // false: nothing is shown

}  // namespace ui
