/*
 * Writes log lines to an appended file, and starts a new file when the current one has grown too
 * big. A message passes the level check, becomes one line in FormatLine and goes out in a single
 * write. It goes to the log file, or to standard error while there is none; a fatal one goes to
 * standard error in any case and then aborts. Lines of web pages go to a second file and skip the
 * level check. StartLog sets both files up, and the atomics let threads log without a lock.
 */
#include "platform/base/log.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <mutex>

#include "platform/base/log_size.h"
#include "platform/base/time.h"

namespace platform {
namespace {

// A file that is not opened again keeps its number, so that nobody writes into a closed one.
struct LogFile {
  std::atomic<int> file = -1;
  std::atomic<int64_t> size = 0;  // about; other processes write, too
  std::string path;
  std::mutex lock;  // of who begins a new one
};
LogFile log_file, web_log_file;
std::atomic<int64_t> largest_size = 8 << 20;
std::atomic<LogLevel> least_level = LogLevel::kInfo;
std::atomic<int> verbose_level = 0;

int OpenLog(const std::string& path) {
  const int file = open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
  if (file < 0) fprintf(stderr, "%s: %s\n", path.c_str(), strerror(errno));
  return file;
}

// With an empty path or a failed open, `file` stays as it was; at -1 this means that WriteLog
// keeps using standard error.
void Start(LogFile* log, const std::string& path) {
  const int file = path.empty() ? -1 : OpenLog(path);
  if (file < 0) return;
  std::lock_guard guard(log->lock);
  struct stat status = {};
  log->size = fstat(file, &status) == 0 ? status.st_size : 0;
  log->path = path;
  // Stored last: writers look at `file` first, so size and path are in place before it can be
  // seen.
  log->file = file;
}

// Another process may have done so already: then the path leads to the new file.
void BeginNewFile(LogFile* log) {
  // Several threads may see the limit passed at once. The ones that waited here find the small new
  // file through fstat and leave at the size check below.
  std::lock_guard guard(log->lock);
  struct stat own = {}, present = {};
  if (fstat(log->file, &own) != 0 || !S_ISREG(own.st_mode)) return;
  log->size = own.st_size;
  if (own.st_size < largest_size) return;
  // The inode tells whether the path still leads to the file we hold. If not, another process has
  // already moved it, and a second rename would put the fresh file over the full ".old" one.
  const bool is_present = stat(log->path.c_str(), &present) == 0 && present.st_ino == own.st_ino;
  if (is_present && rename(log->path.c_str(), (log->path + ".old").c_str()) != 0) return;
  const int next = OpenLog(log->path);
  if (next < 0) return;
  // Puts the new file under the old number in one step, so a thread that has already read the
  // number still writes to an open file.
  dup3(next, log->file, O_CLOEXEC);
  close(next);
  log->size = fstat(log->file, &own) == 0 ? own.st_size : 0;
}

std::string FormatLine(std::string_view severity, std::string_view file, int line, std::string_view text) {
  static thread_local const pid_t thread = gettid();
  const CalendarTime now = ToLocal(NowMs());
  char prefix[256];
  // Without a slash rfind gives npos, and npos + 1 is 0, so the whole name stays.
  // "src/platform/base/log.cpp" becomes "log.cpp".
  file = file.substr(file.rfind('/') + 1);
  snprintf(prefix, sizeof prefix, "[%d:%d:%02d%02d/%02d%02d%02d:%lld:%.*s:%.*s(%d)] ", getpid(), thread, now.month,
           now.day, now.hour, now.minute, now.second, static_cast<long long>(TicksMs()),
           static_cast<int>(severity.size()), severity.data(), static_cast<int>(file.size()), file.data(), line);
  std::string result = prefix;
  // Control characters become spaces, so a text with line breaks still makes one line. Bytes from
  // 0x80 up are kept, which leaves UTF-8 whole.
  for (char c : text) result += static_cast<unsigned char>(c) < 0x20 || c == 0x7F ? ' ' : c;
  result += '\n';
  return result;
}

// One write for a line: other processes append to the same file.
void WriteTo(int file, const std::string& line) {
  if (file >= 0 && write(file, line.data(), line.size()) < 0) return;  // nowhere to tell it
}

void WriteTo(LogFile* log, const std::string& line) {
  WriteTo(log->file, line);
  // The sum is compared after the write, so the line that crosses the limit still lands in the old
  // file: at 8388608, a size of 8388600 and 20 more bytes start a new one.
  if (log->file >= 0 && (log->size += static_cast<int64_t>(line.size())) >= largest_size) BeginNewFile(log);
}

}  // namespace

void SetLargestLog(int64_t size) {
  largest_size = size;
}

void StartLog(const LogOptions& options) {
  least_level = options.least;
  verbose_level = options.verbose;
  Start(&log_file, options.file);
  Start(&web_log_file, options.web_file);
}

// Both conditions must hold. VLOG passes kInfo, so a least level above that silences verbose lines
// whatever their number.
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
  const bool has_file = log_file.file >= 0;
  if (has_file) WriteTo(&log_file, formatted);
  if (!has_file || level == LogLevel::kFatal) WriteTo(STDERR_FILENO, formatted);
  if (level == LogLevel::kFatal) abort();
}

void WriteWebLog(std::string_view text) {
  WriteTo(&web_log_file, FormatLine("INFO", "web", 0, text));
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
  // Formatting and writing may change errno. It is put back so that a log statement between a
  // failed call and its check does no harm.
  const int kept = errno;
  if (system_error_ != 0) {
    char buffer[256];
    text_ += ": ";
    // The returned pointer is what counts: this GNU form may return a fixed text and leave the
    // buffer untouched.
    text_ += strerror_r(system_error_, buffer, sizeof buffer);
  }
  WriteLog(level_, verbose_, file_, line_, text_);
  errno = kept;
}

}  // namespace platform
