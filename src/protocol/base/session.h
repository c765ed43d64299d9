#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/sockets/blocking_stream.h"
#include "protocol/base/conversation_log.h"
#include "protocol/base/error_code.h"
#include "protocol/base/session_info.h"

namespace mail {

// One connection to one server, logged in. Base of the three protocols; on its own thread but for Cancel and Interrupt.
class Session {
 public:
  Session();
  virtual ~Session();
  Session(const Session&) = delete;

  // Ready to work as `info` says. fresh: never on the old connection.
  ErrorCode Open(SessionInfoPtr info, bool fresh);
  void Close();  // LOGOUT or QUIT, then the connection
  // Any thread: cuts the connection, also while it is being made; until Recover nothing goes any more.
  void Cancel();
  // Any thread: cuts the connection, but Open makes a new one.
  void Interrupt();
  // Any thread: what merely waits for news ends, and the connection stays. The operation calls GoOnLater, and is run
  // again.
  void MakeWay();
  bool makes_way() const;
  void GoOnLater();
  bool goes_on_later() const;
  void Recover();  // after an operation: ready for the next one, whatever happened to this one
  bool cancelled() const;
  bool interrupted() const;
  const std::string& server_text() const { return server_text_; }  // of the last refusal
  bool is_connected() const { return stream_ != nullptr; }
  bool is_new() const { return is_new_; }  // the last Open has logged in, and not merely found the old connection
  // The last Open failed because the server took the connection and hung up before the login. Some have no other way to
  // say that there are too many.
  bool turned_away() const { return turned_away_; }

 protected:
  virtual ErrorCode Greet() = 0;  // greeting, capabilities, STARTTLS
  virtual ErrorCode LogIn() = 0;
  virtual bool IsAlive() = 0;  // by asking the server
  virtual void SayGoodbye() = 0;
  virtual void DidDisconnect() {}  // forget what was known of the connection

  // The table of refused logins. code: "AUTHENTICATIONFAILED", "535 5.7.8" or "".
  ErrorCode ClassifyRefusal(std::string_view code, std::string_view text) const;
  platform::BlockingStream* stream() { return stream_.get(); }
  const SessionInfo& info() const { return *info_; }
  bool encrypted() const { return encrypted_; }
  const std::string& access_token() const { return access_token_; }
  ErrorCode StartTls();    // the handshake; nothing that came before it may be left
  ErrorCode Disconnect();  // at once. Connection
  ErrorCode Reopen() { return Open(info_, true); }
  void SetServerText(std::string_view text);

  // Sends a line. secret: its end, which nobody may read in the log.
  ErrorCode Say(const std::string& line, const std::string& secret = {});
  // Some servers repeat what they refuse. Takes it out of their answer, which the log and the user get to see.
  void RemoveSecret(std::string* refusal) const;
  void RememberSecret(std::string_view said);
  // is_answer false: the protocol does not know such a line. After the login it may belong to a mail.
  void LogHeard(std::string_view line, bool is_answer) const;
  const ConversationLog& log() const { return log_; }

 private:
  bool MayBeGone();  // after a rest, or when something came that nobody asked for
  ErrorCode Connect();
  ErrorCode ConnectAndLogIn();
  ErrorCode GetAccessToken(const std::string& refused);
  std::shared_ptr<platform::Canceller> GetCanceller();  // of the next connection

  std::unique_ptr<platform::BlockingStream> stream_;
  SessionInfoPtr info_;
  std::string server_text_, access_token_;
  std::string secret_;  // the beginning of the last line that had one
  ConversationLog log_;
  bool encrypted_ = false, has_login_ = false, turned_away_ = false, is_new_ = false;
  platform::BlockingStream::Result end_ = platform::BlockingStream::Result::Ok;  // of the last connection
  int64_t rests_since_ = 0;                                                      // ticks

  mutable std::mutex lock_;  // guards this group
  std::shared_ptr<platform::Canceller> canceller_;
  bool cancelled_ = false, interrupted_ = false, makes_way_ = false, goes_on_later_ = false;
};

// A name or word with one could begin a command of its own.
bool HasControlCharacter(std::string_view text);

}  // namespace mail
