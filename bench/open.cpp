// A click on a mail whose text is stored, until the text is seen in the window, against loading the same HTML in a bare
// web view that exists already: single mails as newsletters, offices and conversations write them, and conversations
// of 20. And the next one by the arrow key, after a moment of reading.
// Links: window_support platform_browser Qt6::Widgets
#include "bench/mail_bodies.h"
#include "bench/page_bench.h"
#include "bench/sight.h"
#include "platform/window/qt_window.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "ui/mail_read_window/mail_read_view.h"

namespace {

constexpr ui::Rect kPlace{0, 0, 900, 700};

class OpenBench : public bench::PageBench {
 protected:
  void TestBody() override {
    view_->Start({});
    bare_->CreateBrowser({.app_host = std::make_shared<qx::AppHost>()});
    Measure("open", 1, 50, 1.3);
    Measure("open conversations", 20, 25, 1.5);
    MeasureNext(50, 0.5);
  }

 private:
  struct Row {  // of the list
    int mark;
    entity::MailMetas mails;
    std::string html;  // of the newest, which is open
  };

  void Measure(const char* name, int mails, int rows, double goal) {
    rows_.clear();
    for (int i = 0; i <= rows; ++i) rows_.push_back(Store(std::string(name) + " " + std::to_string(i), mails));
    Click(rows_[0]), LoadBare(rows_[0]);  // the first of each makes its page
    std::vector<double> ours, other;
    for (int i = 1; i <= rows; ++i) {
      ours.push_back(MeasureRested([&] { Click(rows_[i]); }));
      other.push_back(MeasureRested([&] { LoadBare(rows_[i]); }));
    }
    bench::Report(name, goal, {bench::Median(ours), bench::Median(other)}, 1000, "ms");
  }

  // What one has still to clear away would delay the other.
  static double MeasureRested(const std::function<void()>& work) {
    constexpr int kRestMs = 100;
    test::RunUntil([] { return false; }, kRestMs);
    return bench::Measure(work);
  }

  // One key after the other, as the list asks for them: both neighbours of what is read are prepared.
  void MeasureNext(int rows, double goal) {
    constexpr int kReadMs = 300;
    rows_.clear();
    for (int i = 0; i < rows + 2; ++i) rows_.push_back(Store("next " + std::to_string(i), 1));
    Click(rows_[0]), LoadBare(rows_[0]);
    std::vector<double> ours, other;
    for (int i = 1; i <= rows; ++i) {
      view_->PrepareMails({rows_[i].mails.front(), rows_[std::max(i - 2, 0)].mails.front()});
      test::RunUntil([] { return false; }, kReadMs);
      ours.push_back(bench::Measure([&] { Click(rows_[i]); }));
      other.push_back(bench::Measure([&] { LoadBare(rows_[i]); }));
    }
    bench::Report("open the next", goal, {bench::Median(ours), bench::Median(other)}, 1000, "ms");
  }

  Row Store(const std::string& subject, int count) {
    Row row{.mark = ++marks_};
    for (const std::string& body : bodies_.Make(count)) {
      row.html = bench::MarkBody(row.mark, body);
      const auto mail = test::MakeIMAPMail(account_, subject);
      mail->meta->Mailbox = kFolder;
      mail->meta->ReceivedDate = 1'700'000'000'000 + row.mails.size() * 3'600'000;
      mail->meta->Summary = std::make_shared<std::string>("Summary");
      *mail->contents[0]->OrigBody = row.html;
      bench::Expect(client_.OnDb([&] { return storage::SaveMail(mail); }), "Storing a mail");
      row.mails.push_back(mail->meta);
    }
    return row;
  }

  void Click(const Row& row) {  // what the list asks for
    view_->ShowMail({.show_at_once = true,
                     .account_id = account_,
                     .mailbox_id = kFolder,
                     .data = {.session_type = ui::kConversationSession, .mails = row.mails}});
    AwaitSight(view_, row);
  }
  void LoadBare(const Row& row) {
    bare_->LoadString(row.html, "quorvane://webui/pages/" + std::to_string(row.mark));
    AwaitSight(bare_, row);
  }
  static void AwaitSight(const ui::CefWebView* view, const Row& row) {
    constexpr QRect kColumn{100, 0, 1, kPlace.bottom};
    bench::AwaitMark(platform::GetWidget(view->GetWindow()->GetHandle())->windowHandle(), kColumn, row.mark);
  }

  static constexpr char kFolder[] = "INBOX";
  const int64_t account_ = AddAccount("anna@example.org");
  ui::MailReadView* const view_ = AddView<ui::MailReadView>(kPlace);
  ui::CefWebView* const bare_ = AddView<ui::CefWebView>(kPlace);
  bench::MailBodies bodies_;
  std::vector<Row> rows_;
  int marks_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<OpenBench>(argc, argv);
}
