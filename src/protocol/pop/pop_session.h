#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "protocol/base/line_reader.h"
#include "protocol/base/session.h"
#include "protocol/pop/pop_operations.h"

namespace mail {

// The conversation with a POP3 server. Session thread.
class POPSession final : public Session {
 public:
  ErrorCode FetchList(std::vector<POPMessageEntry>* messages);
  ErrorCode Fetch(const POPMessageEntry& message, std::string* raw, const Progress& progress);
  ErrorCode Delete(const POPMessageEntry& message);
  ErrorCode Commit();  // ends the connection, by which the server deletes

 protected:
  ErrorCode Greet() override;
  ErrorCode LogIn() override;
  bool IsAlive() override;
  void SayGoodbye() override;
  void DidDisconnect() override;

 private:
  // refused: what "-ERR" means. secret: the end of the line.
  ErrorCode Command(const std::string& line, ErrorCode refused, std::string* answer = nullptr,
                    const std::string& secret = {});
  ErrorCode ReadAnswer(ErrorCode refused, std::string* answer);
  ErrorCode CommandWithLines(const std::string& line, ErrorCode refused,
                             const std::function<void(std::string_view line)>& take);
  ErrorCode AskCapabilities();
  ErrorCode Authenticate(bool* tried);
  ErrorCode ReadNumbers();  // of all messages
  // The number of a message in this connection; 0: it is gone.
  ErrorCode FindNumber(const POPMessageEntry& message, int32_t* number);

  std::unique_ptr<LineReader> reader_;
  std::string mechanisms_;
  bool offers_tls_ = false, takes_user_ = false;  // by CAPA
  bool asks_ = false;                             // the last answer was a step of a login
  std::string refusal_code_;                      // "IN-USE" of the last "-ERR"
  std::map<std::string, int32_t> numbers_;        // by UIDL
  bool knows_numbers_ = false;
  // Messages to be deleted, with the numbers that they once had: in this connection, and in earlier ones that broke
  // off, so that the server has kept them.
  std::map<std::string, int32_t> marked_, lost_marks_;
};

}  // namespace mail
