// One arrow key in the mail list, until all is painted: in a list of 100,000 conversations, and in one of 100. Then the
// End key in a folder of 100,000 mails that was just opened, until the oldest one is painted.
// Links: window_support
#include "bench/list_page.h"
#include "bench/support.h"

namespace {

constexpr int kMany = 100'000, kFew = 100, kKeys = 90;
constexpr double kGoalMs = 8, kGoal = 1.2, kEndGoalMs = 1000;

class ListBench : public bench::ListPage {
  void TestBody() override {
    std::vector<double> many, few;
    for (int round = 0; round < 3; ++round) {  // they take turns, so that a busy machine slows both
      Fill(kMany), PressKeys(&many);
      Fill(kFew), PressKeys(&few);
    }
    const bench::Times times{bench::Median(many), bench::Median(few)};
    printf("list-ui: one arrow key %.2f ms (goal at most %g ms)\n", times.ours * 1e3, kGoalMs);
    Store(kMany);
    std::vector<double> ends;
    for (int round = 0; round < 3; ++round) ends.push_back(GoToOldest());
    printf("list-ui: the End key %.0f ms (goal at most %g ms)\n", bench::Median(ends) * 1e3, kEndGoalMs);
    bench::Report("list-ui", kGoal, times, 1e3, "ms");
  }
  double GoToOldest() {
    for (const entity::MailboxType type : {entity::kDeletedItems, entity::kInbox}) {
      page_->ShowMailbox(cache::GetMailboxByType(account_, type));
      const bool shown = test::RunUntil([&] { return (Count() > 0) == (type == entity::kInbox); }, 60'000);
      bench::Expect(shown, "Opening a folder");
    }
    page_->TakeFocus();
    return bench::Measure([this] {
      const auto is_there = [this] {
        const std::vector<cache::MailId> seen = page_->GetMailList()->GetVisibleMailIds();
        return std::ranges::count(seen, cache::MailId{account_, 1}) > 0;
      };
      test::act::Press(platform::kKeyEnd);
      bench::Expect(test::RunUntil(is_there, 60'000), "The oldest mail");
      PaintList();
    });
  }
  void PressKeys(std::vector<double>* seconds) {
    for (int i = 0; i < kKeys; ++i) {
      seconds->push_back(bench::Measure([this] {
        test::act::Press(platform::kKeyDown);
        PaintList();
      }));
    }
  }
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<ListBench>(argc, argv);
}
