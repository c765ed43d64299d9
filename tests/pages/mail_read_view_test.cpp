/*
 * Drives the mail read view inside a real window with a live browser page and checks what a user
 * would see, click, find, zoom or print. A fixture stores made-up mails in the client's database,
 * hands them to the view and asks the page about itself through scripts, so a check usually means
 * polling until the asynchronous page gives the expected answer. Tests store first, then show,
 * then wait for the text before they touch the page. Where timing matters, local servers hold back
 * pictures or texts, busy scripts block the page, or renderers are killed. The mails and the view
 * are shared through the fixture's fields, which the helpers read at the moment of the call.
 */
#include "ui/mail_read_window/mail_read_view.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <future>
#include <mutex>

#include "engine/listing/mail_list_service.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/pages/harmful_mails.h"
#include "engine/pages/web_ui_data_loader.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/window/dialogs.h"
#include "platform/window/show_gate.h"
#include "shared/scheme_url.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/peers/http_server.h"
#include "tests/peers/imap_relay.h"
#include "tests/platform/web/renderers.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/html_loader.h"
#include "ui/framework/box.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_read_window/guide_view.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/mail_read_window/print_preview_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/webview/page_script.h"
#include "ui/webview/webview_find_window.h"

namespace ui {
namespace {

// Counts the dialogs for printing.
struct PrintGate : platform::ShowGate {
  // The gate is in force for the lifetime of this object, so a test declares it before its first
  // print command and reads the count from it afterwards.
  PrintGate() { platform::SetShowGate(this); }
  ~PrintGate() override { platform::SetShowGate(nullptr); }
  bool LetsPass(platform::WindowId, platform::Show) override { return true; }
  // The raised count doubles as the answer: the first call makes it 1, which converts to true, so
  // the dialog is let through. The method is const, hence the mutable counter.
  bool LetsDialogsPass() const override { return ++prints; }
  mutable int prints = 0;
};

// Nothing is seen in the window from `top` on, but for its frame.
bool IsBlank(const Window& window, int top = 0) {
  // Works on the pixels of the window itself, since the page's document can already be right while
  // the window still shows something older.
  const platform::ImagePtr screen = test::act::Grab(window.GetHandle());
  constexpr int kEdge = 4;
  for (int y = top + kEdge; y < screen->height() - kEdge; ++y) {
    const uint32_t* const row = screen->pixels() + y * screen->width();
    // A row is compared with its own pixel at column 4, not with other rows, so stripes across the
    // whole width still count as blank, while a letter breaks its row. With `top` 50 the first row
    // looked at is 54.
    if (std::any_of(row + kEdge, row + screen->width() - kEdge, [&](uint32_t one) { return one != row[kEdge]; })) {
      return false;
    }
  }
  return true;
}

// Gives each test a fresh account, window and started read view. The helpers work on `view_`, so a
// test that wants them to drive another view swaps the pointer.
class MailReadViewTest : public test::WindowTest {
 protected:
  // The order matters: the browser runs before anything asks for a page, the page's files are
  // loaded before the HTML loader reads them anew, and the view is put into a window before it is
  // started.
  void SetUp() override {
    StartBrowser();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    ASSERT_TRUE(qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip")));
    HtmlLoader::GetInstance()->Reload();
    account_ = AddAccount("anna@example.org");
    // A window that its page covers whole is never painted, and would not follow its size.
    window_ = test::HostWindow::Open("<Box name=\"root\" padding=\"1,1,1,1\" />");
    window_->SetPos({0, 0, 900, 700});
    view_ = new MailReadView;
    window_->FindControl<Box>("root")->Add(view_);
    // The view reports asynchronously which mail it has selected; tests therefore poll `selected_`
    // instead of reading it right after Show().
    view_->Start({.on_mail_selected = [this](const entity::MailKey& mail, bool) { selected_ = mail; }});
  }

  // Builds a mail from the current `sender_` and `unread_`, saves it and returns its meta data,
  // which Show() takes. Set those fields before the call, as later changes do not reach mails that
  // are stored already. Mails with the same non-empty `topic` form one conversation in these
  // tests.
  entity::MailMetaPtr Store(const std::string& subject, const std::string& html, const std::string& topic = "") {
    const auto mail = test::MakeIMAPMail(account_, subject);
    // Without a sender the mail asks for no receipt, so the other tests see no notice about one.
    if (!sender_.empty()) {
      mail->meta->Froms.mail = sender_;
      mail->meta->DispositionNotifycationTos = std::vector<entity::MailAddress>{{"", sender_}};
    }
    // Each mail is 60000 later than the one before: the first gets 1001 * 60000, the second 1002 *
    // 60000. No two share a date, and the order of storing is the order of time.
    mail->meta->ReceivedDate = ++now_ * 60000;
    mail->meta->Topicid = topic;
    mail->meta->Summary = std::make_shared<std::string>(subject);
    mail->meta->Unread = unread_;
    *mail->contents[0]->OrigBody = html;
    // Saving goes through the database's own helper and is finished before the mail is shown,
    // because tests load it back by its LocalId.
    EXPECT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
    return mail->meta;
  }
  // Returns before the page has changed; follow it with Shows() or another wait. A single mail is
  // shown as a conversation of one unless the type says otherwise.
  void Show(entity::MailMetas mails, int type = kConversationSession) {
    view_->ShowMail(
        {.account_id = account_, .mailbox_id = "INBOX", .data = {.session_type = type, .mails = std::move(mails)}});
  }
  // Runs a script and waits for its answer, up to 20 seconds. Scripts give a string, which is why
  // many begin with `'' +` or end in `, ''`. A script that throws yields "failed" and a silent
  // page "no answer", so a comparison fails with a readable value. Without `view` it asks `view_`.
  std::string Eval(const std::string& script, CefWebView* view = nullptr) {
    std::optional<std::string> result;
    (view ? view : view_)->ExecuteJavaScript(script, [&](bool ok, const std::string& text) {
      result = ok ? text : "failed";
    });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }
  // Waits until the first frame's trimmed text equals `text` exactly. A missing frame reads as an
  // empty text, so Shows("") also holds when there is no frame at all.
  bool Shows(const std::string& text) {
    return test::RunUntil(
        [&] { return Eval("document.querySelector('iframe')?.contentDocument?.body?.innerText.trim() ?? ''") == text; },
        20000);
  }

  // Prints the page to a file in a temporary folder and returns the raw bytes. The text is read
  // before the folder goes out of scope, so the result does not depend on the file.
  std::string SavePdf() {
    const test::TemporaryFolder folder;
    std::optional<bool> saved;
    view_->GetBrowser()->PrintToPdf(folder / "mail.pdf", [&](bool ok) { saved = ok; });
    EXPECT_TRUE(test::RunUntil([&] { return saved.has_value(); }, 20000));
    return test::ReadText(folder / "mail.pdf");
  }

  static void Pause(int ms) {  // as the user's hand makes it
    // A condition that cannot come true makes RunUntil use up its whole time, and callbacks still
    // arrive meanwhile, which a plain sleep would prevent.
    test::RunUntil([] { return false; }, ms);
  }

  bool unread_ = false;
  std::string sender_;  // who wants a receipt
  // `now_` is the clock of Store() and also a source of unique marks, so it may only grow.
  int64_t account_ = 0, now_ = 1000;
  test::HostWindow* window_ = nullptr;
  MailReadView* view_ = nullptr;
  entity::MailKey selected_;
};

TEST_F(MailReadViewTest, ShowsWhatIsSelected) {
  // Has to be set before Store(), or there would be nothing to mark as read below.
  unread_ = true;
  const auto first = Store("Lunch", "<p>Dear Anna"), second = Store("Re: Lunch", "<p>Gladly", "lunch"),
             third = Store("Re: Lunch", "<p>At one", "lunch");
  Show({first});
  EXPECT_TRUE(Shows("Dear Anna"));
  EXPECT_EQ(Eval("document.querySelector('h1').textContent"), "Lunch");
  EXPECT_TRUE(test::Becomes([&] { return selected_; }, first->key()));
  test::SavePicture(window_->GetHandle(), "read_view_mail");
  const auto is_read = [&] {
    // Asks the database and not `first`, since the point is that the change was saved.
    return client_.OnDb([&] { return !storage::LoadFullMail(account_, first->LocalId)->meta->Unread; });
  };
  EXPECT_TRUE(test::RunUntil(is_read)) << "who opens a mail has read it";

  // The later mail is passed first, and its text is the one in the frame; the older one is listed
  // beside it.
  Show({third, second});
  EXPECT_TRUE(Shows("At one"));
  // Frames and elements marked `data-ahead` are left out of the count, so two means the two mails
  // of the conversation.
  EXPECT_EQ(Eval("'' + document.querySelectorAll('.mail:not(iframe, [data-ahead])').length"), "2");
  EXPECT_TRUE(test::Becomes([&] { return selected_; }, third->key()));
  test::SavePicture(window_->GetHandle(), "read_view_conversation");

  Show({first, second, third}, kSelectionSession);
  EXPECT_TRUE(Shows("At one"));
  EXPECT_TRUE(test::Becomes([&] { return Eval("document.body.innerText"); }, testing::HasSubstr("已选中3封邮件")));
  test::SavePicture(window_->GetHandle(), "read_view_several");

  Show({second});
  EXPECT_TRUE(Shows("Gladly"));
  // Clearing must not leave the view unusable: the mail shown afterwards has to appear as if
  // nothing had happened.
  view_->Clear();
  EXPECT_TRUE(Shows(""));
  Show({first});
  EXPECT_TRUE(Shows("Dear Anna"));
}

// The mail tries styles that cover everything, scripts, event handlers, a redirect, a form, file
// and colour inputs, a page of the application and a script link. The outer page has to keep its
// address, its globals and its layout.
TEST_F(MailReadViewTest, AHostileMailReachesNothing) {
  const auto mail = Store("Prize", R"(<style>body{position:fixed;inset:0;z-index:9999;width:100vw}</style>
      <script>parent.reached = 'script'</script><img src=x onerror="parent.reached = 'handler'">
      <meta http-equiv=refresh content="0;url=https://example.com/"><base href="https://example.com/">
      <form action="https://example.com/"><button id=send>Win</button></form>
      <input type=file><input type=color>
      <iframe src="quorvane://webui/pages/mailViewer/mailViewer.html"></iframe>
      <img id=part src="quorvane://webui/mailpart/1/1/secret.png"><a id=link href="javascript:parent.reached=1">a</a>)");
  Show({mail});
  const std::string text = "document.querySelector('iframe').contentDocument";
  // The link is the last element of the mail, so once it exists the parts before it have been
  // parsed too.
  ASSERT_TRUE(test::Becomes([&] { return Eval("'' + !!" + text + "?.getElementById('link')"); }, "true", 20000));
  // Both are noted before the clicks, to be compared with what is there afterwards.
  const std::string place = Eval("location.href"),
                    head = Eval("document.querySelector('h1').getBoundingClientRect().y+''");
  for (const char* id : {"link", "send"}) Eval(text + ".getElementById('" + id + "')?.click(), ''");
  // dispatchEvent() returns false when a handler has cancelled the event. Two inputs that are both
  // held back give "false,false".
  EXPECT_EQ(Eval("[..." + text +
                 ".querySelectorAll('input')].map(one => one.dispatchEvent(new MouseEvent('click', "
                 "{bubbles: true, cancelable: true}))) + ''"),
            "false,false")
      << "the engine would open a box of its own";
  Pause(300);  // what a page that was left would need
  // The script, the error handler and the link would each set this global to a value of their own,
  // so "undefined" covers the three at once.
  EXPECT_EQ(Eval("'' + window.reached"), "undefined");
  EXPECT_EQ(Eval("location.href"), place);
  EXPECT_EQ(Eval("document.querySelector('h1').getBoundingClientRect().y+''"), head);
  EXPECT_EQ(Eval("'' + !!" + text + ".querySelector('script[src], meta[http-equiv=refresh], base')"), "false");
  // A natural width of 0 means the picture was not loaded. If the element were gone the answer
  // would be "undefined" and the check would fail.
  EXPECT_EQ(Eval("'' + " + text + ".getElementById('part')?.naturalWidth"), "0");
  EXPECT_TRUE(test::Becomes([&] { return selected_; }, mail->key())) << "the page goes on";
}

TEST_F(MailReadViewTest, PicturesAloneComeFromOutside) {
  // The server calls the handler on a thread other than the test's, so `asked` is touched under
  // this lock there and in get_asked().
  std::mutex lock;
  std::set<std::string> asked;
  test::HttpServer site([&](const test::HttpRequest& request) -> test::HttpAnswer {
    const std::lock_guard guard(lock);
    asked.insert(request.target);
    // What is answered does not matter here, only what is asked for; a refusal keeps anything from
    // being shown or played.
    return {.code = 404};
  });
  const auto at = [&](const char* name) { return "'" + site.Url(name) + "'"; };
  // One address for each way a mail can make the browser fetch something: stylesheet, import,
  // font, sound, film, the film's poster and a plain picture.
  Show({Store("Sale", "<link rel=stylesheet href=" + at("/link") + "><style>@import " + at("/import") +
                          "; @font-face { font-family: x; src: url(" + at("/font") +
                          ") } p { font-family: x }</style><p>Dear Anna<audio autoplay src=" + at("/audio") +
                          "></audio><video autoplay src=" + at("/video") + " poster=" + at("/poster") +
                          "></video><img src=" + at("/picture") + ">")});
  ASSERT_TRUE(Shows("Dear Anna"));
  const auto get_asked = [&] {
    const std::lock_guard guard(lock);
    return asked;
  };
  // The first request proves that loading has begun. Without this wait an empty set would only
  // show that the page had not come that far.
  EXPECT_TRUE(test::Becomes(get_asked, testing::Not(testing::IsEmpty()), 20000));
  Pause(300);  // what the others would need
  // Equality and not mere membership: a single further address makes it fail. A picture that is
  // asked for twice still counts once, as this is a set.
  EXPECT_EQ(get_asked(), std::set<std::string>{"/picture"});
}

// Where every element of a framed text stands; "" until it is the one with this mark, and stands alone.
std::string GetPlaces(const std::string& mark) {
  // Yields a list such as "TD 2 12 180 40": tag, place relative to the body, width and height,
  // rounded to whole pixels. With the body at 8,8 a cell at 10,20 gives 2 and 12, so it does not
  // matter where the frame stands. Elements without a box are skipped. `mark` is put between
  // single quotes in the script and must not contain one.
  return R"((() => {
    const frames = [...document.querySelectorAll('iframe')].filter(one => !one.closest('[hidden]'));
    const text = frames.length === 1 && frames[0].contentDocument;
    if (text?.readyState !== 'complete' || ![...text.querySelectorAll('b')].some(one => one.textContent === ')" +
         mark + R"(')) return '';
    const { x, y } = text.body.getBoundingClientRect();
    return [...text.body.querySelectorAll('*')].filter(one => one.getClientRects().length).map(one => {
      const r = one.getBoundingClientRect();
      return [one.tagName, ...[r.x - x, r.y - y, r.width, r.height].map(Math.round)].join(' ');
    }).join(', ');
  })())";
}

// With NEWSLETTERS=folder also every .html file in there: for whoever changes how mails are shown.
TEST_F(MailReadViewTest, WhatIsLaidOutLooksLikeInABrowser) {
  // An open tag: whoever appends it adds the attributes and the closing bracket.
  const std::string picture =
      "<img src='data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7' ";
  // Pairs of mark and HTML. The mark has to be the whole text of a <b> in the mail, because
  // GetPlaces() waits for it.
  std::vector<std::pair<std::string, std::string>> mails = {
      // The slices of a picture, which meet below an old document type.
      {"1",
       "<!DOCTYPE html PUBLIC '-//W3C//DTD XHTML 1.0 Transitional//EN' 'x'><body style='font-family: Arial'>"
       "<table cellpadding=0 cellspacing=0><tr><td>" +
           picture + "width=300 height=90></td></tr><tr><td>" + picture + "width=300 height=60></table><b>1"},
      // A picture that gives its cell the width, and a price that keeps to its line.
      {"$1099.99", "<!doctype html><style>body, td { font: 13px Arial }</style><table width=100%><tr><td>" + picture +
                       "width=180 height=40></td><td>Boats and more from the harbour, every Thursday at five in the "
                       "morning, for all who get up early</td><td width=20><b>$1099.99"},
      // Lengths that follow the size of letters.
      {"One",
       "<!doctype html><style>body { font-family: Arial } div { max-width: 30em; margin: auto }</style>"
       "<div><table width=100%><tr><td><b>One</b><br>Two</table><hr style='margin: 2em'></div>"},
      // Without a document type tables take no size of letters from around them, and lengths need no unit.
      {"Three",
       "<style>@media (max-width: 9px) { p { margin: 0 }</style><style>p { margin-left: 40 }</style>"
       "<body style='font: 11px/30px Arial'><table width=300><tr><td><b>Three</b> boats</table><p>And more"},
      // What is for the lists of mails does not make it a plain text.
      {"Four", "<!doctype html><body style='font-family: Arial'><div style='display: none'>Today</div>" + picture +
                   "width=1 height=1 style='display: none'><div style='max-width: 300px'><b>Four</b> boats<p>And more"},
      {"Five", "<!doctype html><html dir=rtl><style>td { font: 13px Arial }</style><table><tr><td><b>Five</b><td>Six"},
  };
  if (const char* folder = getenv("NEWSLETTERS")) {
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
      if (file.path().extension() != ".html") continue;
      const std::string name = file.path().stem();
      // A mail from a file has no mark of its own, so its file name is added in bold at the end,
      // where it also shows that the text is there to the last.
      mails.emplace_back(name, test::ReadText(file.path()) + "<p><b>" + name + "</b>");
    }
  }
  test::HostWindow* const window = test::HostWindow::Open("<Box name=\"root\" />");
  auto* const browser = new CefWebView;
  window->FindControl<Box>("root")->Add(browser);
  // This view is no read view, so its browser is created by hand and given a nearly empty page,
  // into which the frame is written below.
  browser->CreateBrowser({.app_host = std::make_shared<qx::AppHost>()});
  browser->LoadString("<body>", "quorvane://webui/pages/browser");
  // A narrow and a wide window, since tables with fixed and relative widths give way differently.
  for (const int width : {420, 900}) {
    window_->SetPos({0, 0, width, 700});
    for (const auto& [mark, html] : mails) {
      Show({Store("News", html)});
      std::string ours, theirs;
      // The assignment inside the condition keeps the last answer, so after the wait `ours` holds
      // the first non-empty list.
      EXPECT_TRUE(test::RunUntil([&] { return !(ours = Eval(GetPlaces(mark))).empty(); }, 20000)) << html;
      // As wide, with the margin and the letters that a text without its own gets from us, and in a low window: a share
      // of its height is nothing in the read page.
      const std::string room = Eval("'' + document.querySelector('.body').getBoundingClientRect().width");
      // JsonText() turns the mail into a script literal. The added defaults are wrapped in
      // :where(), which has no specificity, and come first in the head, so a rule of the mail's
      // own wins as it would without them.
      Eval("document.body.innerHTML = '<iframe scrolling=no height=9 width=" + room + "></iframe>'; { const text = " +
               "document.querySelector('iframe').contentDocument; text.write(" + JsonText(html) + "); text.close(); " +
               "text.head.insertAdjacentHTML('afterbegin', '<style>:where(body) { margin: 0 } " +
               ":where(html) { font-family: Arial, \"Noto Sans CJK SC\", sans-serif }</style>'); }",
           browser);
      EXPECT_TRUE(test::RunUntil([&] { return !(theirs = Eval(GetPlaces(mark), browser)).empty(); }, 20000)) << html;
      EXPECT_EQ(ours, theirs) << mark << ", " << width << " wide";
    }
  }
  // Where there is no layout to keep, a large picture finds room, in its own shape.
  Show({Store("Photo", "<p>Look at <b>this</b><br>" + picture + "width=1200 height=600>")});
  EXPECT_TRUE(test::RunUntil([&] { return !Eval(GetPlaces("this")).empty(); }, 20000));
  // The picture asks for 1200 by 600 in a window 900 wide. It passes at, say, 800 by 400: below
  // 900 and still twice as wide as high. Otherwise the script returns the real size for the
  // failure message.
  EXPECT_EQ(Eval("(() => { const { offsetWidth: w, offsetHeight: h } = document.querySelector('iframe').contentDocument"
                 ".images[0]; return w < 900 && w === 2 * h ? 'fits' : w + ' x ' + h; })()"),
            "fits");
}

// The frame follows the text: what follows the frame would make both grow for ever.
TEST_F(MailReadViewTest, TheFrameFitsItsText) {
  // `box` starts inside a style attribute and closes the quote and the tag itself, so it has to
  // follow an open `style='`.
  const std::string style = "<style>p { width: 90% }</style>", box = "padding: 20px; background: #eee'><p>Boats",
                    full = "<table height=100%><tr><td>Boats</table>";
  // Each mail comes with the height in pixels that its frame must stay below. The texts are short,
  // so the limits are small, but for the one that asks for a full viewport in a window 700 high.
  const std::pair<std::string, int> mails[] = {
      {"<!doctype html>" + style + "<body style='height: 100% !important; " + box, 150},
      {style + "<body style='height: 100%; " + box, 150},
      {style + "<body bgcolor=red>" + full + full, 150},
      {"<!doctype html>" + style + "<body style='min-height: 100vh; " + box, 750},
      {style + "<div style='width: 100%; " + box + "</div>", 200},
      {"<!doctype html><style>html { min-height: 100%; padding: 20px } p { width: " + std::string(400000, '1') +
           "; min-height: 10vmax }</style>Boats<p>",
       350},
  };
  for (const auto& [html, most] : mails) {
    // A mark of its own for each round keeps the frame of the mail before from being measured by
    // mistake.
    const std::string mark = std::to_string(++now_);
    Show({Store("News", html + "<p><b>" + mark + "</b>")});
    std::string last, now;
    // Waits until two samples 100 ms apart agree. Heights of "", "180", "212", "212" end the wait
    // at the fourth. A frame that keeps growing gives no equal pair and runs into the time limit.
    EXPECT_TRUE(test::RunUntil(
        [&] {
          Pause(100);
          last = std::exchange(
              now, Eval(GetPlaces(mark)).empty() ? "" : Eval("document.querySelector('iframe').clientHeight + ''"));
          return !now.empty() && last == now;
        },
        20000));
    // The leading zero lets an empty answer become 0 and fail the check, where std::stoi would
    // throw on an empty string. "0130" is still read as 130.
    EXPECT_GT(std::stoi("0" + now), 50) << html.substr(0, 100);
    EXPECT_LT(std::stoi("0" + now), most) << html.substr(0, 100);
    EXPECT_EQ(Eval("document.querySelector('iframe').clientWidth - document.querySelector('.body').clientWidth + ''"),
              "0")
        << html.substr(0, 100);
  }
}

TEST_F(MailReadViewTest, AReceiptIsTheUsersChoice) {
  // Set before both mails are stored, so each of them asks for a receipt.
  sender_ = "bert@example.com";
  const auto lunch = Store("Lunch", "<p>At one"), dinner = Store("Dinner", "<p>At eight");
  const auto notice_is = [&](const std::string& text) {
    return test::Becomes([&] { return Eval("document.querySelector('.notice .grow')?.textContent ?? ''"); }, text,
                         20000);
  };
  // Finds the button by its visible label. If there is none the script throws, which goes
  // unnoticed here and shows up in the wait for the next notice.
  const auto click = [&](const std::string& button) {
    Eval("[...document.querySelectorAll('.notice button')].find(one => one.textContent == '" + button +
         "').click(),''");
  };
  // Loads the mail anew from the database, so it sees what was kept and not what the page claims.
  const auto state_of = [&](const entity::MailMetaPtr& mail) {
    return client_.OnDb(
        [&] { return storage::LoadFullMail(account_, mail->LocalId)->meta->DispositionNotifycationSent; });
  };
  Show({lunch});
  EXPECT_TRUE(Shows("At one"));
  EXPECT_TRUE(notice_is("发件人想知道你已读到这封邮件"));
  EXPECT_EQ(state_of(lunch), 0) << "nothing leaves by itself";
  test::SavePicture(window_->GetHandle(), "read_view_receipt");
  click("不发送");
  EXPECT_TRUE(notice_is("没有发送已读回执"));
  // The refusal is stored as 3, apart from the 0 of an open question and the 2 that a failed
  // sending leaves below.
  EXPECT_EQ(state_of(lunch), 3);
  Show({dinner});
  EXPECT_TRUE(Shows("At eight"));
  click("发送回执");
  EXPECT_TRUE(notice_is("已读回执没有发出")) << "there is no server";
  EXPECT_EQ(state_of(dinner), 2);
}

TEST_F(MailReadViewTest, FastStepsEndAtTheLast) {
  entity::MailMetas mails;
  for (int i = 0; i < 100; ++i) mails.push_back(Store("Mail " + std::to_string(i), "<p>Text " + std::to_string(i)));
  for (const entity::MailMetaPtr& mail : mails) {
    Show({mail});
    // Far less than a page usually needs for a mail, so requests overtake the answers to earlier
    // ones.
    Pause(5);
  }
  EXPECT_TRUE(Shows("Text 99"));
  EXPECT_EQ(Eval("document.querySelector('h1').textContent"), "Mail 99");
  // The heading and the text can be right while frames of skipped mails are still about, so their
  // number is awaited too.
  EXPECT_TRUE(test::Becomes([&] { return Eval("'' + document.querySelectorAll('.mail iframe').length"); }, "1", 20000));
}

TEST_F(MailReadViewTest, FindsWhatWasTypedBeforeThePageStood) {
  Show({Store("Boats", "<p>In the harbour")});
  // Waits for the browser object alone and not for the text, so that the search begins while the
  // page is still loading.
  ASSERT_TRUE(test::RunUntil([&] { return view_->GetBrowser(); }));
  view_->ShowFindBar();
  auto* const bar = test::FindOpen<WebviewFindWindow>();
  ASSERT_TRUE(bar);
  // Lets the newly opened bar settle first, because the typing is not addressed to a window.
  test::act::Settle();
  test::act::Type("harbour");
  EXPECT_TRUE(test::Becomes([&] { return test::TextOf(bar, "label_count"); }, "1/1", 20000));
}

TEST_F(MailReadViewTest, FindsInMailsThatAreFolded) {
  entity::MailMetas mails;
  for (int i = 0; i < 60; ++i) {
    // The remainder is 3 for i = 3 and i = 33, so two of the sixty mails contain the word. The
    // others are numbered, which lets Shows() below recognise the last.
    mails.push_back(Store("Boats", i % 30 == 3 ? "<p>In the Stra&szlig;e" : "<p>Text " + std::to_string(i), "boats"));
  }
  Show(mails);
  EXPECT_TRUE(Shows("Text 59"));
  view_->ShowFindBar();
  auto* const bar = test::FindOpen<WebviewFindWindow>();
  ASSERT_TRUE(bar);
  const auto says = [&](const std::string& count) {
    return test::Becomes([&] { return test::TextOf(bar, "label_count"); }, count, 20000);
  };
  test::act::Settle();
  // Finding this needs more than ignoring case: the mails have the single letter ß where the
  // search has two.
  test::act::Type("STRASSE");
  EXPECT_TRUE(says("1/2")) << test::TextOf(bar, "label_count");
  // One frame is the newest mail, open from the start, and the other is the mail with the first
  // hit. The second hit is counted although its mail is still folded.
  EXPECT_EQ(Eval("'' + document.querySelectorAll('.mail iframe').length"), "2") << "only what is read opens";
  test::act::Press(platform::kKeyReturn);
  EXPECT_TRUE(says("2/2")) << test::TextOf(bar, "label_count");
  EXPECT_TRUE(view_->CloseFindBar());
}

TEST_F(MailReadViewTest, ALongMailWaitsUntilItIsRead) {
  // The long mail holds 614400 letters before its last words, so finding those words in an answer
  // shows that it was given whole.
  const auto near = Store("Dinner", "<p>Near. The end"),
             endless = Store("Log", "<p>" + std::string(600 * 1024, 'x') + "<p>The end");
  Show({near});
  ASSERT_TRUE(Shows("Near. The end"));
  // The request is synchronous, so one Eval() gives the final answer. A request that throws counts
  // as not given. `when` is the query added to the mail's address.
  const auto is_given = [&](const entity::MailMetaPtr& mail, const std::string& when) {
    const std::string url = qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kMailContent, account_, mail->LocalId);
    return Eval("(() => { const read = new XMLHttpRequest; read.open('GET', '" + url + when +
                "', false); try { read.send() } catch { return 'no' }"
                "return read.responseText.includes('The end') ? 'yes' : 'no' })()");
  };
  EXPECT_EQ(is_given(near, "?ahead=1"), "yes");
  EXPECT_EQ(is_given(endless, "?ahead=1"), "no") << "the page is kept busy by what nobody reads yet";
  EXPECT_EQ(is_given(endless, ""), "yes");
}

// It comes only when somebody reads the mail. Most have a width alone.
TEST_F(MailReadViewTest, APictureThatIsHeldBackLeavesTheTextInSight) {
  // Any shown mail will do; it brings up the page from which the other one is requested below.
  Show({Store("Dinner", "<p>Near")});
  ASSERT_TRUE(Shows("Near"));
  const int64_t sale = Store("Sale", "<img src='https://shop.example/a.png' width=200><p>Books")->LocalId;
  const std::string url = qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kMailContent, account_, sale);
  // Fetches the mail as the page does ahead of reading and writes the answer into a frame of the
  // test's own, without ever showing the mail in the view.
  Eval("{ const read = new XMLHttpRequest; read.open('GET', '" + url +
       "?ahead=1', false); read.send();"
       "document.body.append(document.createElement('iframe'));"
       "document.body.lastChild.contentDocument.write(read.responseText) }");
  const std::string picture = "document.body.lastChild.contentDocument.images[0]";
  // The picture counts as complete and keeps its width of 200, so the zero height below is not
  // just a picture that is still loading.
  ASSERT_TRUE(
      test::Becomes([&] { return Eval(picture + ".complete + ' ' + " + picture + ".offsetWidth"); }, "true 200"));
  // With no height given in the mail, the held-back picture must take none, or the text would be
  // pushed down.
  EXPECT_EQ(Eval("'' + " + picture + ".offsetHeight"), "0");
}

TEST_F(MailReadViewTest, IsAsLargeAsTheUserWants) {
  // A static call without a view: the zoom belongs to all read views, and the result tells whether
  // the key was taken.
  const auto press = [](int key) { return MailReadView::ZoomByKey({.key = key, .modifiers = {.ctrl = true}}); };
  const auto is = [&](const std::string& size) {
    return test::Becomes([&] { return Eval("devicePixelRatio.toFixed(2)"); }, size, 20000);
  };
  const auto mail = Store("Lunch", "<p>Dear Anna");
  Show({mail});
  EXPECT_TRUE(Shows("Dear Anna") && is("1.00"));
  // Two different keys enlarge, one step each, and together they lead from 1.00 to 1.25.
  EXPECT_TRUE(press(187) && press(107));
  EXPECT_TRUE(is("1.25"));
  MailReadView* other = new MailReadView;
  window_->FindControl<Box>("root")->Add(other);
  other->Start({});
  // Show() and Eval() work on `view_`, so the swap makes them drive the new view. The second swap
  // below turns them back to the first, to see that it has followed the reset.
  std::swap(view_, other);
  Show({mail});
  EXPECT_TRUE(Shows("Dear Anna") && is("1.25")) << "a window that is opened later";
  EXPECT_TRUE(press('0'));
  EXPECT_TRUE(is("1.00"));
  std::swap(view_, other);
  EXPECT_TRUE(is("1.00")) << "all that are open";
  EXPECT_FALSE(press('9'));
}

TEST_F(MailReadViewTest, PrintsEveryPageOfALongMail) {
  std::string lines;
  for (int i = 1; i <= 300; ++i) lines += "<p>Line " + std::to_string(i) + " of a list that is longer than a sheet</p>";
  Show({Store("Prices", lines + "<table width=600><tr><td>The end</table>")});
  // More than 5000 pixels of height show that the long text has been laid out and the frame has
  // grown to it, which printing depends on.
  ASSERT_TRUE(test::RunUntil(
      [&] { return Eval("'' + (document.querySelector('iframe')?.clientHeight > 5000)") == "true"; }, 20000));
  const std::string pdf = SavePdf();
  int pages = 0;
  // The line break in the pattern matters: without it the "/Type /Pages" nodes of the page tree
  // would be counted as sheets.
  for (size_t at = 0; (at = pdf.find("/Type /Page\n", at)) != pdf.npos; ++at) ++pages;
  EXPECT_GT(pages, 8);
  // Printing must leave the frame visible on the screen afterwards.
  EXPECT_EQ(Eval("'' + document.querySelector('iframe').hidden"), "false");
}

TEST_F(MailReadViewTest, AnEndlessLineIsShown) {
  // A million letters without a space give the layout no place to break the line.
  const std::string line(1'000'000, 'w');
  Show({Store("Log", "<div>" + line + "</div>")});
  EXPECT_TRUE(Shows(line));
  EXPECT_EQ(Eval("'' + document.querySelectorAll('.notice').length"), "0") << "it has stopped the page";
}

TEST_F(MailReadViewTest, PrintsWhatTheScreenShows) {
  // The mail names a page format for its text and hides pictures on paper. Either would make the
  // print differ from the screen if it were followed.
  Show({Store("Office",
              "<style>@page Section1{size:21cm 29cm} div.a{page:Section1} @media print{img{display:none}}</style>"
              "<div class=a>Dear Bert <img width=90 height=90 src='data:image/gif;base64,"
              "R0lGODlhAQABAIAAAP8AAAAAACH5BAAAAAAALAAAAAABAAEAAAICRAEAOw=='></div>")});
  ASSERT_TRUE(Shows("Dear Bert"));
  const std::string pdf = SavePdf();
  EXPECT_NE(pdf.find("/Subtype /Image"), pdf.npos) << "hidden on paper";
  // One match must be found and no second one after it: the text fits a single sheet unless the
  // named page forces a break.
  const size_t page = pdf.find("/Type /Page\n");
  ASSERT_NE(page, pdf.npos);
  EXPECT_EQ(pdf.find("/Type /Page\n", page + 1), pdf.npos) << "the text begins a page of its own";
}

TEST_F(MailReadViewTest, PrintsWhenThePicturesHaveCome) {
  // A red point, which no cache may keep.
  const std::string picture("GIF89a\1\0\1\0\200\0\0\377\0\0\0\0\0!\371\4\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 43);
  // The picture is held until the test releases it. The future is shared because several requests
  // may wait for the same release.
  std::promise<void> released;
  const std::shared_future<void> release = released.get_future().share();
  test::HttpServer site([&](const test::HttpRequest& request) -> test::HttpAnswer {
    if (request.target == "/gone") return {.code = 404};
    release.wait();
    // The bytes include zeros, which is why the picture was built with its length of 43 given; a
    // plain literal would end at the first zero.
    return {.body = picture, .headers = {"Content-Type: image/gif", "Cache-Control: no-store"}};
  });
  const auto mail = Store("Photo", "<p>Look <img width=300 height=200 src='" + site.Url("/late") + "'>"),
             torn = Store("Torn", "<p>Look <img width=300 height=200 src='" + site.Url("/gone") + "'>");
  PrintGate gate;
  Show({mail});
  view_->GetController()->RunPageCommand(mail, ui::MailMenuHandler::kPrint);
  EXPECT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); })) << "the user is told why nothing happens";
  test::SavePicture(test::FindOpen<MsgBox>()->GetHandle(), "read_view_print_waits");
  // The message is up and the picture still held, so a dialog counted here would have printed a
  // page with a gap.
  EXPECT_EQ(gate.prints, 0);
  released.set_value();
  ASSERT_TRUE(test::Becomes([&] { return gate.prints; }, 1, 20000));
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<MsgBox>(); }));
  EXPECT_NE(SavePdf().find("/Subtype /Image"), std::string::npos);
  // Clears away what the printing has opened before the next round begins; the count goes on
  // across the rounds.
  platform::CloseDialogs(0);

  Show({torn});
  view_->GetController()->RunPageCommand(torn, ui::MailMenuHandler::kPrint);
  const auto is_missed = [] {  // a slow page is told to be coming before
    MsgBox* const box = test::FindOpen<MsgBox>();
    return box && test::TextOf(box, "subject") == GetStringById("STRID_PRINT_NO_PICTURES");
  };
  ASSERT_TRUE(test::RunUntil(is_missed, 20000));
  // Still the one print from before: a missing picture has to be accepted by the user first.
  EXPECT_EQ(gate.prints, 1);
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  EXPECT_TRUE(test::Becomes([&] { return gate.prints; }, 2)) << "without the picture, as the user wants";
  platform::CloseDialogs(0);

  const auto empty = Store("Scan", "");  // nothing but files
  Show({empty});
  // A mail without any text has nothing to wait for and must still reach the dialog instead of
  // waiting for ever.
  view_->GetController()->RunPageCommand(empty, ui::MailMenuHandler::kPrint);
  EXPECT_TRUE(test::Becomes([&] { return gate.prints; }, 3, 20000));
  platform::CloseDialogs(0);
}

TEST_F(MailReadViewTest, PrintsWhenTheTextHasCome) {
  test::Dovecot server;
  server.AddUser("bert@example.org", "secret");
  server.Deliver("bert@example.org", "INBOX",
                 "From: anna@example.org\r\nSubject: Lunch\r\nMessage-ID: <1@x>\r\n"
                 "Content-Type: text/html\r\n\r\n<p>Dear Bert\r\n");
  server.Deliver("bert@example.org", "INBOX",
                 "From: anna@example.org\r\nSubject: Photo\r\nMessage-ID: <2@x>\r\n"
                 "Content-Type: multipart/related; boundary=x\r\n\r\n--x\r\nContent-Type: text/html\r\n\r\n"
                 "<p>Look <img src='cid:moon' width=50 height=50>\r\n--x\r\nContent-Type: image/gif\r\n"
                 "Content-ID: <moon>\r\nContent-Disposition: inline; filename=moon.gif\r\n\r\nGIF89a\r\n--x--\r\n");
  // The client talks to the server through this relay, which can hold back the answer to a chosen
  // command until it is repaired.
  test::IMAPRelay relay(server.imap_port());
  qx::NewMailNotifier::GetInstance()->SetPrefetch({});  // printing has to wait for the text
  // Replaces the account of SetUp(), because Show() and the mails made further down take it from
  // this field.
  account_ = client_.AddIMAPAccount(relay.port(), "bert@example.org", "secret");
  const auto listed = client_.Expect<qx::ListMailCallback>();
  qx::ListNewMails(cache::GetMailboxById(account_, "INBOX"), {}, qx::kAllMails, 2, listed);
  entity::MailMetas mails = std::get<1>(listed.Wait());
  ASSERT_EQ(mails.size(), 2u);
  // The order of the list is not relied on: from here on index 0 is the plain mail and index 1 the
  // one with a picture.
  if (mails[0]->Subject != "Lunch") std::swap(mails[0], mails[1]);
  PrintGate gate;
  relay.Arm({.command = "BODY", .late = true});
  Show({mails[0]});
  view_->GetController()->RunPageCommand(mails[0], ui::MailMenuHandler::kPrint);
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }));
  test::FindOpen<MsgBox>()->OnKey({.key = platform::kKeyReturn});  // its only button cancels
  // Time in which a print that was cancelled but goes on regardless would show itself.
  Pause(300);
  EXPECT_EQ(gate.prints, 0);
  // Two prints of the same mail now wait for one text: this one from the view and the next from
  // the preview. Together they explain the count of 2 after the repair.
  view_->GetController()->RunPageCommand(mails[0], ui::MailMenuHandler::kPrint);
  auto* const preview = static_cast<PrintPreviewWindow*>(ShowPrintPreview(mails[0]));
  test::Click(preview, "btn_print");
  EXPECT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }));
  // Makes sure that the text is really being held back at this point; otherwise the checks that
  // follow would prove nothing.
  ASSERT_TRUE(test::RunUntil([&] { return relay.has_struck(); }, 20000));
  auto* const paper = static_cast<CefWebView*>(preview->FindControl<Box>("cef_browser_box")->GetItemAt(0));
  EXPECT_TRUE(
      test::Becomes([&] { return Eval("document.body.innerText", paper); }, testing::HasSubstr("正在收取"), 20000));
  EXPECT_EQ(gate.prints, 0);
  test::SavePicture(preview->GetHandle(), "print_preview_waits");
  relay.Repair();
  EXPECT_TRUE(test::Becomes([&] { return gate.prints; }, 2, 20000));
  EXPECT_TRUE(Shows("Dear Bert"));
  platform::CloseDialogs(0);

  // Pictures within may take longer than the user wants to wait.
  relay.Arm({.command = "[2]", .late = true});
  Show({mails[1]});
  view_->GetController()->RunPageCommand(mails[1], ui::MailMenuHandler::kPrint);
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 20000));
  // The message first offers no such choice, so the label of the button is awaited before it is
  // clicked.
  ASSERT_TRUE(test::Becomes([] { return test::TextOf(test::FindOpen<MsgBox>(), "btn_yes"); }, "仍然打印", 20000));
  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  EXPECT_TRUE(test::Becomes([&] { return gate.prints; }, 3, 20000));
  platform::CloseDialogs(0);
  relay.Repair();

  // Where it cannot be had, nothing is printed.
  const auto lost = test::MakeIMAPMail(account_, "Lost");
  // Saved without a body, and the server does not have the mail either, so its text cannot be
  // fetched.
  lost->contents[0]->OrigBody = nullptr;
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(lost); }));
  Show({lost->meta});
  view_->GetController()->RunPageCommand(lost->meta, ui::MailMenuHandler::kPrint);
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 20000));
  EXPECT_TRUE(test::Becomes([] { return test::TextOf(test::FindOpen<MsgBox>(), "btn_yes"); }, "重试", 20000));
  test::Click(test::FindOpen<MsgBox>(), "btn_cancel");
  Pause(300);
  // The count stays where the earlier prints left it.
  EXPECT_EQ(gate.prints, 3);
}

TEST_F(MailReadViewTest, ThePreviewOfAPrintStaysInSight) {
  // The strip at the top holds the window's own controls, which would keep it from ever being
  // blank whatever the preview does.
  constexpr int kCaption = 50;
  WindowEx* const preview = ShowPrintPreview(Store("Lunch", "<p>Dear Anna"));
  ASSERT_TRUE(test::RunUntil([&] { return !IsBlank(*preview, kCaption); }, 20000));
  // The first check could catch a preview that appears and vanishes again, so it is looked at once
  // more after a second.
  Pause(1000);
  EXPECT_FALSE(IsBlank(*preview, kCaption));
}

TEST_F(MailReadViewTest, AGuideStandsInForAMail) {
  auto* const guide = new GuideView;
  window_->FindControl<Box>("root")->Add(guide);
  guide->Start({});
  guide->ShowGuidePage();
  const std::string button = "document.querySelector('button')?.textContent ?? ''";
  // Any button with a label will do as proof that the guide is there; the wording is left open.
  EXPECT_TRUE(test::RunUntil([&] { return !Eval(button, guide).empty(); }, 20000));
  test::SavePicture(window_->GetHandle(), "read_view_guide");
}

// Whenever somebody loads the page again, it shows what it has to.
TEST_F(MailReadViewTest, SurvivesASecondLoad) {
  const auto mail = Store("Lunch", "<p>Dear Anna"), other = Store("Dinner", "<p>Dear Bert");
  // Milliseconds between showing and reloading, so that the reload hits the page at different
  // stages of its work, from the very start to well after it.
  for (const int moment : {0, 5, 20, 60, 200}) {
    Show({mail});
    Pause(moment);
    view_->GetBrowser()->Reload();
    EXPECT_TRUE(Shows("Dear Anna")) << moment;
    // Here the order is turned round: the mail is shown while the page is already loading again.
    view_->GetBrowser()->Reload();
    Pause(moment);
    Show({other});
    EXPECT_TRUE(Shows("Dear Bert")) << moment;
    Show({mail, other}, kSelectionSession);
    Pause(moment);
    view_->GetBrowser()->Reload();
    EXPECT_TRUE(
        test::Becomes([&] { return Eval("document.body.innerText"); }, testing::HasSubstr("已选中2封邮件"), 20000));
  }
}

TEST_F(MailReadViewTest, TheKeysScrollTheText) {
  view_->SetFocus();  // a new window does so before the page is there
  Show({Store("Lunch", "<p>Dear Anna")});
  // The keys go to the element that has the focus, so it is enough that this is the scrolled one.
  EXPECT_TRUE(test::Becomes([&] { return Eval("document.activeElement?.id ?? ''"); }, "page", 20000));
}

// A picture of pictures of pictures …
std::string MakeBomb() {
  // The innermost group draws one rectangle. The groups around it are added below, so the text
  // stays small while the drawing grows.
  std::string drawing =
      "<svg xmlns='http://www.w3.org/2000/svg' width='99' height='99'><g id='a0'><rect width='9' height='9'/></g>";
  // Each group uses the one before it ten times: a1 draws 10 rectangles, a2 100, and a11 10^11.
  // `%23` stands for the number sign, which would otherwise end the data and begin a fragment.
  for (int i = 1; i < 12; ++i) {
    drawing += "<g id='a" + std::to_string(i) + "'>";
    for (int copy = 0; copy < 10; ++copy) drawing += "<use href='%23a" + std::to_string(i - 1) + "'/>";
    drawing += "</g>";
  }
  // The drawing has single quotes inside, so the attribute needs double ones. The paragraph before
  // it is what must remain readable as text.
  return "<p>Dear Anna</p><img src=\"data:image/svg+xml," + drawing + "</svg>\">";
}

// The mail that has stopped the page is a text from then on, and those after it are read as ever.
TEST_F(MailReadViewTest, NoMailStopsTheReading) {
  const auto bomb = Store("Bomb", MakeBomb()), other = Store("Dinner", "<p>Dear Bert");
  Show({bomb});
  // Allows a whole minute, since the page first has to be found stuck before the notice can
  // appear.
  EXPECT_TRUE(test::RunUntil(
      [&] { return Eval("document.querySelector('.notice')?.textContent ?? ''").contains("只显示文字"); }, 60000));
  const auto is_text = [&] {
    return Eval("document.querySelector('iframe')?.contentDocument?.body?.innerText ?? ''").starts_with("Dear Anna");
  };
  EXPECT_TRUE(test::RunUntil(is_text, 20000));
  test::SavePicture(window_->GetHandle(), "read_view_as_text");
  Show({other});
  EXPECT_TRUE(Shows("Dear Bert"));
  // A variable on the page's window is lost when the page is loaded again or its renderer
  // replaced, so finding it later proves that the same page is still alive.
  Eval("window.isSame = true, ''");
  Show({bomb});
  EXPECT_TRUE(test::RunUntil(is_text, 20000));
  EXPECT_EQ(Eval("String(!!window.isSame)"), "true") << "it has stopped another page";

  auto* const second = new MailReadView;
  window_->FindControl<Box>("root")->Add(second);
  second->Start({});
  second->ShowMail({.account_id = account_,
                    .mailbox_id = "INBOX",
                    .data = {.session_type = kConversationSession, .mails = {other}}});
  const auto second_notices = [&] {
    // Gives an empty string until a frame is there, so "0" means a shown mail without notices and
    // not a page that is still empty.
    return Eval("document.querySelector('iframe') ? '' + document.querySelectorAll('.notice').length : ''", second);
  };
  ASSERT_TRUE(test::Becomes([&] { return second_notices(); }, "0", 20000));
  // The link in the notice takes the mail off the list of harmful ones and shows it in full. It
  // stops the page again and has to return to the list, hence the two waits in this order.
  Eval("document.querySelector('.notice .link').click()");  // as it was sent
  ASSERT_TRUE(test::RunUntil([&] { return !qx::HarmfulMails::GetInstance()->Contains(bomb->key()); }));
  EXPECT_TRUE(test::RunUntil([&] { return qx::HarmfulMails::GetInstance()->Contains(bomb->key()); }, 60000));
  EXPECT_FALSE(qx::HarmfulMails::GetInstance()->Contains(other->key())) << "blamed for what another window shows";
}

// Else whoever deletes what he sees would delete another one.
TEST_F(MailReadViewTest, WhileThePageIsBusyItDoesNotShowTheMailBefore) {
  const auto first = Store("Lunch", "<p>Dear Anna"), second = Store("Dinner", "<p>Dear Bert");
  const auto is_blank = [&] { return IsBlank(*window_); };
  Show({first});
  // The text can be in the document before it is painted, so both are awaited; a window that was
  // still blank would make the check below pass for nothing.
  ASSERT_TRUE(Shows("Dear Anna") && test::RunUntil([&] { return !is_blank(); }));
  // Keeps the page busy for three seconds. It is not sent through Eval(), which would wait for it
  // to finish.
  view_->ExecuteJavaScript("for (const end = Date.now() + 3000; Date.now() < end;);");
  Show({second});
  // The limit is shorter than the 3000 ms of the busy script, so the window has to go blank while
  // the page cannot help with it.
  EXPECT_TRUE(test::RunUntil(is_blank, 2500));
  EXPECT_TRUE(Shows("Dear Bert"));
  EXPECT_TRUE(test::RunUntil([&] { return !is_blank(); }));
}

TEST_F(MailReadViewTest, AFoldedMailThatStopsThePageStandsThereAsText) {
  const auto bomb = Store("Bomb", MakeBomb(), "trip"), last = Store("Dinner", "<p>Dear Bert", "trip");
  Show({last, bomb});
  ASSERT_TRUE(Shows("Dear Bert"));
  // The second article is the folded mail, and its button opens it. Until then its picture is not
  // drawn and the first mail can be read.
  Eval("document.querySelectorAll('article')[1].querySelector('button').click(), ''");
  EXPECT_TRUE(test::RunUntil(
      [&] { return Eval("document.querySelector('.notice')?.textContent ?? ''").contains("只显示文字"); }, 60000));
}

// Whatever the page was doing when its renderer died, the mail comes back.
TEST_F(MailReadViewTest, SurvivesItsRenderer) {
  const auto mail = Store("Lunch", "<p>Dear Anna"), other = Store("Dinner", "<p>Dear Bert");
  for (int moment = 0; moment < 3; ++moment) {
    // Alternates between the mails, so that the text of the round before cannot be taken for the
    // one that has to come back.
    Show({moment % 2 ? other : mail});
    // Pauses of 0, 20 and 40 ms let the renderer die at different stages of the loading.
    Pause(moment * 20);
    ASSERT_TRUE(test::RunUntil([] { return test::KillRenderers() > 0; }));  // it may only be starting
    EXPECT_TRUE(Shows(moment % 2 ? "Dear Bert" : "Dear Anna")) << moment;
  }
}

}  // namespace
}  // namespace ui
