#include "platform/crypto/crypto.h"
#include "platform/window/image.h"
#include "protocol/mime/message_parser.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/pages/compose_window_support.h"
#include "ui/framework/box.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

// Where each element stands in the one that is named.
std::string GetPlaces(const std::string& root) {
  return "(() => { const root = " + root + R"(;
    const { x, y } = root.getBoundingClientRect();
    return [...root.querySelectorAll('*')].map(one => {
      const r = one.getBoundingClientRect();
      return [one.tagName, ...[r.x - x, r.y - y, r.width, r.height].map(Math.round)].join(' ');
    }).join('\n');
  })())";
}

// Another client is a browser that knows nothing of our styles.
TEST_F(ComposeWindowTest, WhatWasWrittenLooksTheSameInAnotherClient) {
  if (!test::Postfix::IsAvailable()) GTEST_SKIP() << "Postfix starts as root only";
  StartServers();
  const auto mail = test::MakeIMAPMail(account_, "Moon");
  mail->meta->Froms = {"Bert", "bert@example.com"};
  *mail->contents[0]->OrigBody = "<div>Dear Anna,</div><table border=1><tr><td>Boat<td>Price</table><p>Bert</p>";
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
  const std::string picture =
      platform::EncodeImage(*platform::Image::Make(1600, 500), platform::ImageType::kPng);  // wider than the window
  test::WriteText(profile_ / "moon.png", picture);

  ASSERT_TRUE(ReplyToMail(mail->meta->key()));
  ASSERT_TRUE(WaitForPage());
  const auto type_line = [&](const std::string& format, const std::string& text) {
    Eval(format + "; ''");
    TypeText(text);
    Eval(
        "document.querySelector('#text').dispatchEvent(new InputEvent('beforeinput', "
        "{inputType: 'insertParagraph', bubbles: true, cancelable: true})); ''");
  };
  type_line("cmd.setFontSize('24px')",
            "Large, and long enough for a second line in a window that is as narrow as this one");
  type_line("cmd.setFontSize('12px'), cmd.setFontName('Courier New')", "small");
  Eval("webui('insertTable', { row: 2, col: 2 }); ''");
  TypeText("Cell");
  Eval("signature.resetContent({ signature: '<b>Anna</b><div>Harbour News</div>' }); ''");
  GetWindow()->InsertPictures({profile_ / "moon.png"});
  ASSERT_TRUE(test::RunUntil([&] { return Eval("'' + document.querySelector('#text img')?.naturalWidth") == "1600"; }));
  test::SavePicture(GetWindow()->GetHandle(), "compose_everything");
  const std::string written = Eval(GetPlaces("document.querySelector('#text')")),
                    width = Eval("'' + document.querySelector('#text').clientWidth");
  ASSERT_TRUE(test::RunUntil([&] { return GetWindow()->FindControl("btnbox_send")->IsEnabled(); }, 20000));
  test::Click(GetWindow(), "btnbox_send");
  const std::vector<test::ReceivedMail> received = WaitForMails(1);
  ASSERT_EQ(received.size(), 1u);

  const auto raw = std::make_shared<std::string>(received[0].data);
  const auto parsed = mime::MessageParser::Create(raw, {account_, entity::kImap}, profile_ / "in")->ParseNow();
  std::string html = parsed->GetBodyAsHtml();
  const size_t link = html.find("cid:");
  ASSERT_NE(link, html.npos) << html;
  html.replace(link, html.find('"', link) - link, "data:image/png;base64," + platform::crypto::Base64Encode(picture));

  test::HostWindow* const window = test::HostWindow::Open("<Box name=\"root\" />");
  auto* const browser = new CefWebView;
  window->FindControl<Box>("root")->Add(browser);
  browser->CreateBrowser({.app_host = std::make_shared<qx::AppHost>()});
  browser->LoadString("<iframe height=3000></iframe>", "quorvane://webui/pages/browser");
  const auto eval = [&](const std::string& script) {
    std::optional<std::string> result;
    browser->ExecuteJavaScript(script, [&](bool, const std::string& text) { result = text; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000));
    return result.value_or("");
  };
  ASSERT_TRUE(test::RunUntil([&] { return eval("'' + !!document.querySelector('iframe')") == "true"; }, 20000));
  eval("{ const frame = document.querySelector('iframe'); frame.width = " + width + " + 16; " +
       "frame.contentDocument.write(" + JsonText(html) + "); frame.contentDocument.close(); }");
  const std::string text = "document.querySelector('iframe').contentDocument";
  ASSERT_TRUE(test::RunUntil([&] { return eval("'' + " + text + ".images[0]?.complete") == "true"; }, 20000));
  EXPECT_EQ(eval(GetPlaces(text + ".querySelector('.qx-mail')")), written) << html.substr(0, 5000);
}

}  // namespace
}  // namespace ui
