/*
 * Answers with fixed texts for the names, folders and registry keys under which the product is
 * installed. There is no state, so calls may come in any order and each returns a fresh string.
 * The visible name and the menu folder both go through GetNameForKind and end as the product name,
 * while the update keys are put together from one product key and one GUID.
 */
#include "install/app_distribution.h"

namespace installer {
namespace {

constexpr char kProductKey[] = "Software\\Brellin\\Quorvane", kGuid[] = "{3D7A21C8-6E04-4B5F-A912-7C0E4B9D2F61}";

// The GUID comes last: "Clients" gives kProductKey, then \Update\Clients\, then kGuid. The two
// update keys thus differ in one part only, and changing either constant moves both.
std::string GetUpdateKey(const std::string& name) {
  return std::string(kProductKey) + "\\Update\\" + name + "\\" + kGuid;
}

}  // namespace

std::string AppDistribution::GetProductName() {
  return "BrellinQuorvane";
}
std::string AppDistribution::GetVisibleName() {
  return GetNameForKind(kProduct);
}
std::string AppDistribution::GetDesktopName() {
  return "Quorvane";
}
// Whatever is not kUninstall, even a number outside NameKind, gets the product name.
std::string AppDistribution::GetNameForKind(int kind) {
  return kind == kUninstall ? GetUninstallShortcutName() : GetProductName();
}
std::string AppDistribution::GetProgramFileName() {
  return "quorvane";
}
std::string AppDistribution::GetMenuFolder() {
  return GetNameForKind(kProduct);
}
std::string AppDistribution::GetModelIdBase() {
  return "Quorvane";
}
std::string AppDistribution::GetMailFileProgId() {
  return "Quorvane.eml.1";
}
std::string AppDistribution::GetMailFileTypeName() {
  return "Quorvane电子邮件文件";
}
std::string AppDistribution::GetInstallFolder() {
  return "Quorvane";
}
std::string AppDistribution::GetMakerShortName() {
  return "Brellin";
}
std::string AppDistribution::GetMakerCompanyName() {
  return "Brellin";
}
std::string AppDistribution::GetShortDescription() {
  return "Quorvane，安全，高效，便捷";
}
std::string AppDistribution::GetFullDescription() {
  return "Quorvane支持IMAP、POP3、Exchange等各类邮箱，可在桌面上离线收发邮件、管理联系人和日历，安全，高效，便"
         "捷";
}
std::string AppDistribution::GetUninstallShortcutName() {
  return "卸载BrellinQuorvane";
}
std::string AppDistribution::GetUninstallKey() {
  return "Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\Quorvane";
}
std::string AppDistribution::GetClientStateKey() {
  return GetUpdateKey("ClientState");
}
std::string AppDistribution::GetClientsKey() {
  return GetUpdateKey("Clients");
}
std::string AppDistribution::GetProductKey() {
  return kProductKey;
}

}  // namespace installer
