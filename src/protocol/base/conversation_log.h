#pragma once

#include <string_view>

#include "platform/base/log.h"
#include "protocol/base/session_info.h"

namespace mail {

// What is said over one connection to a mail server, for the log with --v=3:
//   IMAP 7 - connects to imap.example.org:993 as anna@example.org
//   IMAP 7 > Q3 SELECT "INBOX"
//   IMAP 7 < * 12 EXISTS
// Users send their log to others, so nobody hands it a password, a token or the text of a mail. Session thread.
class ConversationLog {
 public:
  static bool IsOn() { return VLOG_IS_ON(kLevel); }

  void Begin(const SessionInfo& info);  // of another connection, which gets a number of its own
  void Note(std::string_view what) const { Write('-', what); }
  void Said(std::string_view line) const { Write('>', line); }
  void Heard(std::string_view line) const { Write('<', line); }

 private:
  static constexpr int kLevel = 3;
  void Write(char direction, std::string_view line) const;

  ServerKind kind_ = ServerKind::IMAP;
  int number_ = 0;
};

}  // namespace mail
