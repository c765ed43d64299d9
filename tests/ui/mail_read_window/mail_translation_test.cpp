/*
 * Runs the two translation windows, for a whole mail and for a selected passage, against an HTTP
 * server inside the test. The fixture enters that server as the "translation" service; each
 * request leaves its body in asked_ and gets answer_ back. A test therefore sets answer_ before it
 * asks, and then waits with RunUntil until the window shows the matching page.
 */
#include <gmock/gmock.h>

#include "shared/service_settings.h"
#include "tests/engine/offline_account.h"
#include "tests/peers/http_server.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_read_window/mail_translation_window.h"
#include "ui/utils/mail_windows.h"
#include "ui/webview/selection_translate_window.h"

namespace ui {
namespace {

// Without a browser: the test asks for the text in the place of the page.
class MailTranslationTest : public test::WindowTest {
 protected:
  // Members are built before this body runs, so the server already has its address here.
  MailTranslationTest() {
    shared::Json settings;
    settings.Set("web_services", shared::Json::Object{{"translation", server_.Url("")}});
    shared::SetServiceSettings(settings);
  }
  // The settings outlive the fixture; left as they are, they would name a server that is gone.
  ~MailTranslationTest() override { shared::SetServiceSettings({}); }

  // The value goes in unescaped, so that a caller can pass a nested array as markup.
  static std::string MakeAnswer(const std::string& value) {
    return "<methodResponse><params><param><value>" + value + "</value></param></params></methodResponse>";
  }
  // The callback does nothing, since the outcome is read from the window and from the returned
  // bool.
  static bool Ask(const entity::Mail& mail) {
    return qx::MailTranslatorRegistry::GetInstance()->Translate(mail, [](const auto&, const auto&) {});
  }

  const int64_t account_ = AddAccount("anna@example.org");
  test::HttpAnswer answer_;
  std::string asked_;
  // Members are destroyed in reverse order, so the server goes before answer_ and asked_, which
  // its handler uses.
  test::HttpServer server_{[this](const test::HttpRequest& request) {
    asked_ = request.body;
    return answer_;
  }};
};

TEST_F(MailTranslationTest, AMailThatCannotBeTranslatedSaysWhyAndIsTriedAgain) {
  const auto mail = test::MakeIMAPMail(account_, "Lunch");
  // The mail is never stored, so it gets its id by hand; the window is opened under the same
  // number, "5".
  mail->meta->LocalId = 5;
  WindowEx* const window =
      ShowWindowOnce("MailTranslationWindow", "5", false, [&] { return new MailTranslationWindow(mail->meta); });
  ASSERT_TRUE(window);
  // Returns a condition instead of a result, so that it can be called at once or handed to
  // RunUntil.
  const auto shows = [&](const char* page) { return [=] { return test::IsShown(window, page); }; };
  EXPECT_TRUE(shows("box_loading_page")());
  test::SavePicture(window->GetHandle(), "translation_loading");
  answer_.code = 500;
  // True although the answer will be a 500: the failure is known only later and reaches the
  // window.
  EXPECT_TRUE(Ask(*mail));
  ASSERT_TRUE(test::RunUntil(shows("box_error_page")));
  EXPECT_EQ(test::TextOf(window, "lab_error_content"), GetStringById("STRID_TRANS_ERROR_NET_BROKEN"));
  test::SavePicture(window->GetHandle(), "translation_error");
  test::Click(window, "error_btn");
  EXPECT_TRUE(shows("box_loading_page")());
  // A whole new answer also puts the code back to its default; setting the body alone would leave
  // the 500.
  answer_ = {.body = MakeAnswer("午饭")};
  EXPECT_TRUE(Ask(*mail));
  EXPECT_TRUE(test::RunUntil(shows("cef_browser_box")));

  mail->contents[0]->OrigBody = std::make_shared<std::string>(500'000, 'x');
  EXPECT_TRUE(Ask(*mail));
  ASSERT_TRUE(test::RunUntil(shows("box_error_page")));
  EXPECT_EQ(test::TextOf(window, "lab_error_content"), GetStringById("STRID_TRANS_MAIL_ERROR_TOO_LARGE"));
  // After a broken connection this button led back to the loading page. A mail that is too large
  // would fail again, and here the same button closes the window.
  test::Click(window, "error_btn");
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<MailTranslationWindow>(); }));
  EXPECT_FALSE(Ask(*mail));  // nothing is sent any more
}

TEST_F(MailTranslationTest, ASelectedPassageIsTranslatedBesideIt) {
  auto* const host = test::HostWindow::Open();
  const auto open = [&](const std::string& text) {
    // The point lies far to the lower right, beyond an ordinary screen, so the window has to move
    // back to fit the work area checked below.
    SelectionTranslateWindow::ShowWindowAndTrans(host->GetHandle(), {5000, 5000}, text);
    EXPECT_TRUE(test::RunUntil([] { return test::FindOpen<SelectionTranslateWindow>(); }));
    return test::FindOpen<SelectionTranslateWindow>();
  };
  // The text is escaped twice, once as HTML and once as XML: "&amp;lt;" becomes "&lt;" and then
  // "<". The request goes the same way in reverse, from "<" to "&amp;lt;".
  answer_.body = MakeAnswer("<array><data><value>茶 &amp;lt; 咖啡</value><value></value></data></array>");
  SelectionTranslateWindow* window = open("tea < coffee");
  ASSERT_TRUE(test::RunUntil([&] { return test::IsShown(window, "box_content"); }));
  EXPECT_EQ(test::TextOf(window, "rchedt_content"), "茶 < 咖啡");
  EXPECT_THAT(asked_, testing::HasSubstr("<value>tea &amp;lt; coffee</value></param><param><value></value>"));
  const Rect place = window->GetPos(true), room = platform::GetMonitorAt(place).work_area;
  EXPECT_TRUE(place.right <= room.right && place.bottom <= room.bottom) << "it lies outside the screen";
  test::SavePicture(window->GetHandle(), "translated_selection");
  test::act::Press(platform::kKeyEscape);
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<SelectionTranslateWindow>(); }));

  // This is no XML at all, and it leads to the general message, not to the one about the network.
  answer_.body = "nonsense";
  window = open("tea");
  ASSERT_TRUE(test::RunUntil([&] { return test::IsShown(window, "box_translate_error"); }));
  EXPECT_EQ(test::TextOf(window, "lab_error_tips"), GetStringById("STRID_TRANS_ERROR_DEFAULT"));
}

}  // namespace
}  // namespace ui
