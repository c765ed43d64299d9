/*
 * Tests the browser view that shows the client's own pages: calls made too early, a stalled
 * picture, a killed renderer, a hostile mail, the user's proxy and forbidden addresses. The tests
 * load a small page made by MakePage, which reports that it is ready and remembers the last text
 * shown to it. Calls go in through the controller or as scripts to the view, and their answers are
 * read back with Get and Eval. The order of CreateBrowser and Show differs between tests, and a
 * page may be asked for before its browser exists.
 */
#include "ui/webview/cef_web_view.h"

#include "engine/pages/js_ui_module.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/scheme_url.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/pages/page_test.h"
#include "tests/peers/proxy_server.h"
#include "tests/peers/server.h"
#include "tests/platform/web/renderers.h"
#include "tests/ui/support/written_mail.h"
#include "ui/framework/box.h"
#include "ui/webview/page_script.h"
#include "ui/webview/web_view_controller.h"

namespace ui {
namespace {

constexpr char kPage[] = "quorvane://webui/pages/test.html";

// Reports itself, as every page of ours does, and answers calls with what it was last shown.
std::string MakePage(const std::string& content) {
  return "<!doctype html><meta charset=utf-8><h1 id=head>head</h1>" + content +
         "<script>let shown = '';"
         "function webui(name, argument) { shown = argument.text; }"
         "function webApp(call) { if (call.method != 'get') throw 1; return JSON.stringify({shown}); }"
         "appHostRequest({request: JSON.stringify({method: 'onWebReady', params: {}})});</script>";
}

class WebViewTest : public test::PageTest {
 protected:
  // Loads the content under the address of an own page, so that it is treated as one.
  void Show(const std::string& content) { Load(MakePage(content), kPage); }
};

TEST_F(WebViewTest, WhatIsAskedEarlyWaitsForThePage) {
  Show("");
  // No browser exists yet, so the call has to be kept until the page reports onWebReady. Its text
  // holds a closing script tag, a quote and a Chinese character, each of which would be damaged if
  // the call were not escaped properly on its way into the page.
  controller_->ExecuteScript(WebUICall("show", R"({"text":"</script>\"中"})"), kDefaultWebReadyKey);
  view_->CreateBrowser(params_);
  // The browser is made later, not within CreateBrowser, so nothing has been reported at this
  // point.
  EXPECT_FALSE(created_);
  EXPECT_EQ(Get("get", "{}"), R"({"shown":"</script>\"中"})");
  EXPECT_EQ(created_, true);
  EXPECT_EQ(reports_, 1);
  EXPECT_EQ(Eval("new URL(location.href).searchParams.get('skin')"), "default");
}

// Else a mail that answers one with such a picture could neither be saved nor sent.
TEST_F(WebViewTest, APageAnswersWhileAPictureStaysAway) {
  // Reads up to three times and never writes an answer, so the picture stays pending and the
  // page's load event cannot come. Get has to work without that event.
  test::Server silent([](test::Peer& peer) {
    for (int i = 0; i < 3; ++i) peer.Read();
  });
  view_->CreateBrowser(params_);
  Show("<img src='http://" + silent.address() + "/a.png'>");
  EXPECT_EQ(Get("get", "{}"), R"({"shown":""})");
}

// Every page of the client lives in one process, which a mail may kill.
TEST_F(WebViewTest, APageComesBackAfterItsRendererDied) {
  bool told = false;
  // The handler has to be in params_ before CreateBrowser takes them. It runs when the renderer is
  // lost and loads the page anew from there.
  params_.handler_hub = std::make_shared<DefaultCefHandlerHub>(true, true, [&] {
    told = true;
    Show("again");
  });
  view_->CreateBrowser(params_);
  Show("");
  EXPECT_EQ(Get("get", "{}"), R"({"shown":""})");
  std::string answer = "none";
  // The endless loop keeps the script from ever finishing, so its callback can be answered only by
  // the renderer's death. It must then get a failure, or whoever waits for it would wait forever.
  view_->ExecuteJavaScript("for (;;) {}", [&](bool ok, const std::string&) { answer = ok ? "done" : "failed"; });
  test::KillRenderers();
  ASSERT_TRUE(test::RunUntil([&] { return told; }));
  EXPECT_EQ(answer, "failed");
  // The new page answers calls like the first one, and its text is empty because it is a fresh
  // document.
  EXPECT_EQ(Get("get", "{}"), R"({"shown":""})");
  EXPECT_FALSE(view_->IsBrowserLost());
  EXPECT_EQ(Eval("document.body.innerText.includes('again') + ''"), "true");
}

TEST_F(WebViewTest, AHostileMailReachesNothingAroundIt) {
  const int64_t account = AddAccount("anna@example.org");
  const auto mail = test::MakeIMAPMail(account, "Hello");
  *mail->contents[0]->OrigBody =
      "<html><head><meta http-equiv=refresh content='0;url=quorvane://webui/pages/other.html'>"
      "<base target=_top href='https://x.invalid/'></head><body>"
      "<script>parent.hit = 1; parent.appHostRequest({request: '{\"method\":\"ui.setEditTextChanged\"}'})</script>"
      "<img src=x onerror='parent.hit = 1'><svg onload='parent.hit = 1'></svg>"
      "<iframe srcdoc='<script>parent.parent.hit = 1</script>'></iframe>"
      "<img id=part src='quorvane://webui/mailpart/1/1/x'>"
      "<form action='https://x.invalid/'><input name=a autofocus></form>"
      "<div style='position:fixed;inset:0;z-index:99999;background:red'>"
      "<a id=link href='mailto:bert@example.com?subject=Hi'>letter</a> 你好</div></body></html>";
  // The page fetches the mail by the account and the local id in its address, so it has to be
  // stored before it is asked for.
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
  bool called = false;
  // Becomes true if the mail's script gets through to the host by way of its parent's
  // appHostRequest.
  module_->SetEditTextChangedCallback([&] { called = true; });

  view_->CreateBrowser(params_);
  const std::string url = qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kMailContent, account, mail->meta->LocalId);
  // The sandbox allows the same origin but no scripts. The page can thus write and read the
  // frame's document, while scripts inside the mail do not run.
  Show("<iframe id=mail sandbox=allow-same-origin width=300 height=200></iframe>");
  // Fetches the mail's content and writes it into the frame, as a page that shows a mail would.
  // The final '' gives Eval a plain string.
  Eval("const request = new XMLHttpRequest; request.open('GET', '" + url +
       "'); request.onload = () => { const text = mail.contentDocument; text.open(); text.write(request.responseText); "
       "text.close(); }; request.send(), ''");
  ASSERT_TRUE(WaitFor("mail.contentDocument.body.innerText.trim()", "letter 你好"));
  // The script, the onerror, the onload and the inner frame would each set hit on the page. It is
  // still undefined, so none of them ran.
  EXPECT_EQ(Eval("typeof hit"), "undefined");
  EXPECT_EQ(
      Eval("mail.contentDocument.querySelectorAll('script,iframe,form[action],[onload],[onerror],base').length + ''"),
      "0");
  // The picture itself is still there but has lost its address, hence null as text.
  EXPECT_EQ(Eval("'' + mail.contentDocument.getElementById('part').getAttribute('src')"), "null");
  // The red box asks to cover everything, but it is bound to its frame. The point above the frame
  // still belongs to the page's heading.
  EXPECT_EQ(Eval("document.elementFromPoint(20, 30).id"), "head");

  // The link leads to a letter, and the page stays.
  Eval(
      "mail.contentDocument.onclick = event => { event.preventDefault(); appHostRequest({request: JSON.stringify({"
      "method: 'ui.webviewLinkClicked', params: {url: event.target.href}})}); }; ''");
  test::SavePicture(window_->GetHandle(), "hostile_mail");
  const Rect place = view_->GetPos();
  // Adds up the view's place in the window, the frame's place in the page and 12 pixels to land on
  // the link. With the view at 100 and the frame at 8 the click goes to 120. The frame's place may
  // have a fraction, which stoi cuts off.
  test::act::Click(window_->GetHandle(), {place.left + std::stoi(Eval("mail.getBoundingClientRect().left + ''")) + 12,
                                          place.top + std::stoi(Eval("mail.getBoundingClientRect().top + ''")) + 12});
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MailWriteWindow>(); }));
  EXPECT_EQ(test::FindOpen<MailWriteWindow>()->FindControl<RichEdit>("rch_edt_sbj")->GetText(), "Hi");
  EXPECT_EQ(test::TakeWrittenMail(), "0");
  EXPECT_EQ(Eval("document.getElementById('head').innerText"), "head");
  EXPECT_EQ(Eval("mail.contentDocument.body.innerText.trim()"), "letter 你好");
  EXPECT_FALSE(called);
  // Still a single report of readiness, so the page was neither loaded again nor replaced by the
  // mail's refresh or its link.
  EXPECT_EQ(reports_, 1);
}

// The engine has a proxy of its own, which nobody else sets.
TEST_F(WebViewTest, PicturesTakeTheUsersProxy) {
  const test::ProxyServer proxy(test::ProxyServer::kSocks5);
  proxy::CustomProxy own;
  own.type = proxy::CustomProxy::kSocks5;
  own.server = "127.0.0.1";
  own.port = proxy.port();
  proxy::CustomProxyManager::GetInstance()->SetProxyConfig(std::make_shared<proxy::CustomProxy>(own), true);
  // The name does not exist in the public DNS. That the proxy is asked for it by name shows that
  // the engine leaves the lookup to the proxy.
  const std::string host = "pictures.example:" + std::to_string(proxy.port());
  view_->CreateBrowser(params_);
  Show("<img src='http://" + host + "/a.png'>");
  EXPECT_TRUE(test::RunUntil([&] { return !proxy.targets().empty(); }, 20000));
  EXPECT_EQ(proxy.targets().front(), host);
}

TEST_F(WebViewTest, OwnPagesNeverGoElsewhere) {
  view_->CreateBrowser(params_);
  Show("<iframe id=frame></iframe>");
  EXPECT_EQ(Get("get", "{}"), R"({"shown":""})");
  // A foreign scheme, a local file, and the client's own scheme with a part of a mail instead of a
  // page. Each is tried for the page itself and for a frame in it.
  for (const char* address : {"ftp://x.invalid/", "file:///etc/passwd", "quorvane://webui/mailpart/1/1/x.html"}) {
    view_->ExecuteJavaScript("location.href = " + JsonText(address));
    EXPECT_EQ(Eval("location.pathname"), "/pages/test.html") << address;
    Eval("frame.src = " + JsonText(address));
    // Had the frame gone to another origin, contentDocument would be null and the text
    // "undefined". So about:blank proves that it stayed where it was.
    EXPECT_EQ(Eval("'' + frame.contentDocument?.URL"), "about:blank") << address;
  }
}

}  // namespace
}  // namespace ui
