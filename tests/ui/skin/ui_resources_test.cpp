/*
 * Tests which skin the client starts with and how images are loaded. The first test writes a
 * setting, then selects the skin, loads the resources and releases them again for each case. The
 * second lets several requests wait for the same file and looks at the pointers they receive. The
 * fixture provides the loop and the running threads both need.
 */
#include "ui/skin/ui_resources.h"

#include <gtest/gtest.h>

#include "model/settings/config_service_manager.h"
#include "platform/crypto/crypto.h"
#include "platform/window/desktop_loop.h"
#include "shared/security.h"
#include "shared/thread_manager.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"
#include "ui/framework/dpi_awareness.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/resource_package.h"
#include "ui/skin/image_loader_factory.h"
#include "ui/skin/skin_manager.h"

namespace qx {
namespace {

class UIResourcesTest : public testing::Test {
 protected:
  UIResourcesTest() { shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"}); }
  // Runs before the members are destroyed, so the threads have stopped while the loop and the exit
  // manager still exist.
  ~UIResourcesTest() override { shared::ThreadManager::GetInstance()->Stop(); }

  const platform::ExitManager exit_manager_;
  const platform::DesktopLoop loop_;
  const bool started_ = shared::ThreadManager::GetInstance()->Start();
};

std::string GetStoredSkin() {
  ui::SkinInfo skin;
  ui::SkinManager::SkinFromJson(config::GetAppString("SelectSkin"), &skin);
  return skin.id;
}

TEST_F(UIResourcesTest, TheChosenSkinOrTheDefaultOneIsUsed) {
  config::ConfigServiceManager::GetInstance()->Initialize({{"SysSetting", R"({"CustomDpi":144})"}}, {});
  // With 0 passed in, the stored CustomDpi of 144 takes effect.
  ApplyDisplayScale(0);
  EXPECT_EQ(ui::GetDpiOverride(), 144);
  const struct {
    const char *chosen, *used;
  } cases[] = {{"sea_blue", "sea_blue"}, {"", "default"}, {"gone", "default"}};
  for (const auto& [chosen, used] : cases) {
    ui::SkinInfo skin;
    skin.id = chosen;
    config::SetAppString("SelectSkin", *chosen ? ui::SkinManager::SkinToJson(skin) : "no skin");
    SelectSkin("");
    InitUIResources();
    EXPECT_EQ(ui::SkinManager::GetInstance()->GetCurrentSkin().id, used);
    // The fallback is also written back: after "gone" the setting says "default".
    EXPECT_EQ(GetStoredSkin(), used);
    EXPECT_EQ(ui::HasOverrideFolder(), std::string(used) != "default");
    EXPECT_EQ(ui::GetStringById("STRID_OK"), "确定");
    ReleaseUIResources();
  }
}

TEST_F(UIResourcesTest, AnImageIsDecodedOnceForAllWhoWait) {
  const test::TemporaryFolder folder;
  test::WriteText(
      folder / "a.gif",
      platform::crypto::Base64Decode("R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7").value_or(""));
  ImageLoaderFactory loader;
  std::vector<ui::ImageInfoPtr> images;
  const auto keep = [&](const ui::ImageInfoPtr& image) { images.push_back(image); };
  loader.LoadImage({}, keep);
  // An empty request is answered with null inside the call itself, before the loop has run.
  ASSERT_EQ(images.size(), 1u);
  EXPECT_FALSE(images[0]);
  loader.LoadImage({.path = folder / "a.gif"}, keep);
  loader.LoadImage({.path = folder / "a.gif"}, keep);
  loader.LoadImage({.path = folder / "missing.png"}, keep);
  ASSERT_TRUE(test::Becomes([&] { return images.size(); }, 4));
  EXPECT_TRUE(images[1]);
  // The same pointer twice means one shared image. The indexes rely on answers coming in the order
  // of the requests: 0 is the empty one, 1 and 2 the file, 3 the missing one.
  EXPECT_EQ(images[1], images[2]);
  EXPECT_FALSE(images[3]);
}

}  // namespace
}  // namespace qx
