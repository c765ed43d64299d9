#include "platform/base/log.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include <atomic>

#include "platform/base/time.h"

namespace platform {
namespace {

std::atomic<int> log_file = STDERR_FILENO, web_log_file = -1;
std::atomic<LogLevel> least_level = LogLevel::kInfo;
std::atomic<int> verbose_level = 0;

int OpenLog(const std::string& path) {
  const int file = open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
  if (file < 0) fprintf(stderr, "%s: %s\n", path.c_str(), strerror(errno));
  return file;
}

std::string FormatLine(std::string_view severity, std::string_view file, int line, std::string_view text) {
  static thread_local const pid_t thread = gettid();
  const CalendarTime now = ToLocal(NowMs());
  char prefix[256];
  file = file.substr(file.rfind('/') + 1);
  snprintf(prefix, sizeof prefix, "[%d:%d:%02d%02d/%02d%02d%02d:%lld:%.*s:%.*s(%d)] ", getpid(), thread, now.month,
           now.day, now.hour, now.minute, now.second, static_cast<long long>(TicksMs()),
           static_cast<int>(severity.size()), severity.data(), static_cast<int>(file.size()), file.data(), line);
  std::string result = prefix;
  for (char c : text) result += static_cast<unsigned char>(c) < 0x20 || c == 0x7F ? ' ' : c;
  result += '\n';
  return result;
}

// One write for a line: other processes append to the same file.
void WriteTo(int file, const std::string& line) {
  if (file >= 0 && write(file, line.data(), line.size()) < 0) return;  // nowhere to tell it
}

}  // namespace

void StartLog(const LogOptions& options) {
  least_level = options.least;
  verbose_level = options.verbose;
  if (!options.file.empty()) {
    if (const int file = OpenLog(options.file); file >= 0) log_file = file;
  }
  if (!options.web_file.empty()) web_log_file = OpenLog(options.web_file);
}

bool IsLogOn(LogLevel level, int verbose) {
  return level >= least_level.load(std::memory_order_relaxed) &&
         verbose <= verbose_level.load(std::memory_order_relaxed);
}

void WriteLog(LogLevel level, int verbose, std::string_view file, int line, std::string_view text) {
  if (!IsLogOn(level, verbose)) return;
  static constexpr std::string_view kNames[] = {"INFO", "WARNING", "ERROR", "FATAL"};
  const std::string severity =
      verbose > 0 ? "VERBOSE" + std::to_string(verbose) : std::string(kNames[static_cast<int>(level)]);
  const std::string formatted = FormatLine(severity, file, line, text);
  WriteTo(log_file, formatted);
  if (level == LogLevel::kFatal) {
    if (log_file != STDERR_FILENO) WriteTo(STDERR_FILENO, formatted);
    abort();
  }
}

void WriteWebLog(std::string_view text) {
  WriteTo(web_log_file, FormatLine("INFO", "web", 0, text));
}

void LogLine::AddDouble(double value) {
  char text[32];
  snprintf(text, sizeof text, "%g", value);
  text_ += text;
}

void LogLine::AddPointer(const void* value) {
  char text[32];
  snprintf(text, sizeof text, "%p", value);
  text_ += text;
}

LogLine::~LogLine() {
  const int kept = errno;
  if (system_error_ != 0) {
    char buffer[256];
    text_ += ": ";
    text_ += strerror_r(system_error_, buffer, sizeof buffer);
  }
  WriteLog(level_, verbose_, file_, line_, text_);
  errno = kept;
}

}  // namespace platform
