/*
 * Speaks POP3 over one connection: Greet and LogIn open it, then messages are listed, fetched and
 * deleted. Command sends a line and ReadAnswer sorts the reply; CommandWithLines also reads the
 * lines that follow. Message numbers hold for one connection only, so FindNumber looks them up by
 * UIDL. Deletions are mere marks until the server accepts QUIT: marked_ has those of this
 * connection, lost_marks_ those of broken ones, which Commit sets again.
 */
#include "protocol/pop/pop_session.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>

#include "platform/base/ascii.h"
#include "protocol/base/sasl_login.h"
#include "shared/text.h"

namespace mail {
namespace {

// Of a list, or of a line.
constexpr size_t kMostBytes = 64 << 20;
constexpr uint64_t kLongestMessage = uint64_t{1} << 30;

// Gives 0 for text that does not begin with a digit and for a number beyond 32 bits, as from_chars
// then leaves the variable alone.
uint32_t ReadNumber(std::string_view text) {
  uint32_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// "3 xk7a": the number of a message and what is told of it.
std::pair<int32_t, std::string_view> SplitEntry(std::string_view line) {
  const size_t blank = std::min(line.find(' '), line.size());
  return {static_cast<int32_t>(ReadNumber(line.substr(0, blank))), shared::TrimAscii(line.substr(blank))};
}

}  // namespace

void POPSession::DidDisconnect() {
  reader_.reset();
  knows_numbers_ = false;
  mechanisms_.clear();
  numbers_.clear();
  // A server forgets its marks when the connection ends without QUIT, so they are kept for Commit.
  // After an accepted QUIT marked_ is already empty.
  lost_marks_.merge(marked_);
  marked_.clear();
}

ErrorCode POPSession::ReadAnswer(ErrorCode refused, std::string* answer) {
  std::string line;
  if (!reader_ || !reader_->ReadLine(&line)) return Disconnect();
  const bool accepts = line.starts_with("+OK"), refuses = line.starts_with("-ERR");
  // Comes before the line is logged or kept as the server's text, since a server may repeat the
  // secret in it.
  if (refuses) RemoveSecret(&line);
  asks_ = !accepts && line.starts_with('+');  // a step of a login
  LogHeard(asks_ ? "+ …" : line, accepts || refuses || asks_);
  std::string_view text = line;
  text = shared::TrimAscii(text.substr(std::min(text.find(' '), text.size())));
  if (accepts || asks_) {
    if (answer) *answer = text;
    return ErrorCode::None;
  }
  if (!refuses) {
    Disconnect();
    return ErrorCode::Parse;
  }
  refusal_code_.clear();
  // "-ERR [AUTH] Wrong password" leaves "AUTH" as the code, for ClassifyRefusal, and "Wrong
  // password" as the server's text.
  if (const size_t end = text.find(']'); text.starts_with('[') && end != text.npos) {
    refusal_code_ = text.substr(1, end - 1);
    text = shared::TrimAscii(text.substr(end + 1));
  }
  SetServerText(text);
  return refused;
}

ErrorCode POPSession::Command(const std::string& line, ErrorCode refused, std::string* answer,
                              const std::string& secret) {
  const ErrorCode code = Say(line, secret);
  return code == ErrorCode::None ? ReadAnswer(refused, answer) : code;
}

ErrorCode POPSession::CommandWithLines(const std::string& line, ErrorCode refused,
                                       const std::function<void(std::string_view line)>& take) {
  const ErrorCode code = Command(line, refused);
  if (code != ErrorCode::None) return code;
  std::string text;
  const bool read = reader_->ReadData([&](std::string_view piece) {
    text += piece;
    return text.size() <= kMostBytes;
  });
  // Also when there were too many bytes: the rest of the list would be read as the answer to the
  // next command.
  if (!read) return Disconnect();
  log().Heard(text);
  // take gets a view into text and must copy what it keeps. Without a line end at the end, min
  // gives the size and the loop stops.
  for (size_t at = 0; at < text.size(); at = std::min(text.find('\n', at), text.size()) + 1) {
    take(shared::TrimAscii(std::string_view(text).substr(at, text.find('\n', at) - at)));
  }
  return ErrorCode::None;
}

ErrorCode POPSession::Greet() {
  const auto make_reader = [this] {
    reader_ = std::make_unique<LineReader>([this](char* buffer, size_t size) { return stream()->Read(buffer, size); });
  };
  make_reader();
  ErrorCode code = ReadAnswer(ErrorCode::Connection, nullptr);
  if (code == ErrorCode::None) code = AskCapabilities();
  if (code != ErrorCode::None || info().connection() != entity::ConnectionSecurity::StartTLS) return code;
  // Whether it is announced or not: some servers have no CAPA.
  code = Command("STLS", ErrorCode::TLSNotAvailable);
  if (code != ErrorCode::None) return code;
  // What came in the clear must not count as said under TLS.
  if (reader_->HasBuffered()) return ErrorCode::TLSNotAvailable;
  if (code = StartTls(); code != ErrorCode::None) return code;
  // Reader and capabilities are made anew: what was told in the clear does not count under TLS,
  // where a server may offer other mechanisms.
  make_reader();
  return AskCapabilities();
}

ErrorCode POPSession::AskCapabilities() {
  mechanisms_.clear();
  offers_tls_ = takes_user_ = false;
  const ErrorCode code = CommandWithLines("CAPA", ErrorCode::System, [this](std::string_view line) {
    offers_tls_ |= platform::EqualsIgnoringCase(line, "STLS");
    takes_user_ |= platform::EqualsIgnoringCase(line, "USER");
    constexpr std::string_view kSasl = "SASL ";
    if (platform::EqualsIgnoringCase(line.substr(0, kSasl.size()), kSasl)) mechanisms_ = line.substr(kSasl.size());
  });
  return code == ErrorCode::System ? ErrorCode::None : code;  // it has none to tell
}

ErrorCode POPSession::LogIn() {
  bool tried = false;
  refusal_code_.clear();
  ErrorCode code = Authenticate(&tried);
  if (!tried && !info().uses_oauth()) {
    code = Command("USER " + info().user(), ErrorCode::Authentication);
    // A server may refuse USER in the clear and announce only STLS. Then the name is not wrong,
    // but TLS is missing.
    const bool wants_tls = !encrypted() && offers_tls_ && !takes_user_;
    if (code == ErrorCode::Authentication && wants_tls) return ErrorCode::TLSNotAvailable;
    if (code == ErrorCode::None) code = Command("PASS ", ErrorCode::Authentication, nullptr, info().password());
  }
  if (code != ErrorCode::Authentication) return code;
  code = ClassifyRefusal(refusal_code_, server_text());
  return code == ErrorCode::Authentication && info().uses_oauth() && tried ? ErrorCode::LoginAgain : code;
}

ErrorCode POPSession::Authenticate(bool* tried) {
  constexpr int kMostSteps = 20;
  SaslLogin login(info(), access_token());
  std::string mechanism;
  std::optional<std::string> first;
  *tried = login.Start(mechanisms_, encrypted(), &mechanism, &first);
  if (!*tried) return ErrorCode::Authentication;
  // Longer lines are refused, so that what does not fit is said when the server asks.
  constexpr size_t kLongestLine = 250;
  std::string line = "AUTH " + mechanism, secret;
  // "AUTH PLAIN" has 10 characters, so up to 239 fit behind it and a blank. An empty first answer
  // is sent as "=", or it would look like none.
  if (first && line.size() + 1 + first->size() <= kLongestLine) {
    line += " ";
    secret = first->empty() ? "=" : *first;
    first.reset();
  }
  for (int step = 0; step < kMostSteps; ++step) {
    std::string challenge;
    const ErrorCode code = Command(line, ErrorCode::Authentication, &challenge, secret);
    // ReadAnswer returns None for "+OK" and for a challenge alike; asks_ tells them apart.
    if (code != ErrorCode::None || !asks_) return code;
    line.clear();
    if (first) {
      secret = *std::exchange(first, std::nullopt);
    } else if (!login.Step(challenge, &secret)) {
      // This cancels the login. The loop goes on, because the server still answers it.
      secret = "*";
    }
  }
  return ErrorCode::Parse;
}

bool POPSession::IsAlive() {
  return Command("NOOP", ErrorCode::Connection) == ErrorCode::None;
}

void POPSession::SayGoodbye() {
  // If QUIT fails, the marks stay for DidDisconnect to move to lost_marks_.
  if (Command("QUIT", ErrorCode::Delete) == ErrorCode::None) marked_.clear();
}

ErrorCode POPSession::FetchList(std::vector<POPMessageEntry>* messages) {
  ErrorCode code = ReadNumbers();
  std::unordered_map<int32_t, uint32_t> sizes;
  if (code == ErrorCode::None) {
    code = CommandWithLines("LIST", ErrorCode::FetchMessageList, [&](std::string_view line) {
      const auto [number, size] = SplitEntry(line);
      sizes[number] = ReadNumber(size);
    });
  }
  if (code != ErrorCode::None) return code;
  // A number that LIST did not tell gets the size 0. The sorting is needed because numbers_ is
  // keyed by UIDL.
  for (const auto& [uidl, number] : numbers_) messages->push_back({number, sizes[number], uidl});
  std::ranges::sort(*messages, {}, &POPMessageEntry::index);
  return ErrorCode::None;
}

ErrorCode POPSession::ReadNumbers() {
  numbers_.clear();
  const ErrorCode code = CommandWithLines("UIDL", ErrorCode::FetchMessageList, [this](std::string_view line) {
    const auto [number, uidl] = SplitEntry(line);
    // Numbers beyond 31 bits are dropped too, as the cast has made them negative.
    if (number > 0 && !uidl.empty()) numbers_.emplace(uidl, number);
  });
  knows_numbers_ = code == ErrorCode::None;
  return code;
}

// Success with the number 0 means that the message is gone: Fetch makes an error of it, while
// Delete has nothing left to do.
ErrorCode POPSession::FindNumber(const POPMessageEntry& message, int32_t* number) {
  *number = 0;
  if (!knows_numbers_) {
    // Mostly nothing has changed, and one answer is enough.
    std::string answer;
    const ErrorCode code = Command("UIDL " + std::to_string(message.index), ErrorCode::FetchMessageList, &answer);
    // Message 3 with the UIDL "xk7a" needs exactly "3 xk7a": the number may stem from an earlier
    // connection and mean another message now.
    if (code == ErrorCode::None && SplitEntry(answer) == std::pair(message.index, std::string_view(message.uidl))) {
      *number = message.index;
      return code;
    }
    // After a refusal the message may still have another number, so the whole list is read. After
    // a lost connection or an unreadable answer there is nobody to ask.
    const ErrorCode read = code == ErrorCode::Connection || code == ErrorCode::Parse ? code : ReadNumbers();
    if (read != ErrorCode::None) return read;
  }
  if (const auto found = numbers_.find(message.uidl); found != numbers_.end()) *number = found->second;
  return ErrorCode::None;
}

ErrorCode POPSession::Fetch(const POPMessageEntry& message, std::string* raw, const Progress& progress) {
  int32_t number = 0;
  ErrorCode code = FindNumber(message, &number);
  if (code == ErrorCode::None && number == 0) code = ErrorCode::Fetch;
  if (code == ErrorCode::None) code = Command("RETR " + std::to_string(number), ErrorCode::Fetch);
  if (code != ErrorCode::None) return code;
  raw->reserve(std::min<size_t>(message.size + 4096, kMostBytes));  // the server may not have meant what it said
  const bool complete = reader_->ReadData([&](std::string_view piece) {
    *raw += piece;
    progress(raw->size(), message.size);
    return raw->size() <= kLongestMessage;
  });
  if (complete) log().Heard("(" + std::to_string(raw->size()) + " bytes)");
  // The rest of a message that is too long would still arrive, so the connection is given up. raw
  // then holds only a part.
  return complete ? ErrorCode::None : Disconnect();
}

ErrorCode POPSession::Delete(const POPMessageEntry& message) {
  if (marked_.contains(message.uidl)) return ErrorCode::None;
  int32_t number = 0;
  ErrorCode code = FindNumber(message, &number);
  if (code != ErrorCode::None || number == 0) return code;  // gone already
  code = Command("DELE " + std::to_string(number), ErrorCode::Delete);
  // Marking does not renumber the other messages, so numbers_ stays valid for the next deletion.
  if (code == ErrorCode::None) marked_.emplace(message.uidl, message.index);
  return code;
}

// Without its "+OK" the server has kept all messages of this connection.
ErrorCode POPSession::Commit() {
  bool marked_all = true;
  // Walks over a copy, because the loop erases from lost_marks_, and a connection lost in Delete
  // can add to it.
  for (const auto& [uidl, index] : std::map(lost_marks_)) {
    const bool marked = Delete({.index = index, .uidl = uidl}) == ErrorCode::None;
    if (marked) lost_marks_.erase(uidl);
    marked_all = marked_all && marked;
  }
  const bool ended = Command("QUIT", ErrorCode::Delete) == ErrorCode::None;
  // Has to come before Disconnect, or DidDisconnect would keep deletions that are already done.
  if (ended) marked_.clear();
  Disconnect();
  // A mark that could not be set again is still in lost_marks_, for a later Commit.
  return ended && marked_all ? ErrorCode::None : ErrorCode::Delete;
}

}  // namespace mail
