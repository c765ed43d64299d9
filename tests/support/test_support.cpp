#include "tests/support/test_support.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <iterator>

#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "platform/base/timer.h"

// libdbus keeps one buffer for ever, fontconfig its settings, and two of Qt's plugins may end before a desktop portal
// has answered their first question.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
  return "leak:libdbus-1\nleak:libfontconfig\nleak:libqxdgdesktopportal\nleak:libqxcb";
}

// It takes a thread's variables of a loaded library for preceded by their size when they lie right behind the begin of
// a page, and the search for leaks then reads where nothing is. They are found without it.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "intercept_tls_get_addr=0";
}

namespace test {

TemporaryFolder::TemporaryFolder() {
  path_ = (std::filesystem::temp_directory_path() / "quorvane-test-XXXXXX").string();
  if (!mkdtemp(path_.data())) abort();
}

TemporaryFolder::~TemporaryFolder() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

Environment::Values Environment::Put(const Values& values) {
  Values before;
  for (const auto& [name, value] : values) {
    const char* const old = getenv(name.c_str());
    before[name] = old ? std::optional<std::string>(old) : std::nullopt;
    value ? setenv(name.c_str(), value->c_str(), 1) : unsetenv(name.c_str());
  }
  return before;
}

std::string DataFile(const std::string& name) {
  const char* folder = getenv("TEST_DATA");
  return std::string(folder ? folder : "data") + "/" + name;
}

std::string ReadText(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

void WriteText(const std::string& path, const std::string& text) {
  // Without a buffer, since tests write thousands of files.
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  ASSERT_GE(file, 0) << path;
  size_t written = 0;
  for (ssize_t more = 1; more > 0; written += std::max<ssize_t>(more, 0)) {
    more = write(file, text.data() + written, text.size() - written);
  }
  EXPECT_EQ(written, text.size()) << path;
  EXPECT_EQ(close(file), 0) << path;
}

bool RunUntil(const std::function<bool()>& done, int ms) {
  // Who has ten seconds and more waits for what has to come, and only a failure ends that by the time. Beside seven
  // other tests, a slow disk alone holds everything up for half of them.
  constexpr int kPatienceMs = 10'000;
  const int64_t end = platform::TicksMs() + ms + (ms >= kPatienceMs ? kPatienceMs : 0);
  while (!done()) {
    if (platform::TicksMs() > end) return false;
    platform::RunLoop loop;
    platform::Timer timer;
    timer.Start(2, [&] { loop.Quit(); });
    loop.Run();
  }
  return true;
}

}  // namespace test
