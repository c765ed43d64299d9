#pragma once

#include <memory>
#include <string>

#include "model/cache/app_cloud_cache.h"
#include "ui/base/dialog_window.h"
#include "ui/cloud_profile/cloud_portrait.h"

namespace ui {

class RichEdit;

// Who the user is in the cloud account. What is not changed is not stored.
class ModifyProfileWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "ModifyProfileWindow";

  ModifyProfileWindow() : DialogWindow(kName, "cloud_profile", "modify_profile_window.xml") {}

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  RichEdit* InitField(const char* name, const std::string& text);
  void ChangePhoto();
  void Save();

  cache::CloudProfile shown_;  // at first
  std::unique_ptr<CloudPortrait> portrait_;
  RichEdit *nickname_ = nullptr, *company_ = nullptr, *department_ = nullptr, *career_ = nullptr;
  std::string new_avatar_url_;  // "": the old one stays
  bool modified_ = false;
};

void ShowModifyProfileWindow(WindowId owner);

}  // namespace ui
