#include "ui/base/window_size_config.h"

#include <gtest/gtest.h>

namespace ui {
namespace {

using platform::Monitor;
using platform::Rect;

TEST(WindowSizeConfigTest, KeepsWhatItCannotRead) {
  config::WindowSizeConfigValue sizes;
  sizes.MainWindowPos = {1, 2, 3, 4};
  sizes.ContactMetaWidth = 7;
  ASSERT_TRUE(sizes.FromJson(shared::JsonRead(R"({"MainWindowPos": "10,20,30", "MailReadWindowPos": "-1900,5,-900,700",
      "MailWriteWindowPos": "0,0,99999999999,5", "MainWindowMaximize": true, "ContactMetaWidth": "wide"})")));
  const shared::Json json = sizes.ToJson();
  EXPECT_EQ(json.members().size(), 12u);
  EXPECT_EQ(json.Get("MainWindowPos", std::string()), "1,2,3,4");
  EXPECT_EQ(json.Get("MailReadWindowPos", std::string()), "-1900,5,-900,700");
  EXPECT_EQ(json.Get("MailWriteWindowPos", std::string()), "0,0,0,0");
  EXPECT_TRUE(json.Get("MainWindowMaximize", false));
  EXPECT_EQ(json.Get("ContactMetaWidth", 0), 7);
}

TEST(WindowSizeConfigTest, AWindowOpensWhereItCanBeReached) {
  const Monitor primary{{0, 0, 1920, 1080}, {0, 30, 1920, 1080}}, right{{1920, 0, 3200, 1024}, {1920, 0, 3200, 1024}};
  const Monitor small{{0, 0, 1280, 900}, {0, 0, 1280, 900}};
  const struct {
    const char* what;
    Rect stored;
    int dpi;
    std::vector<Monitor> monitors;
    Rect expected;
  } cases[] = {
      {"first start", {}, 96, {primary, right}, {285, 160, 1635, 950}},
      {"first start, narrow screen", {}, 96, {small}, {64, 55, 1216, 845}},
      {"first start, too large when scaled", {}, 144, {primary}, {96, 82, 1824, 1027}},
      {"second monitor", {2000, 100, 3000, 800}, 96, {primary, right}, {2000, 100, 3000, 800}},
      {"which is gone", {2000, 100, 3000, 800}, 96, {primary}, {460, 205, 1460, 905}},
      {"under the panel", {-40, 0, 960, 700}, 96, {primary}, {0, 30, 1000, 730}},
      {"only a corner is left", {1915, 1075, 2915, 1775}, 96, {primary}, {920, 380, 1920, 1080}},
      {"larger than its monitor now", {0, 0, 1800, 1000}, 96, {small}, {0, 0, 1280, 900}},
      {"left at another scale",
       GetPlaceToStore({100, 50, 1600, 950}, {}, 144, {primary}),
       96,
       {primary},
       {100, 50, 1100, 650}},
      {"scaled", {100, 50, 1100, 650}, 144, {primary}, {100, 50, 1600, 950}},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(GetRestoredPlace(one.stored, {1350, 790}, one.dpi, one.monitors), one.expected) << one.what;
  }

  const Rect stored = {100, 50, 1100, 750};
  EXPECT_EQ(GetPlaceToStore({0, 0, 1280, 900}, stored, 144, {small}), (Rect{0, 0, 1000, 700})) << "it had no room";
  EXPECT_EQ(GetPlaceToStore({0, 0, 1200, 900}, stored, 144, {small}), (Rect{0, 0, 800, 600})) << "the user's wish";
}

}  // namespace
}  // namespace ui
