// Resident memory with three accounts of 50,000 mails: after the start against a bare Qt window, and after 200 mails
// were read against that after 20. The processes of the browser engine have a line of their own.
// Links: storage test_support Qt6::Widgets
#include "bench/profile.h"
#include "bench/support.h"
#include "bench/window_program.h"
#include "tests/platform/web/renderers.h"

namespace {

struct Memory {
  double program = 0, engine = 0;  // bytes
};

double Read(int process, const std::string& field) {
  const std::string text = test::ReadText("/proc/" + std::to_string(process) + "/smaps_rollup");
  const size_t found = text.find(field);
  return found == text.npos ? 0 : atof(text.c_str() + found + field.size()) * 1024;
}

bool IsBelow(int process, int ancestor) {
  while (process > 1 && process != ancestor) process = test::GetParent(process);
  return process == ancestor;
}

Memory Measure(const bench::WindowProgram& program) {
  sleep(4);  // what starts behind the first window has started
  Memory memory{.program = Read(program.process(), "\nRss:")};
  bench::Expect(memory.program > 0, "Running until it is measured");
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    const int process = atoi(entry.path().filename().c_str());
    if (process == program.process() || !IsBelow(process, program.process())) continue;
    memory.engine += Read(process, "\nPss:");  // they share much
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
    return Measure(started);
  };
  start(bench::GetClientProgram(), nullptr, profile.log_file());  // the first start tells what is new
  const Memory ours = start(bench::GetClientProgram(), nullptr, profile.log_file());
  const Memory bare = start(platform::GetProgramFile(), "bare", profile.output_file());

  const bench::WindowProgram reader(platform::GetProgramFile(), "--user", profile.output_file());
  reader.Await(bench::kFewRead);
  const Memory few = Measure(reader);
  reader.Await(bench::kManyRead);
  const Memory many = Measure(reader);

  bench::Report("memory", 2.5, {ours.program, bare.program}, 1e-6, "MB");
  bench::Report("memory, 200 mails read", 1.1, {many.program + many.engine, few.program + few.engine}, 1e-6, "MB");
  printf("memory of the browser engine's processes: %.1f MB after the start, %.1f MB after 20 mails, %.1f after 200\n",
         ours.engine * 1e-6, few.engine * 1e-6, many.engine * 1e-6);
}
