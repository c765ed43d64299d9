#pragma once

#include <string>

#include "setup/installer_window_ex.h"

// The user agreement.
class LicenseWindow final : public ui::InstallerWindowEx {
 public:
  std::string GetWindowClassName() const override { return "LicenseWindow"; }
  std::string GetSkinFolder() const override { return "license"; }
  std::string GetSkinFile() const override { return "license.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
};
