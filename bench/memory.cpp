// Resident memory after the start, before a mail is read: three accounts of 50,000 mails against a bare Qt window.
// Links: storage Qt6::Widgets
#include "bench/profile.h"
#include "bench/support.h"
#include "bench/window_program.h"

namespace {

// In bytes.
double Measure(const bench::WindowProgram& program) {
  sleep(4);  // what starts behind the first window has started
  const std::string file = "/proc/" + std::to_string(program.process()) + "/smaps_rollup";
  const std::string text = platform::ReadFile(file, 1 << 16).value_or("");
  const size_t found = text.find("Rss:");
  if (found != std::string::npos) return atof(text.c_str() + found + 4) * 1024;
  fprintf(stderr, "A program has ended before it was measured\n");
  exit(1);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1) return bench::RunBareWindow(argc, argv);
  const bench::Profile profile;
  Measure({bench::GetClientProgram(), nullptr, profile.log_file()});  // the first start tells what is new
  const double ours = Measure({bench::GetClientProgram(), nullptr, profile.log_file()});
  const double bare = Measure({platform::GetProgramFile(), "bare", profile.home() + "/bare.txt"});
  bench::Report("memory", 2.5, {ours, bare}, 1e-6, "MB");
}
