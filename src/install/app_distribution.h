#pragma once

#include <string>

namespace installer {

// What the desktop, the registry and the folders call the product.
class AppDistribution {
 public:
  enum NameKind { kProduct, kUninstall };

  static std::string GetProductName();  // "BrellinQuorvane"
  static std::string GetVisibleName();
  static std::string GetDesktopName();  // what menus and the desktop show
  static std::string GetNameForKind(int kind);
  static std::string GetProgramFileName();  // of the launcher
  static std::string GetMenuFolder();
  static std::string GetModelIdBase();
  static std::string GetMailFileProgId();
  static std::string GetMailFileTypeName();
  static std::string GetInstallFolder();
  static std::string GetMakerShortName();
  static std::string GetMakerCompanyName();
  static std::string GetShortDescription();
  static std::string GetFullDescription();
  static std::string GetUninstallShortcutName();
  static std::string GetUninstallKey();

  // Where updates are kept track of.
  static std::string GetClientStateKey();
  static std::string GetClientsKey();
  static std::string GetProductKey();
};

}  // namespace installer
