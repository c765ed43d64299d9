/*
 * Opens real windows and sends them real key presses, then checks what their callbacks were told
 * and which windows are left on screen. Each test opens or calls one part of the webview's
 * surroundings: the find bar, the rewriting of shop links, the menus of mails and the menu a page
 * asks for. The callbacks write into local lists, so the order and number of answers are checked
 * as well as their content. Windows answer later than the key press, hence the calls that settle
 * or wait before a check. Service settings outlive a test and are put back by the test that
 * changes them.
 */
#include "engine/pages/js_hooks.h"
#include "model/notify/delegates.h"
#include "model/settings/config_service_manager.h"
#include "shared/service_settings.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/sys_setting.h"
#include "ui/menu/menu_ex.h"
#include "ui/webview/cef_web_view.h"
#include "ui/webview/mail_context_menu.h"
#include "ui/webview/page_link.h"
#include "ui/webview/webview_find_window.h"

namespace ui {
namespace {

using MenuInfo = MailContextMenuHandler::MenuInfo;

class WebviewWindowsTest : public test::WindowTest {};

// Each request is noted as its action number followed by its text. Typing "ab" asks after each
// letter (0a, 0ab), Return asks 0 again, Shift+Return asks 1, and the bar's end sends 2 with no
// text.
TEST_F(WebviewWindowsTest, TheFindBarAsksAndGoesWithItsMails) {
  auto* host = test::HostWindow::Open();
  std::vector<std::string> asked;
  bool differs = false;
  const auto request = [&](int action, const std::string& text) { asked.push_back(std::to_string(action) + text); };
  const Rect area = platform::GetRect(host->GetHandle());
  // With no mails to search, Show gives no bar.
  EXPECT_EQ(WebviewFindWindow::Show(host->GetHandle(), area, {}, request, {}), nullptr);
  auto* bar = WebviewFindWindow::Show(host->GetHandle(), area, {{1, 2}}, request, [&](const auto& mails, auto*) {
    return differs && mails.contains({1, 2});
  });
  ASSERT_NE(bar, nullptr);
  bar->FocusText();
  test::act::Settle();
  test::act::Type("ab");
  test::act::Press(platform::kKeyReturn);
  test::act::Press(platform::kKeyReturn, {.shift = true});
  EXPECT_EQ(asked, (std::vector<std::string>{"0a", "0ab", "0ab", "1ab"}));
  // Ctrl+F has to select the words already there: otherwise typing "c" would ask for "0abc".
  test::act::Press('F', {.ctrl = true});
  test::act::Type("c");
  EXPECT_EQ(asked.back(), "0c") << "new words take the place of the old ones";
  bar->SetResult(2, 13);
  EXPECT_EQ(test::TextOf(bar, "label_count"), "2/13");
  test::SaveScreen("find_bar");
  // Nothing tells the bar of this change. It has to ask the callback again by itself and then go.
  differs = true;
  EXPECT_TRUE(test::RunUntil([&] { return !test::FindOpen<WebviewFindWindow>(); }));
  EXPECT_EQ(asked.back(), "2");

  const Rect screen = platform::GetMonitorAt(area).work_area;
  // An area 50 wide at the right edge of the screen cannot hold the bar, so it must move left
  // instead of reaching past the edge.
  const Rect narrow{screen.right - 50, screen.top, screen.right, screen.top + 200};
  bar = WebviewFindWindow::Show(host->GetHandle(), narrow, {{1, 2}}, request, {});
  EXPECT_LE(bar->GetPos().right, screen.right) << "its buttons are out of reach";
  bar->Close();
  EXPECT_TRUE(test::RunUntil([&] { return !test::FindOpen<WebviewFindWindow>(); }));
}

// The parameters go in front of the link's own query and before the fragment. A ts_share already
// in the link is dropped, while x and y keep their order. The third case names the shop only in
// its query, so it must come back unchanged.
TEST_F(WebviewWindowsTest, LinksToTheShopNameWhoLedThere) {
  const std::string link = "https://shop.example/a?x=1&ts_share=0&y=2#top";
  EXPECT_EQ(AddShopShareParams(link), link) << "no shop is set";
  shared::SetServiceSettings(shared::JsonRead(R"({"shop": {"host": "shop.example", "sharer": "0123456789abcdef"}})"));
  const std::string ours = "?ts_dealer=1&ts_share=1&ts_sharerId=0123456789abcdef";
  const std::pair<std::string, std::string> cases[] = {
      {link, "https://shop.example/a" + ours + "&x=1&y=2#top"},
      {"https://shop.example/a#top", "https://shop.example/a" + ours + "#top"},
      {"https://other.example/?to=shop.example", "https://other.example/?to=shop.example"},
  };
  for (const auto& [url, expected] : cases) EXPECT_EQ(AddShopShareParams(url), expected);
  shared::SetServiceSettings({});
}

TEST_F(WebviewWindowsTest, MenusOfferWhatFitsTheClick) {
  test::HostWindow::Open();
  MenuInfo info{.x = 100, .y = 100};
  // Two passes, reading then writing. The break at the end stops the loop, as a bool has no value
  // past true to test for.
  for (info.write_mode = false;; info.write_mode = true) {
    for (info.kind = 0; info.kind < 4; ++info.kind) {
      info.has_selection = info.kind > 0;
      info.suggestions = {"letter", "latter"};
      ShowMailContextMenu(info);
      // The two windows are the host and the menu. Escape must close each menu before the next one
      // opens, or the count would be wrong.
      EXPECT_EQ(test::GetVisibleWindows().size(), 2u) << info.write_mode << info.kind;
      test::SaveScreen((info.write_mode ? "write_menu_" : "read_menu_") + std::to_string(info.kind));
      test::act::Press(platform::kKeyEscape);
    }
    if (info.write_mode) break;
  }
  // The last item of the menus for writing.
  std::vector<bool> told;
  notify::SpellCheckNotificationDelegate delegate;
  delegate.OnSpellCheckChanged = [&](bool on) { told.push_back(on); };
  // After the loops kind stands at 4, while write_mode is still true, as this part needs.
  info.kind = 0;
  info.suggestions.clear();
  for (int i = 0; i < 2; ++i) {
    ShowMailContextMenu(info);
    test::act::Settle();
    // Four presses reach the item only with kind 0 and no suggestions. Another item in this menu
    // changes the count.
    for (int item = 0; item < 4; ++item) test::act::Press(platform::kKeyDown);
    test::act::Press(platform::kKeyReturn);
    EXPECT_TRUE(test::Becomes([&] { return told.size(); }, i + 1u));
    // The first round turns spell checking off and the second turns it on again, so the test needs
    // it on at the start and leaves it so.
    EXPECT_EQ(GetSysSettingConfig().EnableSpellCheck, i == 1);
  }
  EXPECT_EQ(told, (std::vector<bool>{false, true}));
}

TEST_F(WebviewWindowsTest, AMenuOfAPageAnswersOnce) {
  test::HostWindow::Open();
  std::vector<std::string> answers;
  const auto show = [&] {
    qx::GetJsHooks().show_menu(0, R"([{"menu_id":"a","text":"A"},{"menu_id":"b","text":"B"}])",
                               [&](const std::string& id) { answers.push_back(id); });
    test::act::Settle();
  };
  show();
  test::act::Press(platform::kKeyDown);
  test::act::Press(platform::kKeyDown);
  test::act::Press(platform::kKeyReturn);
  EXPECT_TRUE(test::Becomes([&] { return answers.size(); }, 1));
  show();
  test::act::Press(platform::kKeyEscape);
  EXPECT_TRUE(test::Becomes([&] { return answers.size(); }, 2));
  // Gives a second answer to the same menu time to arrive, so that the comparison would catch it.
  // Escape counts as an answer with an empty id.
  test::act::Settle();
  EXPECT_EQ(answers, (std::vector<std::string>{"b", ""}));
}

}  // namespace
}  // namespace ui
