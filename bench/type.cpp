// A key in the compose window until it is painted, with a mail of 1 MB quoted below, against a window without one.
// Links: window_support platform_browser
#include "bench/mail_bodies.h"
#include "bench/page_bench.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"

namespace {

// Six blocks of 15 keys give 90 times for each window.
constexpr int kBlocks = 6, kKeys = 15;
constexpr int kQuoted = 1 << 20;
constexpr double kGoal = 1.2;

// From the key's event until the frame with its character is drawn, in ms.
constexpr char kWatch[] = R"((() => {
  window.keyTimes = [];
  let begin = 0;
  const drawn = new MessageChannel();
  drawn.port1.onmessage = () => window.keyTimes.push(performance.now() - begin);
  document.addEventListener("keydown", () => { begin = performance.now(); }, true);
  document.addEventListener("input", () => requestAnimationFrame(() => drawn.port2.postMessage(0)), true);
  return "";
})())";

class TypeBench : public bench::PageBench {
 protected:
  // The mail without a quote is opened first, since OpenPage() takes the newest window and must
  // run before the next one opens.
  void TestBody() override {
    bench::Expect(ui::WriteMail(account_), "Writing a mail");
    const Page alone = OpenPage();
    bench::Expect(ui::AnswerMail(StoreLongMail(), ui::MailWriteType::Reply), "Answering a mail");
    const Page answer = OpenPage();
    // Cleaned of what nobody sees.
    Await(answer.view, "document.body.innerHTML.length > " + std::to_string(kQuoted / 2));
    std::vector<double> ours, other;
    // The windows take turns, so that a machine that gets slower or faster meanwhile affects both
    // medians alike.
    for (int i = 0; i < kBlocks; ++i) TypeInto(answer, &ours), TypeInto(alone, &other);
    bench::Report("type", kGoal, {bench::Median(ours), bench::Median(other)}, 1, "ms");
  }

 private:
  struct Page {
    ui::MailWriteWindow* window;
    ui::CefWebView* view;
  };

  // Of the newest window.
  static Page OpenPage() {
    // The window exists at once, but its editor may come later: is_ready fills in page.view as
    // soon as the box holds a web view.
    Page page{test::FindOpen<ui::MailWriteWindow>(), nullptr};
    const auto is_ready = [&] {
      ui::Control* const view = page.window->FindControl<ui::Box>("cef_browser_box")->GetItemAt(0);
      page.view = dynamic_cast<ui::CefWebView*>(view);
      return page.view != nullptr;
    };
    bench::Expect(test::RunUntil(is_ready), "Making the editor");
    Await(page.view, "document.querySelector('.writing')");
    // Only after the writing area is there, so that the listeners are added to the document that
    // is typed into.
    Eval(page.view, kWatch);
    return page;
  }

  entity::MailKey StoreLongMail() {
    const auto mail = test::MakeIMAPMail(account_, "Long");
    std::string body;
    bench::MailBodies bodies;
    for (const std::string& one : bodies.Make(1000)) {
      // The text is added before its size is compared, so the body ends with the first mail that
      // takes it over 1,048,576 bytes, and no <div> is cut.
      if ((body += "<div>" + one + "</div>").size() > size_t{kQuoted}) break;
    }
    *mail->contents[0]->OrigBody = body;
    bench::Expect(client_.OnDb([&] { return storage::SaveMail(mail); }), "Storing a mail");
    return {account_, mail->meta->LocalId};
  }

  // Sends a key only when the frame of the one before is drawn. The page has a single `begin`,
  // which a second key under way would overwrite.
  static void TypeInto(const Page& page, std::vector<double>* times) {
    // Each block comes after one in the other window, so the focus has to be fetched anew: window,
    // browser, then the text in the page.
    platform::ActivateWindow(page.window->GetHandle());
    page.view->SetFocusToBrowser();
    // The comma makes the page set the focus at each look, while only hasFocus() decides whether
    // the wait is over.
    Await(page.view, "document.querySelector('#text').focus(), document.hasFocus()");
    // Emptied for each block, so that the count below starts at 0 and no earlier time is taken
    // twice.
    Eval(page.view, "window.keyTimes = []; ''");
    for (int i = 1; i <= kKeys; ++i) {
      test::act::Type("x");
      // Key number i is drawn when there are i times.
      Await(page.view, "window.keyTimes.length >= " + std::to_string(i));
    }
    for (int i = 0; i < kKeys; ++i) {
      // The numbers leave the page as text and are read after the typing, so that fetching them
      // does not fall between two keys.
      times->push_back(atof(Eval(page.view, "String(window.keyTimes[" + std::to_string(i) + "])").c_str()));
    }
  }

  const int64_t account_ = AddAccount("anna@example.org");
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<TypeBench>(argc, argv);
}
