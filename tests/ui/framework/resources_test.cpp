/*
 * Checks what the toolkit stands on: text helpers, the markup parser, the package with its skins,
 * shared pictures, timers, animations and scaling. Most tests run tables of input and expected
 * output. Package, resource folders and picture cache are shared by the whole process, so the
 * fixture for packages puts the first two back after each test. Timers and animations need the
 * loop that their fixture holds.
 */
#include <gtest/gtest.h>

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "platform/window/desktop_loop.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"
#include "ui/framework/animation_player.h"
#include "ui/framework/dpi_awareness.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/image.h"
#include "ui/framework/markup.h"
#include "ui/framework/resource_package.h"
#include "ui/framework/string_util.h"
#include "ui/framework/timer_manager.h"

namespace {

TEST(StringsTest, TextsOfTheTableAreFilled) {
  const std::string name = "Ada";
  // Values are written by their own type, so a wrong letter does no harm. A placeholder without a
  // value stays as it is, and so does %n. A width is cut to 200: 199 blanks and the digit.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {ui::FormatString("%d of %s", 3, name), "3 of Ada"},
      {ui::FormatString("%s of %d", 3, name), "3 of Ada"},  // a translator's slip
      {ui::FormatString("%s, %s, %n", name), "Ada, %s, %n"},
      {ui::FormatString("100%% of %5d|%-5s|%05d|%.1f", 42, "ab", -7, 2.25), "100% of    42|ab   |-0007|2.2"},
      {ui::FormatString("%I64d %lld %x %c", int64_t{1} << 40, uint64_t{1} << 63, 255, 'A'),
       "1099511627776 9223372036854775808 ff A"},
      {ui::FormatString("%999999999999d%", 1), std::string(199, ' ') + "1%"},
      {ui::FormatString(std::string(5000, 'x') + "%s", ""), std::string(5000, 'x')},
  };
  for (const auto& [result, expected] : cases) EXPECT_EQ(result, expected);
  std::string text = "aab";
  // One pass only: "aab" becomes "ab", and the "ab" that this makes isn't replaced again.
  EXPECT_EQ(ui::ReplaceAll("ab", "b", &text), 1);
  EXPECT_EQ(text, "ab");
  // Each character of the second text separates, and empty pieces are dropped.
  EXPECT_EQ(ui::SplitString(",a,,b;", ",;"), (std::vector<std::string>{"a", "b"}));
  // \x1E doesn't count as a blank, so trimming stops there and keeps the blank behind it.
  EXPECT_EQ(ui::Trim(" \t\x1E x\r\n"), "\x1E x");
}

// The tree in short: name, attributes, children.
std::string ToText(const ui::MarkupNode& node) {
  if (!node.IsValid()) return "";
  std::string text(node.GetName());
  for (int i = 0; i < node.GetAttributeCount(); ++i) {
    text += " " + std::string(node.GetAttributeName(i)) + "=" + std::string(node.GetAttributeValue(i));
  }
  if (node.HasChildren()) text += "(" + ToText(node.GetChild()) + ")";
  return text + (node.GetSibling().IsValid() ? ", " + ToText(node.GetSibling()) : "");
}

TEST(MarkupTest, ReadsSkins) {
  // The second text is the tree, or the error if loading fails. Of the entities just the named
  // ones for markup are replaced; &nbsp; and &#65; stay as written.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"\xEF\xBB\xBF<?xml version=\"1.0\"?><!-- <x> --> <a b = \"1\" c=\"\"> text <d /><e f=\"2\"/></a>",
       "a b=1 c=(d, e f=2)"},
      {"<a b=\"&amp;&lt;&quot;&nbsp;&#65;\"/>", "a b=&<\"&nbsp;&#65;"},
      {"<a/><b /></a>", "a(b)"},  // an empty element has a blank
      {"<a><b />", "a(b)"},       // the first element may stay open
      {"<a /><b />", "a, b"},
      {"<a><b></a>", "Unmatched closing tag"},
      {"<a><b><c />", "Expected start tag"},
      {"<a b='1'/>", "Expected attribute value"},
      {"<a b=\"1", "Error while parsing attribute string"},
      {"<a b>", "Error while parsing attributes"},
      {"<", "Error parsing element name"},
      {"a", "Expected start tag"},
      {"", ""},
  };
  for (const auto& [markup, expected] : cases) {
    ui::MarkupDocument document;
    const bool loaded = document.Load(markup);
    EXPECT_EQ(loaded ? ToText(document.GetRoot()) : document.error(), expected) << markup;
  }
  // None of these is closed. Load() has to come back with false, where a parser that calls itself
  // for each level could run out of stack.
  std::string deep;
  for (int i = 0; i < 100000; ++i) deep += "<a>";
  ui::MarkupDocument document;
  EXPECT_FALSE(document.Load(deep));
  // One attribute more than a node holds: the 65th is dropped, and the skin still loads. The same
  // document was used for the failed load before, so it must start afresh.
  std::string wide = "<a";
  for (int i = 0; i < 65; ++i) wide += " b=\"1\"";
  EXPECT_TRUE(document.Load(wide + " />"));
  EXPECT_EQ(document.GetRoot().GetAttributeCount(), 64);
}

class PackageTest : public testing::Test {
 protected:
  // Folders and package outlive a test, and the next one would read from them.
  ~PackageTest() override {
    ui::SetResourceFolders({}, {});
    ui::CloseResourcePackage();
  }
};

TEST_F(PackageTest, TheSkinsOwnFilesWin) {
  const std::string package = test::ReadText(test::DataFile("package.zip"));
  // A zip archive has its directory at the end, so without the last 30 bytes it can't be opened.
  EXPECT_FALSE(ui::OpenResourcePackage(package.substr(0, package.size() - 30)));
  ASSERT_TRUE(ui::OpenResourcePackage(package));
  ui::SetResourceFolders("themes/default", "themes/blue");
  ASSERT_TRUE(ui::HasOverrideFolder());
  // a.txt is in both folders and b.txt only in the default one. Backslashes, dots, doubled slashes
  // and capitals lead to the same file, but no number of ".." leads out to another.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"a.txt", "blue a"},
      {"b.txt", "default b"},
      {"menu/../b.txt", "default b"},
      {"\\.//B.TXT", "default b"},
      {"long.txt", std::string(3000, 'x')},
      {"none.txt", "(none)"},
      {"../../../../../../b.txt", "(none)"},
  };
  for (const auto& [name, content] : cases) {
    EXPECT_EQ(ui::ReadResource(ui::ResolveResourcePath(name)).value_or("(none)"), content) << name;
  }
  // One byte over the limit gives nothing at all, not a shortened text.
  EXPECT_FALSE(ui::ReadResource(ui::ResolveResourcePath("long.txt"), 2999));
  // The package has no such folder, so paths lead to the default one again.
  ui::SetResourceFolders("themes/default", "themes/red");
  EXPECT_FALSE(ui::HasOverrideFolder());
  EXPECT_EQ(ui::ResolveResourcePath("a.txt"), "themes/default/a.txt");
}

// What the classes name is there, in every skin.
TEST_F(PackageTest, OurOwnPackageIsWhole) {
  platform::ExitManager exit_manager;
  platform::DesktopLoop loop;  // some drawings have letters
  const std::string package = test::ReadText(getenv("PACKAGE"));
  ASSERT_TRUE(ui::OpenResourcePackage(package));
  std::string accents;
  for (const char* skin : {"default", "sea_blue", "forest_green", "gravel_red"}) {
    ui::SetResourceFolders("package/themes/default", std::string("package/themes/") + skin);
    const std::string classes = ui::ReadResource(ui::ResolveResourcePath("global.xml")).value_or("");
    ASSERT_TRUE(ui::MarkupDocument().Load(classes));
    // Begins with three files that are checked in any case; the loop adds those that global.xml
    // names. As a set it loads each just once per skin.
    std::set<std::string> files{"public/portrait/118.png", "public/animation/loading.125.gif", "program/101.svg"};
    const std::string before = "../";
    // Finds each "../public/", steps over the "../" and reads up to an apostrophe or an ampersand.
    // So "../public/a.png'" gives "public/a.png". Moving on past the match is also what ends the
    // loop.
    for (size_t at = 0; (at = classes.find(before + "public/", at)) != classes.npos;) {
      at += before.size();
      files.insert(classes.substr(at, classes.find_first_of("'&", at) - at));
    }
    // Without this, a search that finds nothing would pass unnoticed.
    EXPECT_GT(files.size(), 30u);
    for (const std::string& file : files) {
      EXPECT_TRUE(ui::LoadImage({.path = ui::ResolveResourcePath(file)})) << skin << " " << file;
    }
    // Reads six characters at a fixed distance from the name, so it depends on how global.xml
    // writes this entry.
    accents += "\t" + classes.substr(classes.find("sk_theme_text") + 25, 6);
  }
  const std::string table = test::ReadText(std::string(getenv("SKINS")) + "/../../../images/skins.tsv");
  // The row must hold the accents in the order of the skins in the loop above, parted by tabs,
  // with nothing after the last.
  EXPECT_TRUE(table.contains("\naccent" + accents + "\n")) << accents;
  EXPECT_EQ(ui::LoadImage({.path = "package/themes/default/public/animation/loading.125.gif"})->frame_count(), 12);
  EXPECT_TRUE(ui::LoadLanguageFromFile("package/lang/zh_CN/gdstrings.ini"));
  EXPECT_EQ(ui::GetStringById("TIPID_MAIL_REPLY"), "回复");
}

TEST_F(PackageTest, PicturesAreSharedAndForgotten) {
  platform::ExitManager exit_manager;
  test::TemporaryFolder folder;
  ui::SetResourceFolders(folder.path(), {});
  test::WriteText(folder / "a.SVG", R"(<svg xmlns="http://www.w3.org/2000/svg" width="10" height="20"/>)");
  // The same file under two keys. At 144 dpi the width of 10 becomes 15; the other key also asks
  // the cache to keep the picture.
  const ui::ImageKey key{.dpi = 144, .path = folder / "a.SVG"},
      kept{.dpi = 96, .path = folder / "a.SVG", .cache = true};
  ui::ImageDelegatePtr image = ui::GetImage(key);
  ASSERT_TRUE(image);
  EXPECT_EQ(image->image->width, 15);
  // A second request gives the same picture, not another copy.
  EXPECT_EQ(ui::GetImage(key)->image, image->image);
  EXPECT_TRUE(ui::FindCachedImage(key));
  // A weak pointer, so that the test itself doesn't keep the picture. Once image lets go, nothing
  // else holds it.
  const std::weak_ptr<const ui::ImageInfo> forgotten = image->image;
  image.reset();
  EXPECT_TRUE(forgotten.expired());
  // What GetImage() returns is gone at the end of this statement; only the cache keeps the
  // picture, until it is cleared.
  const std::weak_ptr<const ui::ImageInfo> remembered = ui::GetImage(kept)->image;
  EXPECT_FALSE(remembered.expired());
  EXPECT_EQ(ui::GetImage({.path = folder / "none.png"}), nullptr);
  ui::ClearImageCache();
  EXPECT_TRUE(remembered.expired());
}

TEST(ImageAttributeTest, ReadsFilesAndPairs) {
  ui::ImageAttribute image;
  // Without an equals sign and quotes the whole text is the file name, blanks included.
  image.Set("a b.svg");
  EXPECT_EQ(image.file, "a b.svg");
  EXPECT_FALSE(image.HasDestination());
  // Replaces the plain name. A fade above 255 is cut to 255.
  image.Set("file='a.svg' dest='1,2,3,4' corner='5,6,7,8' fade='999' xtiled='true'  ytiled='true'");
  EXPECT_EQ(image.file, "a.svg");
  EXPECT_EQ(image.destination, (ui::Rect{1, 2, 3, 4}));
  EXPECT_EQ(image.corner, (ui::Rect{5, 6, 7, 8}));
  EXPECT_EQ(image.fade, 255);
  EXPECT_TRUE(image.tiled_x);
  EXPECT_FALSE(image.tiled_y);  // two blanks end the list
}

class AnimationTest : public testing::Test {
 protected:
  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  ui::WeakCallbackFlag flag_;
};

TEST_F(AnimationTest, TimersRunAsOftenAsAsked) {
  // All timers hang on the same flag, so one Cancel() stops them together.
  const auto add = [this](int* count, int ms, int repeat) {
    ui::TimerManager::GetInstance()->AddTimer(
        flag_.GetWeakFlag(), [count] { ++*count; }, ms, repeat);
  };
  int once = 0, thrice = 0, always = 0, late = 0;
  // Repeat counts: 0 still runs once, 3 runs three times, and -1 goes on until it is cancelled.
  add(&once, 0, 0);
  add(&thrice, 5, 3);
  add(&always, 0, -1);
  add(&late, 60000, 1);
  EXPECT_TRUE(test::Becomes([&] { return always; }, testing::Gt(10)));
  flag_.Cancel();
  // Read after Cancel(), so the 50 ms that follow would show any further call.
  const int before = always;
  const int64_t start = platform::TicksMs();
  test::RunUntil([start] { return platform::TicksMs() > start + 50; });
  EXPECT_EQ(once, 1);
  EXPECT_EQ(thrice, 3);
  EXPECT_EQ(always, before);
  EXPECT_EQ(late, 0);
}

TEST_F(AnimationTest, SpeedsUpAndSlowsDown) {
  ui::AnimationPlayer player;
  std::vector<int> told;
  int completed = 0;
  player.SetEndValue(255);
  player.SetTotalMillSeconds(250);
  // Speeds up over the first 30% of the time and slows down over the last 70%. After 50 of 250 ms,
  // t is 0.2 and the way done is 0.2 * 0.2 / 0.3 = 0.133, of 255 that is 34. After 150 ms it is 1
  // - 0.4 * 0.4 / 0.7 = 0.771, or 196.
  player.SetSpeedUpRatio(0.3);
  player.SetSpeedDownRatio(0.7);
  player.SetCallback([&told](int value) { told.push_back(value); });
  player.SetCompleteCallback([&completed] { ++completed; });
  player.PlayForward();
  for (const auto& [ms, value] :
       std::vector<std::pair<int, int>>{{0, 0}, {50, 34}, {100, 123}, {150, 196}, {200, 240}, {250, 255}}) {
    player.SetElapsedForTests(ms);
    EXPECT_EQ(player.GetCurrentValue(), value) << ms;
  }
  // Turns round in the middle. The time is kept and not the value: 100 ms from the start are 150
  // ms into the way back, so 123 becomes about 255 - 196 = 59.
  player.SetElapsedForTests(100);
  const int64_t begin = platform::TicksMs();
  player.PlayBackward();
  const int64_t passed = platform::TicksMs() - begin;         // in each ms it moves by less than two
  EXPECT_NEAR(player.GetCurrentValue(), 59, 2 + 2 * passed);  // as far from the start as 150 of 250 ms backwards
  EXPECT_TRUE(test::Becomes([&] { return completed; }, 1));
  EXPECT_EQ(told.back(), 0);
  player.PlayForward();
  // The second completion: each way reports its own end once.
  EXPECT_TRUE(test::Becomes([&] { return completed; }, 2));
  EXPECT_EQ(told.back(), 255);
}

TEST_F(AnimationTest, TheLastStepMayStartTheNextWay) {
  ui::AnimationPlayer player;
  std::vector<int> ends;
  player.SetEndValue(10);
  player.SetTotalMillSeconds(20);
  player.SetCallback([&](int value) {
    // Steps in between don't matter, only the two ends.
    if (value != 10 && value != 20) return;
    ends.push_back(value);
    if (value == 20) return;
    // Changes and restarts the player from inside its own callback, during the last step of the
    // first way. What the player does after the callback must not stop the new run.
    player.SetStartValue(10);
    player.SetEndValue(20);
    player.StartPlay();
  });
  player.StartPlay();
  EXPECT_TRUE(test::RunUntil([&ends] { return !ends.empty() && ends.back() == 20; }));
}

TEST_F(AnimationTest, AWindowFadesIn) {
  ui::AnimationAlpha fade;
  std::vector<int> values;
  bool done = false;
  fade.SetDuration(300);
  fade.SetCallback([&](ui::AlphaType type, int value) {
    if (type == ui::AlphaType::kStep) values.push_back(value);
    // Set by each call, so it holds only if the last thing told was the end.
    done = type == ui::AlphaType::kEnd;
  });
  fade.FadeIn();
  EXPECT_TRUE(test::RunUntil([&done] { return done; }));
  // Compared exactly, so the steps must come from the duration alone and not from when the timer
  // fired. They grow smaller, from 26 at first to 1 at the end.
  EXPECT_EQ(values, (std::vector<int>{26, 50, 74, 96, 116, 135, 153, 169, 184, 197, 209, 220, 229, 237, 243, 248, 252,
                                      254, 255}));
}

TEST(DpiTest, Scales) {
  ui::DpiAwareness window;
  window.SetDpi(144);
  // 144 dpi is 1.5 times 96. 22.5 is rounded to 23, and -22.5 to -23, away from zero. Back again,
  // 23 / 1.5 = 15.3 gives 15.
  EXPECT_EQ(window.ScaleInt(15), 23);
  EXPECT_EQ(window.UnscaleInt(23), 15);
  EXPECT_EQ(window.ScaleInt(-15), -23);
}

}  // namespace
