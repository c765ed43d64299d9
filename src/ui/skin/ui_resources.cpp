/*
 * Prepares scale, skin, package and image loader for the windows, and takes them down again.
 * SelectSkin must run before InitUIResources, because LoadResourcePackage takes the theme folder
 * from the current skin. A skin that cannot be read or has no folder is replaced by the default
 * one, in the settings too, and does not stop the start; a package that cannot be opened does.
 */
#include "ui/skin/ui_resources.h"

#include <memory>

#include "engine/usage/statistics.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/sys_setting.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/timer.h"
#include "platform/files/file.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/window/screen.h"
#include "ui/framework/dpi_awareness.h"
#include "ui/framework/framework.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/image.h"
#include "ui/framework/resource_package.h"
#include "ui/skin/image_loader_factory.h"
#include "ui/skin/skin_manager.h"

namespace qx {
namespace {

struct Resources {
  std::shared_ptr<const platform::MappedFile> package;
  platform::Timer image_cache_cleaner;
};
std::unique_ptr<Resources> resources;

void StoreSkin(const ui::SkinInfo& skin) {
  config::SetAppString("SelectSkin", ui::SkinManager::SkinToJson(skin));
  // Serialized at once if the service is there, without waiting for a later save.
  if (config::ConfigService* settings = config::GetAppConfigService()) settings->Serialize();
}

void UseDefaultSkin() {
  ui::SkinInfo skin;
  skin.SetToDefault();
  StoreSkin(skin);
  ui::SkinManager::GetInstance()->SetCurrentSkin(skin);
}

bool LoadResourcePackage() {
  const std::string path = platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kLibrary), "package.zip");
  resources->package = platform::MappedFile::Open(path);
  if (!resources->package || !ui::OpenResourcePackage(resources->package->data())) {
    LOG(ERROR) << "Init UI failed.";
    return false;
  }
  const ui::SkinInfo skin = ui::SkinManager::GetInstance()->GetCurrentSkin();
  // "sea_blue" gives "package/themes/sea_blue", which is passed along with the default theme; the
  // default skin itself needs no second folder.
  const std::string theme = skin.IsDefault() ? "" : "package/themes/" + skin.id;
  ui::InitUiFramework("package/themes/default", theme, "package/lang", {});
  // A text that the client needs anyway serves as the test that the language files were loaded.
  if (ui::GetStringById("STRID_OK").empty()) return false;
  // The default theme is loaded by now, so a missing skin folder costs only the colours, and the
  // result is still true.
  if (theme.empty() || ui::HasOverrideFolder()) return true;
  LOG(WARNING) << "There is no skin " << skin.id;
  UseDefaultSkin();
  return true;
}

StatDesktop DescribeDesktop() {
  const std::vector<platform::Monitor> monitors = platform::GetMonitors();
  const platform::Rect screen = monitors.empty() ? platform::Rect() : monitors.front().rect;
  // An override above 0 wins over the monitor. 144 DPI are reported as 144 * 100 / 96 = 150
  // percent.
  const int dpi = ui::GetDpiOverride() > 0 ? ui::GetDpiOverride() : ui::GetPrimaryMonitorDpi();
  return {.screen_width = screen.width(),
          .screen_height = screen.height(),
          .scale_percent = dpi * 100 / 96,
          .skin = ui::SkinManager::GetInstance()->GetCurrentSkin().name};
}

}  // namespace

void ApplyDisplayScale(int dpi) {
  if (dpi <= 0) dpi = config::GetSysSetting().CustomDpi;
  // A negative setting becomes 0, which DescribeDesktop reads as no override.
  ui::SetDpiOverride(std::max(dpi, 0));
}

void SelectSkin(const std::string& stored) {
  const std::string text = stored.empty() ? config::GetAppString("SelectSkin") : stored;
  ui::SkinInfo skin;
  if (!ui::SkinManager::SkinFromJson(text, &skin) && !text.empty()) LOG(ERROR) << "Parse selected skin info failed.";
  // Covers text that is empty or unreadable, and an object without an id. The default then
  // overwrites the stored setting.
  if (skin.id.empty()) return UseDefaultSkin();
  ui::SkinManager::GetInstance()->SetCurrentSkin(skin);
}

bool InitUIResources() {
  constexpr int64_t kCleanMs = 60'000;
  resources = std::make_unique<Resources>();
  platform::ExitManager::AtExit(ReleaseUIResources);  // until then other threads read them
  ui::SetImageLoader(std::make_unique<ImageLoaderFactory>());
  if (!LoadResourcePackage()) {
    ReleaseUIResources();
    return false;
  }
  Statistics::SetDesktop(DescribeDesktop);
  resources->image_cache_cleaner.StartRepeating(kCleanMs, ui::CleanImageCache);
  return true;
}

void ReleaseUIResources() {
  // The order matters: the framework is shut down while the package is still mapped, and only then
  // does resources let go of the mapping and the timer.
  ui::SetImageLoader(nullptr);
  ui::ShutdownUiFramework();
  resources.reset();
}

}  // namespace qx
