// Ctrl+A and Delete over 50,000 mails, until the rows are gone from the screen.
// Links: window_support
#include "bench/list_page.h"
#include "bench/support.h"
#include "ui/mail_commands/mail_operation.h"

namespace {

// Times two key presses in a full list, Ctrl+A and Delete, both up to the painted list, and adds
// the medians of the two. Every round fills the list, deletes all of it and undoes that, so the
// undo has to be over before the next round fills the list again.
constexpr int kMails = 50'000, kRounds = 5;
constexpr double kGoalMs = 150;

class SelectAllBench : public bench::ListPage {
  void TestBody() override {
    std::vector<double> selecting, deleting;
    for (int i = 0; i < kRounds; ++i) {
      Fill(kMails);
      selecting.push_back(bench::Measure([this] {
        test::act::Press('A', {.ctrl = true});
        PaintList();
      }));
      deleting.push_back(bench::Measure([this] {
        test::act::Press(platform::kKeyDelete);
        PaintList();
      }));
      if (Count() != 0) exit(1);
      ui::MailOperationScheduler::GetInstance()->Undo();
      const ui::MailList* const list = page_->GetMailList();  // they come back in parts, the selection last
      // The full selection is the sign that the undo has ended; a full row count could come
      // earlier.
      if (!test::RunUntil([&] { return list->GetSelectedRows().size() == kMails; }, 60'000)) exit(1);
    }
    const double all = (bench::Median(selecting) + bench::Median(deleting)) * 1e3;
    printf("select-all: %.0f ms (goal at most %g ms): selecting %.0f ms, deleting %.0f ms\n", all, kGoalMs,
           bench::Median(selecting) * 1e3, bench::Median(deleting) * 1e3);
  }
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<SelectAllBench>(argc, argv);
}
