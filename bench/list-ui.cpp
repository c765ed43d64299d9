// One arrow key in the mail list, until all is painted: in a list of 100,000 conversations, and in one of 100.
// Links: window_support
#include "bench/list_page.h"
#include "bench/support.h"

namespace {

constexpr int kMany = 100'000, kFew = 100, kKeys = 90;
constexpr double kGoalMs = 8, kGoal = 1.2;

class ListBench : public bench::ListPage {
  void TestBody() override {
    std::vector<double> many, few;
    for (int round = 0; round < 3; ++round) {  // they take turns, so that a busy machine slows both
      Fill(kMany), PressKeys(&many);
      Fill(kFew), PressKeys(&few);
    }
    const bench::Times times{bench::Median(many), bench::Median(few)};
    printf("list-ui: one arrow key %.2f ms (goal at most %g ms)\n", times.ours * 1e3, kGoalMs);
    bench::Report("list-ui", kGoal, times, 1e3, "ms");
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
