#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

namespace platform {

enum class LogLevel { kInfo, kWarning, kError, kFatal };  // numbers of the switch "log-level"

struct LogOptions {
  std::string file;      // appended to
  std::string web_file;  // lines of web pages
  LogLevel least = LogLevel::kInfo;
  int verbose = 0;
};
void StartLog(const LogOptions& options);  // once; earlier lines go to standard error
void WriteLog(LogLevel level, int verbose, std::string_view file, int line, std::string_view text);
void WriteWebLog(std::string_view text);

bool IsLogOn(LogLevel level, int verbose);

// One line that is being written; see the macros below.
class LogLine {
 public:
  LogLine(LogLevel level, int verbose, const char* file, int line, int system_error = 0)
      : level_(level), verbose_(verbose), file_(file), line_(line), system_error_(system_error) {}
  ~LogLine();

  template <class T>
  LogLine& operator<<(const T& value) {
    if constexpr (std::is_convertible_v<const T&, std::string_view>) {
      text_ += std::string_view(value);
    } else if constexpr (std::is_same_v<T, bool>) {
      text_ += value ? "true" : "false";
    } else if constexpr (std::is_same_v<T, char>) {
      text_ += value;
    } else if constexpr (std::is_integral_v<T>) {
      text_ += std::to_string(value);
    } else if constexpr (std::is_enum_v<T>) {
      text_ += std::to_string(static_cast<int64_t>(value));
    } else if constexpr (std::is_floating_point_v<T>) {
      AddDouble(value);
    } else if constexpr (std::is_pointer_v<T>) {
      AddPointer(value);
    } else {
      text_ += ToText(value);  // found beside the type
    }
    return *this;
  }

 private:
  void AddDouble(double value);
  void AddPointer(const void* value);

  const LogLevel level_;
  const int verbose_;
  const char* const file_;
  const int line_, system_error_;
  std::string text_;
};

namespace internal {
constexpr LogLevel kLogINFO = LogLevel::kInfo, kLogWARNING = LogLevel::kWarning, kLogERROR = LogLevel::kError,
                   kLogFATAL = LogLevel::kFatal;
struct Ignored {
  void operator&(const LogLine&) {}
};
}  // namespace internal

}  // namespace platform

// LOG(ERROR) << "Create T" << index << " failed";   INFO, WARNING, ERROR, FATAL (ends the process)
// PLOG(ERROR) << …;  adds the text of errno         VLOG(2) << …;  with "v" at 2 or more;  VLOG_IS_ON(2)
// Takes texts, numbers, bools, pointers, and every type that has a `std::string ToText(const T&)` beside it.
#define PLATFORM_LOG_IF(on, ...) !(on) ? (void)0 : platform::internal::Ignored() & platform::LogLine(__VA_ARGS__)
#define LOG(severity)                                                                                              \
  PLATFORM_LOG_IF(platform::IsLogOn(platform::internal::kLog##severity, 0), platform::internal::kLog##severity, 0, \
                  __FILE__, __LINE__)
#define PLOG(severity)                                                                                             \
  PLATFORM_LOG_IF(platform::IsLogOn(platform::internal::kLog##severity, 0), platform::internal::kLog##severity, 0, \
                  __FILE__, __LINE__, errno)
#define VLOG_IS_ON(level) platform::IsLogOn(platform::LogLevel::kInfo, level)
#define VLOG(level) PLATFORM_LOG_IF(VLOG_IS_ON(level), platform::LogLevel::kInfo, level, __FILE__, __LINE__)
