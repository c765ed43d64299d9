/*
 * Puts a stored mail into the package's read page and write page and checks that both show it,
 * embedded picture included. StoreMail saves a mail whose HTML refers to an attached picture by
 * its content id. Each test passes that mail to a page as JSON, then looks at the page's document
 * and finally at the pixels on the screen, which prove that the picture was really fetched and
 * painted.
 */
#include "engine/pages/foreign_html.h"
#include "engine/pages/web_ui_data_loader.h"
#include "entity/mail_json.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/window/image.h"
#include "shared/json.h"
#include "shared/scheme_url.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/pages/page_test.h"
#include "ui/base/html_loader.h"

namespace ui {
namespace {

using shared::Json;

// The screen is searched for exactly this value. That works because the picture is stored as PNG,
// which is lossless.
constexpr uint32_t kGreen = 0xFF20A060;

// The pages of the package on their native ground.
class OwnPagesTest : public test::PageTest {
 protected:
  void SetUp() override {
    PageTest::SetUp();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    ASSERT_TRUE(qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip")));
    HtmlLoader::GetInstance()->Reload();
    window_->SetPos({0, 0, 900, 700});
    // The base class prepares params_ but leaves the browser to this class, so that the package is
    // loaded before any page can ask for something from it.
    view_->CreateBrowser(params_);
  }

  bool ShowsPicture() {
    return test::RunUntil(
        [&] {
          const platform::ImagePtr screen = test::act::Grab(window_->GetHandle());
          const uint32_t* pixels = screen->pixels();
          // The picture has 40 * 30 = 1200 pixels, so up to 200 may be lost, at its edges for
          // example, before the check fails.
          return std::count(pixels, pixels + screen->width() * screen->height(), kGreen) >= 1000;
        },
        20000);
  }

  // With a picture in its text.
  std::shared_ptr<entity::Mail> StoreMail() {
    const int64_t account = AddAccount("anna@example.org");
    const auto mail = test::MakeIMAPMail(account, "Picture");
    *mail->contents[0]->OrigBody =
        "<style>h1{color:red} .a{color:#00f}</style><p class=a>Hello 你好 <img id=moon src='cid:moon@x'></p>";
    const auto picture = platform::Image::Make(40, 30);
    std::fill_n(picture->pixels(), 40 * 30, kGreen);
    test::WriteText(profile_ / "moon.png", platform::EncodeImage(*picture, platform::ImageType::kPng));
    auto part = std::make_shared<entity::IMFMailAttachment>();
    part->Name = "moon.png";
    part->ContentType = "image/png";
    // Must equal what follows "cid:" in the body; that is the only link between the image element
    // and this part.
    part->ContentId = "moon@x";
    part->download_path = profile_ / "moon.png";
    mail->attachments = {part};
    EXPECT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
    return mail;
  }
};

TEST_F(OwnPagesTest, TheReadPageShowsAStoredMail) {
  const auto mail = StoreMail();
  Load(HtmlLoader::GetInstance()->GetMailViewerPage(),
       qx::MakeMailViewerUrl(mail->meta->account_id, mail->meta->LocalId, false));
  Json document = Json::MakeObject();
  document.Set("sessionType", 1);
  document.Set("title", mail->meta->Subject);
  document.Set("user", "anna@example.org");
  document.Set("mails", Json::Array{shared::MailToJson(*mail)});
  controller_->ExecuteScript(WebUICall("showMail", shared::JsonWrite(document)), kDefaultWebReadyKey);
  // Being loaded is reported under the default key. This key is made of the account and the mail,
  // so it becomes ready only through a report about this very mail.
  const std::string key = WebViewControllerBase::MakeWebReadyKey(mail->meta->account_id, mail->meta->LocalId);
  EXPECT_TRUE(test::RunUntil([&] { return controller_->IsWebReady(key); }, 20000)) << "the mail was not asked for";
  // The leading '' makes the result a string: "undefined" while the frame or the image is missing,
  // "40" once the picture with its width of 40 has been decoded.
  EXPECT_TRUE(
      WaitFor("'' + document.querySelector('iframe')?.contentDocument?.getElementById('moon')?.naturalWidth", "40"));
  // The mail gives the colour as #00f, which the browser reports as rgb(0, 0, 255). This shows
  // that the mail's own style sheet is in force inside the frame.
  EXPECT_EQ(Eval("getComputedStyle(document.querySelector('iframe').contentDocument.querySelector('.a')).color"),
            "rgb(0, 0, 255)");
  EXPECT_TRUE(ShowsPicture());
  test::SavePicture(window_->GetHandle(), "read_page");
}

TEST_F(OwnPagesTest, AMailIsAnsweredWithItsPictures) {
  const auto mail = StoreMail();
  std::string page = HtmlLoader::GetInstance()->GetWriteMailPage();
  // Replaces the first occurrence only. If the macro is missing, ASSERT_NE leaves just this
  // lambda: the failure is recorded and the test goes on.
  const auto fill = [&page](const std::string& macro, const std::string& text) {
    const size_t place = page.find(macro);
    ASSERT_NE(place, std::string::npos) << macro;
    page.replace(place, macro.size(), text);
  };
  Json meta = Json::MakeObject();
  meta.Set("type", "reply");
  meta.Set("language", "en");
  meta.Set("reference", shared::MailToJson(*mail));
  const std::string origin = shared::JsonWrite(Json(qx::MakeBodyHtml(*mail)));
  fill("#MACRO_DEFAULT_FONT_FAMILY#", "\"Noto Sans\"");
  fill("#MACRO_ORG_MAIL_DEFAULT_FONT_FAMILY#", "\"Noto Sans\"");
  fill("#MACRO_DEFAULT_FONT_SIZE#", "\"14px\"");
  fill("#MACRO_MAIL_META#", qx::EscapeJsonForPage(shared::JsonWrite(meta)));
  // JsonWrite returns a quoted string. The outer quotes are cut off while the escapes inside stay:
  // "a\"b" with its quotes becomes a\"b. The font macros, in contrast, bring their own quotes.
  fill("#MACRO_ORIGIN_CONTENT#", qx::EscapeJsonForPage(origin.substr(1, origin.size() - 2)));
  Load(page, qx::MakePageUrl(qx::WebUiPage::kWriteMail));
  controller_->ExecuteScript(WebUICall("insertText", R"({"content":"Thanks <b>"})"), kDefaultWebReadyKey);
  const std::string answer = Get("getMailContent", R"({"format":0})");
  const std::string content = shared::JsonRead(answer).Get("content", std::string());
  // The inserted text holds "<b>", which has to arrive as visible characters and not as markup.
  EXPECT_NE(content.find("Thanks &lt;b&gt;"), std::string::npos) << answer;
  EXPECT_NE(content.find("Hello 你好"), std::string::npos) << answer;
  // The cid address must have been turned into the resource address of the stored attachment,
  // which is built here from the same ids.
  EXPECT_NE(content.find(qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kMailPart, mail->meta->account_id,
                                                   mail->attachments[0]->LocalId, "moon.png")),
            std::string::npos)
      << answer;
  EXPECT_TRUE(ShowsPicture());
  test::SavePicture(window_->GetHandle(), "compose_page");
}

}  // namespace
}  // namespace ui
