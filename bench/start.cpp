// The client with three accounts of 50,000 mails each, against a bare Qt window: until its first window is painted,
// until the mails of the last folder stand there, and until the text of the one does that is clicked on at that moment.
// Links: storage Qt6::Widgets
#include "bench/profile.h"
#include "bench/support.h"
#include "bench/window_program.h"

namespace {

constexpr double kTextGoal = 1;  // seconds

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1) return bench::RunArgument(argc, argv);
  const bench::Profile profile;
  std::vector<double> painted, mails, text, bare;
  for (int i = 0; i < 15; ++i) {
    painted.push_back(
        bench::WindowProgram(bench::GetClientProgram(), nullptr, profile.log_file()).Await(bench::kPainted));
    bare.push_back(
        bench::WindowProgram(platform::GetProgramFile(), "bare", profile.output_file()).Await(bench::kPainted));
    const bench::WindowProgram watched(platform::GetProgramFile(), "--user", profile.output_file());
    mails.push_back(watched.Await(bench::kMailsStand));
    text.push_back(watched.Await(bench::kTextStands));
  }
  const double other = bench::Median(bare);
  bench::Report("start", 2.5, {bench::Median(painted), other}, 1000, "ms");
  bench::Report("start, mails", 3.5, {bench::Median(mails), other}, 1000, "ms");
  printf("start, text: %.2f s (goal at most %g s)\n", bench::Median(text), kTextGoal);
}
