#include "protocol/base/conversation_log.h"

#include <atomic>
#include <string>

#include "shared/utf8.h"

namespace mail {
namespace {

// "RCPT TO:<…@example.org>": where a mail goes may be the trouble; to whom is the user's business.
std::string HideNames(std::string_view line) {
  std::string text;
  for (size_t at = 0; at < line.size();) {
    const size_t end = std::min(line.find('@', at), line.size());
    text += line.substr(at, end - at);
    if (end < line.size()) text.replace(text.find_last_of(" <:(,;=") + 1, std::string::npos, "…@");
    at = end + 1;
  }
  return text;
}

// What is new stands at the end of many lists.
std::string Shorten(std::string_view line) {
  constexpr size_t kMost = 1000, kEnd = 300;
  if (line.size() <= kMost) return std::string(line);
  return std::string(line.substr(0, kMost - kEnd)) + " … (" + std::to_string(line.size()) + " bytes) … " +
         std::string(line.substr(line.size() - kEnd));
}

}  // namespace

void ConversationLog::Begin(const SessionInfo& info) {
  static std::atomic<int> last_number = 0;
  kind_ = info.kind();
  number_ = ++last_number;
  VLOG(kLevel) << ServerKindName(kind_) << ' ' << number_ << " - connects to " << info.host() << ':' << info.port()
               << " as " << info.user();
}

void ConversationLog::Write(char direction, std::string_view line) const {
  VLOG(kLevel) << ServerKindName(kind_) << ' ' << number_ << ' ' << direction << ' '
               << shared::ToValidUtf8(HideNames(Shorten(line)));
}

}  // namespace mail
