// Resident memory with three accounts of 50,000 mails: after the start against a bare Qt window, and after 200 mails
// were read against that after 20. The processes of the browser engine have a line of their own.
// Links: storage Qt6::Widgets
#include <filesystem>

#include "bench/profile.h"
#include "bench/support.h"
#include "bench/window_program.h"

namespace {

struct Memory {
  double program = 0, engine = 0;  // bytes
};

// A number that a file about the process has behind this name; 0 without one.
double Read(int process, const char* file, const std::string& name) {
  const std::string path = "/proc/" + std::to_string(process) + "/" + file;
  const std::string text = platform::ReadFile(path, 1 << 16).value_or("");
  const size_t found = text.find("\n" + name + ":");
  return found == text.npos ? 0 : atof(text.c_str() + found + name.size() + 2);
}

bool IsBelow(int process, int ancestor) {
  while (process > 1 && process != ancestor) process = static_cast<int>(Read(process, "status", "PPid"));
  return process == ancestor;
}

// The program has the engine's library loaded, too. So of the engine's processes only what is their own counts: how
// much of a file's pages falls to each depends on who else on this computer has it open.
Memory Measure(const bench::WindowProgram& program, int rest) {
  sleep(rest);
  Memory memory{.program = 1024 * Read(program.process(), "smaps_rollup", "Rss")};
  bench::Expect(memory.program > 0, "Running until it is measured");
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    const int process = atoi(entry.path().filename().c_str());
    if (process == program.process() || !IsBelow(process, program.process())) continue;
    memory.engine += 1024 * (Read(process, "smaps_rollup", "Pss_Anon") + Read(process, "smaps_rollup", "Pss_Shmem"));
  }
  return memory;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1) return bench::RunArgument(argc, argv);
  const bench::Profile profile;
  const auto start = [](const std::string& program, const char* argument, const std::string& file) {
    const bench::WindowProgram started(program, argument, file);
    started.Await(bench::kPainted);
    return Measure(started, 4);  // what starts behind the first window has started
  };
  start(bench::GetClientProgram(), nullptr, profile.log_file());  // the first start tells what is new
  const Memory ours = start(bench::GetClientProgram(), nullptr, profile.log_file());
  const Memory bare = start(platform::GetProgramFile(), "bare", profile.output_file());

  const bench::WindowProgram reader(platform::GetProgramFile(), "--user", profile.output_file());
  constexpr int kRest = 20;  // the engine clears away what mails have left behind when nobody reads
  reader.Await(bench::kFewRead);
  const Memory few = Measure(reader, kRest);
  reader.Await(bench::kManyRead);
  const Memory many = Measure(reader, kRest);

  bench::Report("memory", 2.5, {ours.program, bare.program}, 1e-6, "MB");
  bench::Report("memory, 200 mails read", 1.1, {many.program + many.engine, few.program + few.engine}, 1e-6, "MB");
  printf("memory of the browser engine's processes: %.1f MB after the start, %.1f MB after 20 mails, %.1f after 200\n",
         ours.engine * 1e-6, few.engine * 1e-6, many.engine * 1e-6);
}
