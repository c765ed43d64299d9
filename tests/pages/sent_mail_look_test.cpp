/*
 * Checks that a mail keeps its look on the way from the compose window to a frame in a plain page.
 * One test builds a reply, sends it to the test server and compares the places of its elements;
 * the other forwards ready-made mails and compares their type. Both turn the layout into lines of
 * text by script, so a failure shows as a difference between two strings. The compose window has
 * to be measured before it closes, and the frame needs a matching width, or lines would break
 * elsewhere.
 */
#include "engine/pages/foreign_html.h"
#include "platform/crypto/crypto.h"
#include "platform/window/image.h"
#include "protocol/mime/message_parser.h"
#include "shared/json.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/pages/compose_window_support.h"
#include "tests/support/becomes.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/framework/box.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

// Where each element stands in the one that is named.
std::string GetPlaces(const std::string& root) {
  // Positions count from the corner of the root, so the two pages may place the root differently.
  // A cell 10 to the right, 20 down and 100 by 18 in size gives "TD 10 20 100 18". The root itself
  // is not listed.
  return "(() => { const root = " + root + R"(;
    const { x, y } = root.getBoundingClientRect();
    return [...root.querySelectorAll('*')].map(one => {
      const r = one.getBoundingClientRect();
      return [one.tagName, ...[r.x - x, r.y - y, r.width, r.height].map(Math.round)].join(' ');
    }).join('\n');
  })())";
}

// The letters of each element that has some.
std::string GetType(const std::string& root) {
  // Node type 3 is text, so an element counts when it directly holds more than blanks. parseInt
  // makes 19 of "19.5px" and NaN of "normal", which still compares equal as text.
  return "(() => { const root = " + root + R"(;
    return [...root.querySelectorAll('*')].filter(one => !one.closest('style') &&
      [...one.childNodes].some(node => node.nodeType === 3 && node.data.trim())).map(one => {
      const { fontSize, lineHeight, fontWeight } = getComputedStyle(one);
      return [one.textContent.trim(), fontSize, parseInt(lineHeight), fontWeight, Math.round(one.offsetWidth)].join(' ');
    }).join('\n');
  })())";
}

// A browser that knows nothing of our pages.
class OtherClient {
 public:
  OtherClient() {
    test::HostWindow::Open("<Box name=\"root\" />")->FindControl<Box>("root")->Add(browser_);
    browser_->CreateBrowser({.app_host = std::make_shared<qx::AppHost>()});
    // A frame has a document of its own, so each mail decides by its own document type how it is
    // laid out. The height spares mails of less than 3000 pixels a vertical scrollbar, which would
    // take up width.
    browser_->LoadString("<iframe height=3000></iframe>", "quorvane://webui/pages/browser");
    EXPECT_TRUE(test::Becomes([&] { return Eval("'' + !!document.querySelector('iframe')"); }, "true", 20000));
  }
  // The width goes into the script as an expression, so "600 + 16" works as well as "600". Writing
  // to a document that has finished loading opens it anew and drops the former mail.
  void Show(const std::string& html, const std::string& width) {
    Eval("{ const frame = document.querySelector('iframe'); frame.width = " + width + "; " +
         "frame.contentDocument.write(" + JsonText(html) + "); frame.contentDocument.close(); }");
    const std::string state = std::string(kText) + ".readyState";
    EXPECT_TRUE(test::Becomes([&] { return Eval(state); }, "complete", 20000));
  }
  std::string Eval(const std::string& script) {
    std::optional<std::string> result;
    browser_->ExecuteJavaScript(script, [&](bool, const std::string& text) { result = text; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000));
    return result.value_or("");
  }
  static constexpr char kText[] = "document.querySelector('iframe').contentDocument";

 private:
  CefWebView* const browser_ = new CefWebView;
};

TEST_F(ComposeWindowTest, WhatWasWrittenLooksTheSameInAnotherClient) {
  StartServers();
  const auto mail = test::MakeIMAPMail(account_, "Moon");
  mail->meta->Froms = {"Bert", "bert@example.com"};
  *mail->contents[0]->OrigBody = "<div>Dear Anna,</div><table border=1><tr><td>Boat<td>Price</table><p>Bert</p>";
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
  const std::string picture =
      platform::EncodeImage(*platform::Image::Make(1600, 500), platform::ImageType::kPng);  // wider than the window
  test::WriteText(profile_ / "moon.png", picture);

  ASSERT_TRUE(AnswerMail(mail->meta->key(), MailWriteType::Reply));
  ASSERT_TRUE(WaitForPage());
  // An event made by script does not break the line by itself, since browsers act on their own
  // only for genuine input; the paragraph has to come from a handler in the page.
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
  // The natural width is known once the picture has loaded; measured earlier, what follows it
  // would stand elsewhere.
  ASSERT_TRUE(test::Becomes([&] { return Eval("'' + document.querySelector('#text img')?.naturalWidth"); }, "1600"));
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
  // A plain page cannot resolve a cid link, so the text up to the closing quote gives way to the
  // picture itself: for "cid:moon" that is 8 characters.
  const size_t link = html.find("cid:");
  ASSERT_NE(link, html.npos) << html;
  html.replace(link, html.find('"', link) - link, "data:image/png;base64," + platform::crypto::Base64Encode(picture));

  OtherClient other;
  // Browsers give the body a margin of 8 pixels on either side, so a frame 16 wider leaves the
  // mail the width it had in the editor.
  other.Show(html, width + " + 16");
  EXPECT_EQ(other.Eval(GetPlaces(std::string(OtherClient::kText) + ".querySelector('.qx-mail')")), written)
      << html.substr(0, 5000);
}

// Whatever type the user writes in.
TEST_F(ComposeWindowTest, WhatIsPassedOnKeepsTheTypeInWhichItWasRead) {
  constexpr const char* kMails[] = {
      // Without a document type a table takes no letters from around it, and lengths need no unit.
      "<style>p { font-size: 20 }</style><body style='font: bold 11px Arial'><table width=300><tr><td>Boats<td "
      "style='font-size: 13'>Nets</table><p>Harbour",
      "<!doctype html><style>.a { color: red }</style><body style='font-size: "
      "11px'><table><tr><td>Boats</table><i>Nets",
      "<!doctype html><div style='max-width: 300px; background: #eee'>Boats <b>from the harbour</b></div>",
      "<!doctype html><div style='font-size: 12px'>Dear Anna,<table border=1><tr><td>Boats</table></div><p>Bert",
  };
  account_ = AddAccount(kUser);
  // Larger than the sizes set in the mails, so quoted text that took on the user's type would be
  // noticed.
  GetMailWriteConfigs().DefaultFontSize = "24px";
  OtherClient other;
  for (const std::string html : kMails) {
    SCOPED_TRACE(html);
    const auto mail = test::MakeIMAPMail(account_, "News");
    *mail->contents[0]->OrigBody = html;
    ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
    ASSERT_TRUE(AnswerMail(mail->meta->key(), MailWriteType::Forward));
    ASSERT_TRUE(WaitForPage());
    const std::string original = "document.querySelector('.qx-original > :last-child')",
                      width = Eval("'' + " + original + ".clientWidth"), quoted = Eval(GetType(original));
    const std::string sent = shared::JsonRead(Eval("webApp({ method: 'getMailContent', param: { format: 0 } })"))
                                 .Get("content", std::string());
    GetWindow()->CloseWithoutSaving();
    ASSERT_TRUE(test::RunUntil([&] { return !GetWindow(); }));

    other.Show(qx::MakeBodyDocument(*mail), width);
    EXPECT_EQ(quoted, other.Eval(GetType(std::string(OtherClient::kText) + ".documentElement")));
    // Also where nothing is left of the document but its body.
    for (const std::string type : {"<!doctype html>", ""}) {
      // Document type and head are cut off with all that precedes the first div. An empty type
      // puts the frame in quirks mode, where tables do not inherit the font size, so the quoted
      // mail has to carry its type itself.
      other.Show(type + "<style>body { margin: 0 }</style>" + sent.substr(sent.find("<div")), width);
      EXPECT_EQ(quoted,
                other.Eval(GetType(std::string(OtherClient::kText) + ".querySelector('.qx-original > :last-child')")));
    }
  }
}

}  // namespace
}  // namespace ui
