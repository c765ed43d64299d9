// Resident memory after the start, without the browser engine: three accounts of 50,000 mails against a bare Qt window.
// Links: storage Qt6::Widgets
#include <sstream>

#include "bench/profile.h"
#include "bench/support.h"
#include "bench/window_program.h"
#include "platform/base/ascii.h"

namespace {

struct Memory {
  double all = 0, engine = 0;  // bytes; engine: of `all`, the files of the browser engine
};

Memory GetResidentMemory(int process) {
  Memory memory;
  bool is_engine = false;
  std::istringstream lines(platform::ReadFile("/proc/" + std::to_string(process) + "/smaps", 1 << 24).value_or(""));
  for (std::string line; std::getline(lines, line);) {
    if (line.starts_with("Rss:")) {
      const double size = atof(line.c_str() + 4) * 1024;
      memory.all += size;
      if (is_engine) memory.engine += size;
    } else if (line.find('-') < line.find(' ')) {  // a range of addresses: the next mapping
      is_engine = platform::ToLowerAscii(line).find("webengine") != line.npos;
    }
  }
  return memory;
}

Memory Measure(const bench::WindowProgram& program) {
  sleep(4);  // what starts behind the first window has started
  return GetResidentMemory(program.process());
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1) return bench::RunBareWindow(argc, argv);
  const bench::Profile profile;
  const Memory ours = Measure({bench::GetClientProgram(), nullptr, profile.log_file()});
  const Memory bare = Measure({platform::GetProgramFile(), "bare", profile.home() + "/bare.txt"});
  printf("With the browser engine, which waits for its first page: %.1f MB\n", ours.all / 1e6);
  bench::Report("memory", 2.5, {ours.all - ours.engine, bare.all}, 1e-6, "MB");
}
