#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/window/image.h"
#include "ui/base/dialog_window.h"

namespace ui {

class CropArea;
class PhotoHelper;

struct PortraitChoice {
  bool only_jpeg = false;
  int most_side = 600;        // of the picture that is made
  std::string name, address;  // whose portrait it is, to show the present one
  // Gets the part that the user has chosen, as a JPEG file that is its own. After done(true) the window closes, else it
  // stays as it was. UI thread.
  using Done = std::function<void(bool done)>;
  std::function<void(const std::string& path, Done done)> use;
};

// Lets the user choose a picture, and what of it is to be his portrait. UI thread.
class PortraitWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "PortraitWindow";

  explicit PortraitWindow(PortraitChoice choice);
  ~PortraitWindow() override;
  void Open(const std::string& path);

 private:
  Control* CreateControl(const std::string& element) override;
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnKey(const platform::KeyEvent& event) override;
  void ChooseFile();
  void DidOpen(const platform::ImagePtr& picture, const platform::ImagePtr& shown);
  void ShowFault(const char* text);  // null: none
  void ShowPart();
  void Use();
  void SetBusy(bool busy);

  const PortraitChoice choice_;
  std::unique_ptr<PhotoHelper> present_;
  CropArea* crop_ = nullptr;
  platform::ImagePtr picture_;
};

void ShowPortraitWindow(WindowId owner, PortraitChoice choice);

}  // namespace ui
