/*
 * Drives a web view in a real window and compares what the page did with what the view told its
 * owner. Pages are put in with test::AddPage and opened by PageUrl; clicks and keys go in through
 * platform::testing; scripts run by Eval and WaitFor bring the page's state back as text. Browser
 * stands for the owner and gathers navigations, keys, menus, new windows and dead renderers. The
 * engine answers in its own time, so a test waits with RunUntil, Becomes or WaitFor before it
 * checks, and an Eval of '' gives the page a turn in between.
 */
#include "platform/window/image.h"
#include "platform/window/testing.h"
#include "tests/platform/web/browser.h"
#include "tests/platform/web/renderers.h"
#include "tests/support/becomes.h"

using platform::Button;
using platform::Point;
using platform::web::EditCommand;
using platform::web::Navigation;
using test::Browser;

namespace {

// A data address needs no request, and the menu test can compare it letter for letter with the
// image_url it is told.
const std::string kPicture = "data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==";

// The middle of an element, in the window.
Point Find(Browser& browser, const std::string& id) {
  // The script answers with two whole numbers and a space; parseInt cuts the fraction, so left 10
  // and width 25 give 22. The numbers are relative to the page's viewport. They serve as a place
  // in the window only while the view starts at the window's corner and the page is not zoomed.
  const std::string place = browser.Eval(
      "(r => parseInt(r.left + r.width / 2) + ' ' + parseInt(r.top + r.height / 2))(document."
      "getElementById('" +
      id + "').getBoundingClientRect())");
  Point point;
  // An answer without numbers, such as "failed", leaves the point as it was made.
  sscanf(place.c_str(), "%d %d", &point.x, &point.y);
  return point;
}

TEST(View, PaintsThePage) {
  // A green strip of 200 pixels above a blue rest, so that two pixels tell whether the page is
  // drawn, and at the right place.
  test::AddPage("colors", "<body style='margin: 0; background: #00f'><div style='height: 200px; background: #0a0'>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("colors")));
  browser.view->SetRect({100, 50, 600, 400});
  // The index takes the grabbed picture to be 600 pixels wide, row after row. The mask drops the
  // alpha byte.
  auto pixel = [&](int x, int y) { return platform::testing::Grab(browser.window)->pixels()[y * 600 + x] & 0xFFFFFF; };
  // The view begins at (100, 50), so (101, 51) is the page's (1, 1), in the strip, and (599, 399)
  // is its (499, 349), below the strip. Both stand in one condition, so a page that is half
  // painted does not pass.
  EXPECT_TRUE(test::RunUntil([&] { return pixel(101, 51) == 0x00AA00 && pixel(599, 399) == 0x0000FF; }));
  // One pixel to the left of the view, which must not paint beyond its rectangle.
  EXPECT_NE(pixel(99, 51), 0x00AA00u);
  const platform::Rect window = platform::GetRect(browser.window), view = browser.view->ScreenRect();
  EXPECT_EQ(view.left, window.left + 100);
  EXPECT_EQ(view.height(), 350);

  // The view is 600 - 100 = 500 pixels wide. With a zoom of 1.25 the page counts 500 / 1.25 = 400
  // of its own.
  EXPECT_EQ(browser.Eval("'' + innerWidth"), "500");
  browser.view->SetZoom(1.25);
  EXPECT_TRUE(browser.WaitFor("'' + innerWidth", "400"));
  // The zoom belongs to the view, not to the page: another page starts with it.
  ASSERT_TRUE(browser.Open("about:blank"));
  EXPECT_TRUE(browser.WaitFor("'' + innerWidth", "400"));
}

TEST(View, LinksGoWhereTheOwnerLetsThem) {
  test::AddPage("links",
                "<a id=near href=/target>near</a> <a id=far href=/target target=_blank>far</a>"
                "<script>open('quorvane://webui/popup')</script>");
  test::AddPage("target", "target");
  Browser browser;
  std::vector<Navigation> asked;
  // The first entry comes from Open below and has to pass, or there would be no page to click on.
  // What has another cause is written down and refused.
  browser.allow = [&](const Navigation& navigation) {
    asked.push_back(navigation);
    return navigation.cause == Navigation::kNative;
  };
  ASSERT_TRUE(browser.Open(test::PageUrl("links")));
  platform::testing::Click(browser.window, Find(browser, "near"));
  // Two are Open and the click. The popup that the page's script asks for while it loads must not
  // be a third.
  ASSERT_TRUE(test::Becomes([&] { return asked.size(); }, 2));
  EXPECT_EQ(asked[1].cause, Navigation::kLink);
  EXPECT_EQ(asked[1].url, test::PageUrl("target"));
  EXPECT_TRUE(asked[1].main_frame);
  // The refused link has left the page where it was.
  EXPECT_EQ(browser.Eval("location.href"), test::PageUrl("links"));
  platform::testing::Click(browser.window, Find(browser, "far"));
  EXPECT_TRUE(test::RunUntil([&] { return !browser.new_windows.empty(); }));
  EXPECT_EQ(browser.new_windows, std::vector<std::string>{test::PageUrl("target")});  // and no popup of its own
  // Refused navigations leave nothing in the history either.
  EXPECT_FALSE(browser.view->CanGoBack());
}

// The engine's own boxes would stand outside of the page, in the name of the client.
TEST(View, PagesAskNothingOutsideOfTheirFrame) {
  test::AddPage("asks", "<input id=field>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("asks")));
  // A box that really opened would keep the script from going on, and Eval from its answer. So 200
  // alerts have to return at once, confirm gives false and prompt gives null, which are joined to
  // "false null".
  EXPECT_EQ(
      browser.Eval("for (let i = 0; i < 200; ++i) alert('again'); confirm('Password?') + ' ' + prompt('Password?')"),
      "false null");
  // Nor does a page keep who wants to leave.
  test::AddPage("target", "target");
  // The '' at the end gives Eval a text to return; a result that is no text counts as "failed".
  browser.Eval("onbeforeunload = event => event.preventDefault(); ''");
  // Engines heed onbeforeunload only on a page that the user has touched, so without this click
  // the test would show nothing.
  platform::testing::Click(browser.window, Find(browser, "field"));
  browser.Eval("''");
  browser.Open(test::PageUrl("target"));
  EXPECT_TRUE(browser.WaitFor("location.href", test::PageUrl("target")));
}

TEST(View, KeysGoToTheOwnerFirst) {
  test::AddPage("field", "<input id=field><input id=other><script>field.focus()</script>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("field")));
  browser.view->Focus();
  // The focus arrives later than the call. A key pressed before that might go elsewhere.
  ASSERT_TRUE(test::Becomes([&] { return browser.focused; }, 1));
  platform::testing::Press('A');
  EXPECT_TRUE(browser.WaitFor("field.value", "a"));
  // While take_keys is set the owner keeps the key for itself. Keys arrive in order, so "ac" after
  // the C proves that the B was withheld and is not just late; the list of keys shows that the
  // owner heard it all the same.
  browser.take_keys = true;
  platform::testing::Press('B');
  browser.take_keys = false;
  platform::testing::Press('C');
  EXPECT_TRUE(browser.WaitFor("field.value", "ac"));
  EXPECT_EQ(browser.keys, (std::vector<int>{'A', 'B', 'C'}));

  // Neither the D nor the click may get through. Had the click done so, "other" would have the
  // focus and the E would land there instead of making "ace".
  browser.view->SetInputEnabled(false);
  platform::testing::Press('D');
  platform::testing::Click(browser.window, Find(browser, "other"));
  browser.view->SetInputEnabled(true);
  platform::testing::Press('E');
  EXPECT_TRUE(browser.WaitFor("field.value", "ace"));

  test::AddPage("blank", "");
  ASSERT_TRUE(browser.Open(test::PageUrl("blank")));
  // A page without a field takes no compositions. This has to be settled first, or the check after
  // HoldKeys could see what is left of the page before.
  ASSERT_TRUE(test::Becomes(platform::testing::TakesCompositions, false));
  // From here on keys and composed text are stored instead of being given to the page, and input
  // methods are told that text is welcome although no field has the focus.
  browser.view->HoldKeys(true);
  platform::testing::Press('F');
  ASSERT_TRUE(platform::testing::TakesCompositions());
  platform::testing::Compose("ni", "你");
  platform::testing::Press('G');
  ASSERT_TRUE(browser.Open(test::PageUrl("field")));  // for which they wait
  // The stored input goes to the page that is there now, in the order in which it was typed: f,
  // the composed letter, g.
  browser.view->HoldKeys(false);
  EXPECT_TRUE(browser.WaitFor("field.value", "f你g"));

  // With the field blurred nothing in the page has a use for F1, and still it must not turn up in
  // window_keys().
  browser.Eval("document.activeElement.blur(); ''");
  platform::testing::Press(platform::kKeyF1);
  browser.Eval("''");
  EXPECT_TRUE(browser.window_keys().empty());
  // The window itself takes the focus, and the view has to tell of the loss.
  platform::FocusWindow(browser.window);
  EXPECT_TRUE(test::Becomes([&] { return browser.focused; }, 0));
}

// One that hears of no text lets the next keys pass, and they overtake those that it still has.
TEST(View, InputMethodsKeepTheKeysWhenAPageIsReady) {
  // The page asks twice: the answer to "first" puts the focus into the field, and only then does
  // it send "ready". So the field has the focus in the page when the owner lets the keys go.
  test::AddPage("ready",
                "<input id=field><script>const ask = (request, onSuccess) => appHostRequest({request, onSuccess});"
                "ask('first', () => { field.focus(); ask('ready'); })</script>");
  Browser browser({.channel = platform::web::WebViewOptions::kPage});
  // Runs when the page asks. The query is answered in both cases, since the page's next step hangs
  // on the success of "first".
  browser.answer = [&](const std::string& text, const platform::web::ScriptQueryPtr& query) {
    if (text == "ready") {
      browser.view->HoldKeys(false);
      EXPECT_TRUE(platform::testing::TakesCompositions());  // asked by a key before the engine tells of the text
    }
    query->Success("");
  };
  browser.view->Focus();
  browser.view->HoldKeys(true);
  // Counted over the whole way from loading to the typed letter: at no moment may an input method
  // be told that there is no text to write to.
  EXPECT_EQ(platform::testing::CountRefusals([&] {
              EXPECT_TRUE(browser.Open(test::PageUrl("ready?view=1")));
              platform::testing::Press('A');
              EXPECT_TRUE(browser.WaitFor("field.value", "a"));
            }),
            0);
}

// The engine learns before the key what that does to the text.
TEST(View, WhatAKeyOfTheOwnerWouldHaveDoneIsNotDoneByTheNext) {
  constexpr platform::Modifiers kCtrl = {.ctrl = true};
  test::AddPage("taken", "<input id=field value=text><script>field.focus()</script>");
  platform::SetClipboard({.text = "secret"});
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("taken")));
  browser.view->Focus();
  ASSERT_TRUE(test::Becomes([&] { return browser.focused; }, 1));
  // Each of these keys would change the text, the selection or the caret if the engine carried out
  // what it has prepared for it. After a leaked End, for instance, the next letter would give
  // "texta", and after a leaked paste "secret" would be in the field.
  for (const auto& [key, modifiers] :
       std::vector<std::pair<int, platform::Modifiers>>{{'V', kCtrl},
                                                        {platform::kKeyInsert, {.shift = true}},
                                                        {'A', kCtrl},
                                                        {'Z', kCtrl},
                                                        {platform::kKeyEnd, {}}}) {
    // The caret stands behind the first letter, so an A that does nothing but type makes "t" + "a"
    // + "ext".
    browser.Eval("field.value = 'text'; field.setSelectionRange(1, 1); ''");
    browser.take_keys = true;
    platform::testing::Press(key, modifiers);
    browser.take_keys = false;
    platform::testing::Press('A');
    EXPECT_TRUE(browser.WaitFor("field.value", "taext")) << key;
  }
  // The counterpart: a key that the owner leaves alone does paste. The caret is still behind "ta",
  // which gives "ta" + "secret" + "ext", and shows that the clipboard was filled all along.
  platform::testing::Press('V', kCtrl);
  EXPECT_TRUE(browser.WaitFor("field.value", "tasecretext"));
}

// "tset" is no word of the small dictionary, "test" is.
TEST(View, TellsWhatTheMenuIsFor) {
  // The test supplies a dictionary for en-US only. The suggestions must come although de-DE is
  // named before it.
  std::filesystem::copy(test::DataFile("en-US.bdic"), test::EngineFolder());
  platform::web::WebProfile::Own()->SetSpellCheck(true, {"de-DE", "en-US"});
  test::AddPage("menu", "<a id=link href=/target><img id=picture src='" + kPicture +
                            "' width=40 height=40></a><br>"
                            "<input id=text spellcheck=true>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("menu")));
  // A picture inside a link: the menu has to tell of both, and the link's address in full although
  // the page writes it as /target.
  platform::testing::Click(browser.window, Find(browser, "picture"), Button::kRight);
  ASSERT_TRUE(test::Becomes([&] { return browser.menus.size(); }, 1));
  EXPECT_EQ(browser.menus[0].link_url, test::PageUrl("target"));
  EXPECT_EQ(browser.menus[0].image_url, kPicture);
  EXPECT_FALSE(browser.menus[0].editable);
  // The menu's place is given on the screen, while the click was given in the window.
  const Point place = platform::ToScreen(browser.window, Find(browser, "picture"));
  EXPECT_EQ(browser.menus[0].x, place.x);
  EXPECT_EQ(browser.menus[0].y, place.y);

  browser.view->Focus();
  // Large letters make the word wide enough to be hit by a fixed x.
  browser.Eval("text.focus(); text.style = 'font-size: 60px; width: 500px'; ''");
  platform::testing::Type("tset ");
  ASSERT_TRUE(browser.WaitFor("text.value", "tset "));
  Point word = Find(browser, "text");
  // The middle of a field 500 pixels wide lies to the right of the short word; 40 falls on its
  // letters.
  word.x = 40;
  // The engine looks for mistakes when it has nothing else to do, such as answering clicks.
  ASSERT_TRUE(test::RunUntil([&] {
    // A menu tells what was known when it was asked for, so each round clicks again and waits for
    // a menu newer than those before.
    const size_t before = browser.menus.size();
    platform::testing::Click(browser.window, word, Button::kRight);
    return test::RunUntil([&] { return browser.menus.size() > before; }) &&
           !browser.menus.back().misspelled_word.empty();
  }));
  EXPECT_EQ(browser.menus.back().misspelled_word, "tset");
  EXPECT_EQ(browser.menus.back().suggestions, std::vector<std::string>{"test"});
  EXPECT_TRUE(browser.menus.back().editable);
  browser.view->ReplaceMisspelling("test");
  EXPECT_TRUE(browser.WaitFor("text.value", "test "));

  // The commands are carried out later, so the selection of 5 characters, "test" and the space, is
  // awaited before the deletion.
  browser.view->Edit(EditCommand::kSelectAll);
  ASSERT_TRUE(browser.WaitFor("String(text.selectionEnd - text.selectionStart)", "5"));
  browser.view->Edit(EditCommand::kDelete);
  EXPECT_TRUE(browser.WaitFor("text.value", ""));
  browser.view->Edit(EditCommand::kUndo);
  EXPECT_TRUE(browser.WaitFor("text.value", "test "));
}

// Mails have a renderer of their own: what one of them does to it reaches no other page.
TEST(View, ARendererThatHangsIsEnded) {
  test::AddPage("page", "<p id=text>alive</p>");
  // Two views in one program but with different profiles, which keeps their renderers apart.
  Browser own, mails({.profile = platform::web::WebProfile::Mails()});
  ASSERT_TRUE(own.Open(test::PageUrl("page")) && mails.Open(test::PageUrl("page")));
  mails.view->RunScript("for (;;);");
  // Were the renderer shared, this script would wait behind the endless loop.
  EXPECT_EQ(own.Eval("text.textContent"), "alive");
  // The engine lets a renderer be silent for a while before it counts as hung, hence the large
  // limit.
  ASSERT_TRUE(test::Becomes([&] { return mails.renderers_gone; }, 1, 60000));
  EXPECT_EQ(mails.renderers_hung, 1);
  EXPECT_EQ(own.Eval("text.textContent"), "alive");
  EXPECT_EQ(own.renderers_gone, 0);
  // The view outlives its renderer: opening a page again is enough to go on.
  ASSERT_TRUE(mails.Open(test::PageUrl("page")));
  EXPECT_EQ(mails.Eval("text.textContent"), "alive");
}

// The engine may take a new page for one that died with its renderer.
TEST(View, PagesThatComeAfterADeadOneHaveTheirChannel) {
  const platform::web::WebViewOptions options{.profile = platform::web::WebProfile::Mails(),
                                              .channel = platform::web::WebViewOptions::kPage};
  test::AddPage("page", "<p>alive</p>");
  Browser first(options);
  // The mix-up does not happen each time, so the same steps are gone through eight times.
  for (int i = 0; i < 8; ++i) {
    ASSERT_TRUE(first.Open(test::PageUrl("page")));
    ASSERT_GE(test::KillRenderers(), 1);
    // The counter adds up over the rounds: in round i, counted from 0, it has to reach i + 1.
    ASSERT_TRUE(test::Becomes([&] { return first.renderers_gone; }, i + 1));
    ASSERT_TRUE(first.Open(test::PageUrl("page")));
    Browser next(options);
    ASSERT_TRUE(next.Open(test::PageUrl("page")));
    // The page has the function only when its channel was set up.
    EXPECT_TRUE(next.WaitFor("typeof window.appHostRequest", "function")) << i;
  }
}

TEST(View, ResultsComeAlsoFromADeadPage) {
  test::AddPage("page", "<p id=text>alive</p>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("page")));
  EXPECT_EQ(browser.Eval("text.textContent"), "alive");
  // Only a text is a result. A number fails just as an exception does.
  EXPECT_EQ(browser.Eval("5"), "failed");
  EXPECT_EQ(browser.Eval("throw 1"), "failed");

  std::vector<bool> results;
  // Writes false only for a failure that comes with an empty text, so the comparisons below check
  // both at once.
  auto remember = [&](bool ok, const std::string& text) { results.push_back(ok || !text.empty()); };
  // The loop does not end by itself and the printing has to wait behind it. Both answers can come
  // only from the view, once it learns that the renderer is dead.
  browser.view->RunScript("for (;;);", remember);
  browser.view->PrintToPdf(test::EngineFolder() + "/dead.pdf", [&](bool ok) { results.push_back(ok); });
  ASSERT_EQ(test::KillRenderers(), 1);
  ASSERT_TRUE(test::Becomes([&] { return browser.renderers_gone; }, 1));
  EXPECT_EQ(results, std::vector<bool>(2, false));
  // With no page left the answer is a failure at once, not a wait without end.
  EXPECT_EQ(browser.Eval("'still there'"), "failed");

  ASSERT_TRUE(browser.Open(test::PageUrl("page")));
  EXPECT_EQ(browser.Eval("text.textContent"), "alive");

  // A view that closes answers, too, even when its window has gone first.
  results.clear();
  // One script is asked for while the window exists and one after it has gone. Once the view is
  // destroyed, exactly two failures must be there: none lost, none told twice.
  browser.view->RunScript("'late'", remember);
  platform::DestroyWindow(browser.window);
  browser.view->RunScript("'later'", remember);
  browser.view->Load(test::PageUrl("page"));
  browser.view.reset();
  EXPECT_EQ(results, std::vector<bool>(2, false));
}

}  // namespace
