// Until the first window is painted: the client with three accounts of 50,000 mails each against a bare Qt window.
// Links: storage Qt6::Widgets
#include "bench/profile.h"
#include "bench/support.h"
#include "bench/window_program.h"

int main(int argc, char** argv) {
  if (argc > 1) return bench::RunBareWindow(argc, argv);
  const bench::Profile profile;
  std::vector<double> ours, bare;
  for (int i = 0; i < 15; ++i) {
    ours.push_back(bench::WindowProgram(bench::GetClientProgram(), nullptr, profile.log_file()).start_seconds());
    const std::string output = profile.home() + "/bare.txt";
    bare.push_back(bench::WindowProgram(platform::GetProgramFile(), "bare", output).start_seconds());
  }
  bench::Report("start", 2.5, {bench::Median(ours), bench::Median(bare)}, 1000, "ms");
}
