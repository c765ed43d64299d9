/*
 * Speaks the client's side of SMTP. Greet reads the greeting, says hello and, if the account asks
 * for it, turns on TLS and says hello again; LogIn then uses the mechanisms that the last hello
 * named. Send goes through envelope, DATA and text, while Try stops after the envelope. The
 * extensions from the hello decide how the envelope is written. Refused turns a refusal of these
 * commands into an error code and leaves the details in the server text and result_ for the caller
 * to fetch.
 */
#include "protocol/smtp/smtp_session.h"

#include <algorithm>
#include <charconv>

#include "platform/base/ascii.h"
#include "protocol/base/sasl_login.h"
#include "protocol/base/session_services.h"
#include "shared/address_text.h"
#include "shared/text.h"

namespace mail {
namespace {

bool IsAscii(std::string_view text) {
  // Where char is signed, bytes from 0x80 on are negative and would pass the comparison without
  // the cast.
  return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

// The address is written between < and > on a command line, so a bracket, a space or a line break
// in it would change the command.
bool IsAddress(std::string_view address) {
  return !address.empty() && !HasControlCharacter(address) && address.find_first_of("<> ") == address.npos;
}

bool IsTooLarge(int code, const std::string& enhanced) {
  // A bare 552 counts as too large, but an enhanced code has the last word: "552 5.2.2" means a
  // full mailbox, not a large mail.
  return enhanced == "5.3.4" || enhanced == "5.2.3" || (code == 552 && enhanced.empty());
}

// "5.7.8 Wrong password"
std::string_view FindEnhancedCode(std::string_view text) {
  // Two dots and otherwise digits: "5.7.8" is taken, "mail.example.org" is not. The result points
  // into `text`, so it must be copied before that goes away.
  const std::string_view word = text.substr(0, text.find(' '));
  const bool is_code = std::ranges::count(word, '.') == 2 &&
                       std::ranges::all_of(word, [](char c) { return c == '.' || (c >= '0' && c <= '9'); });
  return is_code ? word : std::string_view();
}

}  // namespace

// result_ is left alone: Resume() and TakeResult() need it after the connection has gone.
void SMTPSession::DidDisconnect() {
  reader_.reset();
  extensions_.clear();
  mechanisms_.clear();
}

// Joins the lines of one reply: "250-SIZE 1000" and "250 HELP" become code 250 with the text "SIZE
// 1000\nHELP". A hyphen after the number announces another line; a space or nothing ends the
// reply.
ErrorCode SMTPSession::ReadReply(Reply* reply) {
  constexpr size_t kLongest = 64 * 1024;
  *reply = {};
  for (std::string line; reader_ && reader_->ReadLine(&line);) {
    const auto [end, error] = std::from_chars(line.data(), line.data() + std::min<size_t>(3, line.size()), reply->code);
    const bool is_reply =
        error == std::errc() && end == line.data() + 3 && (line.size() == 3 || line[3] == ' ' || line[3] == '-');
    // Done before the line is logged and kept, since the text of a refusal goes on to the user.
    if (reply->code >= 400) RemoveSecret(&line);
    LogHeard(reply->code == 334 ? "334 …" : line, is_reply);
    // After a line that is no reply, it is no longer clear which answer belongs to which command,
    // so the connection is given up. The limit keeps an endless reply from filling the memory; it
    // is checked before the line is added, so the text can exceed it by one line.
    if (!is_reply || reply->text.size() > kLongest) {
      Disconnect();
      return ErrorCode::Parse;
    }
    const std::string text = line.substr(std::min<size_t>(4, line.size()));
    if (reply->enhanced.empty()) reply->enhanced = FindEnhancedCode(text);
    reply->text += (reply->text.empty() ? "" : "\n") + text;
    if (line.size() == 3 || line[3] == ' ') return ErrorCode::None;
  }
  return Disconnect();
}

ErrorCode SMTPSession::Command(const std::string& line, Reply* reply, const std::string& secret) {
  const ErrorCode code = Say(line, secret);
  return code == ErrorCode::None ? ReadReply(reply) : code;
}

// An address is passed only for RCPT TO. "550 5.1.1 No such user" then gives AddressUnavailable
// with the bare address as text, while "451 Try later" gives Send, sets `passing` and has the
// address appended to the server's words.
ErrorCode SMTPSession::Refused(const Reply& reply, const std::string& address) {
  SetServerText(reply.text);
  result_.passing = reply.code / 100 == 4;
  // With 421 the server announces that it closes the connection.
  if (reply.code == 421) return Disconnect();
  if (reply.code == 530) return ErrorCode::AuthenticationRequired;
  if (address.empty() && IsTooLarge(reply.code, reply.enhanced)) return ErrorCode::TooLarge;
  // Only a plain refusal says something of the address.
  if (address.empty()) return ErrorCode::Send;
  if (reply.code < 500 || reply.code == 552 || reply.enhanced.starts_with("5.7.")) {
    if (!reply.text.contains(address)) SetServerText(reply.text + " <" + address + ">");
    return ErrorCode::Send;
  }
  SetServerText(address);
  return ErrorCode::AddressUnavailable;
}

ErrorCode SMTPSession::Greet() {
  const auto make_reader = [this] {
    // stream() is asked for at each read, so the reader does not hold on to the stream of an
    // earlier moment.
    reader_ = std::make_unique<LineReader>([this](char* buffer, size_t size) { return stream()->Read(buffer, size); });
  };
  make_reader();
  Reply reply;
  ErrorCode code = ReadReply(&reply);
  if (code != ErrorCode::None) return code;
  if (reply.code != 220) {
    SetServerText(reply.text);
    return ErrorCode::Connection;
  }
  code = SayHello();
  if (code != ErrorCode::None || info().connection() != entity::ConnectionSecurity::StartTLS) return code;

  // Where the account demands STARTTLS, a server without it is an error; the conversation does not
  // go on in the clear.
  if (!extensions_.contains("STARTTLS")) return ErrorCode::TLSNotAvailable;
  code = Command("STARTTLS", &reply);
  if (code != ErrorCode::None) return code;
  // What came in the clear must not count as said under TLS.
  if (reply.code != 220 || reader_->HasBuffered()) return ErrorCode::TLSNotAvailable;
  if (code = StartTls(); code != ErrorCode::None) return code;
  // What the server said before encryption is void: the new reader starts empty, and the second
  // hello replaces extensions and mechanisms, which often differ under TLS.
  make_reader();
  return SayHello();
}

ErrorCode SMTPSession::SayHello() {
  extensions_.clear();
  mechanisms_.clear();
  largest_mail_ = 0;
  Reply reply;
  // The computer's name is nobody's business.
  ErrorCode code = Command("EHLO [127.0.0.1]", &reply);
  // A server that does not know EHLO gets HELO. It names no extensions, so there is no login, no
  // SIZE and one recipient at a time.
  if (code == ErrorCode::None && reply.code != 250) {
    code = Command("HELO [127.0.0.1]", &reply);
    if (code == ErrorCode::None && reply.code != 250) code = Refused(reply);
    return code;
  }
  bool first = true;
  for (const std::string_view line : shared::SplitAndTrim(reply.text, '\n')) {
    if (std::exchange(first, false)) continue;  // the server's name
    // "AUTH PLAIN LOGIN"; long ago it was "AUTH=LOGIN".
    const size_t end = std::min(line.find_first_of(" ="), line.size());
    std::string name(line.substr(0, end));
    for (char& c : name) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
    // "SIZE 35882577" sets largest_mail_ to 35882577. Without a number from_chars leaves the 0
    // from above, which means no limit is known.
    if (name == "SIZE") std::from_chars(line.data() + std::min(end + 1, line.size()), line.end(), largest_mail_);
    // The space keeps the names apart when a server sends both forms: they add up to "PLAIN LOGIN
    // LOGIN ".
    if (name == "AUTH") mechanisms_ += std::string(line.substr(std::min(end + 1, line.size()))) + " ";
    extensions_.insert(std::move(name));
  }
  return code;
}

ErrorCode SMTPSession::LogIn() {
  // Some servers know their clients by other means.
  if (mechanisms_.empty() || info().user().empty()) return ErrorCode::None;
  bool tried = false;
  Reply reply;
  const ErrorCode code = LogInBy(mechanisms_, &tried, &reply);
  if (code != ErrorCode::None || reply.code / 100 == 2) return code;
  // The server offers mechanisms, but none that could be started here; no AUTH was sent, so there
  // is no reply to look at.
  if (!tried) return ErrorCode::Authentication;
  SetServerText(reply.text);
  const std::string number = std::to_string(reply.code) + (reply.enhanced.empty() ? "" : " " + reply.enhanced);
  const ErrorCode refusal = ClassifyRefusal(number, reply.text);
  // With OAuth there is no password to correct, so a refused login asks for a new sign-in instead.
  return refusal == ErrorCode::Authentication && info().uses_oauth() ? ErrorCode::LoginAgain : refusal;
}

ErrorCode SMTPSession::LogInBy(const std::string& mechanisms, bool* tried, Reply* reply) {
  constexpr int kMostSteps = 20;
  SaslLogin login(info(), access_token());
  std::string mechanism;
  std::optional<std::string> first;
  *tried = login.Start(mechanisms, encrypted(), &mechanism, &first);
  if (!*tried) return ErrorCode::None;
  // An empty first answer must be written as "=", or the server would take it for a missing one.
  // If the mechanism has none, AUTH goes alone and the server begins with a 334.
  ErrorCode code = first ? Command("AUTH " + mechanism + " ", reply, first->empty() ? "=" : *first)
                         : Command("AUTH " + mechanism, reply);
  for (int step = 0; code == ErrorCode::None && reply->code == 334; ++step) {
    std::string answer;
    // "*" cancels the login. It goes out when the mechanism has no answer, and at step 20 in any
    // case; a server that still replies 334 after that ends the loop with Parse at step 21.
    if (step >= kMostSteps || !login.Step(reply->text, &answer)) answer = "*";
    code = step > kMostSteps ? ErrorCode::Parse : Command("", reply, answer);
  }
  return code;
}

// RSET changes nothing on an idle connection, and a 250 shows that the server still listens.
bool SMTPSession::IsAlive() {
  Reply reply;
  return Command("RSET", &reply) == ErrorCode::None && reply.code == 250;
}

void SMTPSession::SayGoodbye() {
  Reply reply;
  Command("QUIT", &reply);
}

void SMTPSession::Reset() {
  Reply reply;
  // After a disconnect there is no envelope left to forget.
  if (stream()) Command("RSET", &reply);
}

// All addresses are checked before the first command, so a bad one costs the server nothing. An
// empty sender is allowed and gives "MAIL FROM:<>". Without `message` no size or encoding is
// announced.
ErrorCode SMTPSession::SendEnvelope(const std::string& from, const std::vector<std::string>& to,
                                    const MessageSource* message) {
  result_ = {.largest_mail = largest_mail_};
  const std::string sender = shared::ToAsciiAddress(from);
  std::vector<std::string> recipients;
  std::ranges::transform(to, std::back_inserter(recipients), shared::ToAsciiAddress);
  if (recipients.empty() || (!sender.empty() && !IsAddress(sender))) return ErrorCode::Send;
  const bool takes_utf8 = extensions_.contains("SMTPUTF8");
  bool needs_utf8 = !IsAscii(sender);
  for (const std::string& recipient : recipients) {
    needs_utf8 |= !IsAscii(recipient);
    if (IsAddress(recipient) && (takes_utf8 || IsAscii(recipient))) continue;
    SetServerText(recipient);
    return ErrorCode::AddressUnavailable;
  }
  std::string line = "MAIL FROM:<" + sender + ">";
  if (message && extensions_.contains("SIZE")) line += " SIZE=" + std::to_string(message->size());
  if (message && message->has_8bit() && extensions_.contains("8BITMIME")) line += " BODY=8BITMIME";
  if (needs_utf8 && takes_utf8) line += " SMTPUTF8";
  Reply reply;
  ErrorCode code = Command(line, &reply);
  if (code == ErrorCode::None && reply.code != 250) code = Refused(reply);
  // With PIPELINING 120 recipients go out in groups of 50, 50 and 20, each in one piece; otherwise
  // every RCPT waits for its reply.
  const size_t at_once = extensions_.contains("PIPELINING") ? 50 : 1;
  for (size_t begin = 0; begin < recipients.size() && code == ErrorCode::None; begin += at_once) {
    const size_t end = std::min(begin + at_once, recipients.size());
    std::string lines;
    for (size_t i = begin; i < end; ++i) {
      lines += (i == begin ? "" : "\r\n") + ("RCPT TO:<" + recipients[i] + ">");
    }
    if (code = Say(lines); code != ErrorCode::None) return code;
    // Each command sent has its reply, and all must be read even after a refusal, or the next
    // command would take a late one for its own. The first refusal is kept; only the loss of the
    // connection replaces it.
    for (size_t i = begin; i < end && stream(); ++i) {
      ErrorCode taken = ReadReply(&reply);
      // 250, 251 and 252 all mean that the recipient is taken.
      if (taken == ErrorCode::None && reply.code / 10 != 25 && code == ErrorCode::None) {
        taken = Refused(reply, recipients[i]);
      }
      if (code == ErrorCode::None || !stream()) code = taken;
    }
  }
  return code;
}

ErrorCode SMTPSession::Try(const std::string& sender, const std::vector<std::string>& recipients) {
  // No server may refuse a hundred, and some take fifty all the same.
  constexpr size_t kAtOnce = 50;
  ErrorCode code = ErrorCode::None;
  for (size_t begin = 0; begin < recipients.size() && code == ErrorCode::None; begin += kAtOnce) {
    const auto first = recipients.begin() + static_cast<ptrdiff_t>(begin);
    const size_t count = std::min(kAtOnce, recipients.size() - begin);
    code = SendEnvelope(sender, {first, first + static_cast<ptrdiff_t>(count)}, nullptr);
    // Also after a refusal, since the next MAIL FROM needs a clean start. The reply to RSET goes
    // into a local, so the reason for the refusal remains for the caller.
    Reset();
  }
  return code;
}

ErrorCode SMTPSession::Send(const std::string& sender, const std::vector<std::string>& recipients,
                            MessageSource* message, const Progress& progress) {
  ErrorCode code = SendEnvelope(sender, recipients, message);
  Reply reply;
  if (code == ErrorCode::None) code = Command("DATA", &reply);
  if (code == ErrorCode::None && reply.code != 354) code = Refused(reply);
  if (code != ErrorCode::None) {
    // Up to here the mail can be called off and the connection used for the next one. After a 354
    // the server takes whatever comes as text, so SendData must finish or disconnect.
    Reset();
    return code;
  }
  return SendData(message, progress);
}

ErrorCode SMTPSession::SendData(MessageSource* message, const Progress& progress) {
  std::vector<char> buffer(64 * 1024);
  std::string out;
  // Begins as a line end so that a dot at the very start is doubled, and lives outside the loop so
  // that a line start at the edge of two buffers is noticed.
  char last = '\n';
  for (uint64_t sent = 0;;) {
    const ptrdiff_t count = message->Read(buffer.data(), buffer.size());
    if (count < 0) {  // without its end the server throws the message away
      Disconnect();
      return ErrorCode::File;
    }
    if (count == 0) break;
    out.clear();
    for (const char c : std::string_view(buffer.data(), count)) {
      // A line with a single dot ends the mail. So ".x" goes out as "..x", and the server takes
      // the extra dot away. Progress counts the bytes without these dots.
      if (c == '.' && last == '\n') out += '.';
      out += last = c;
    }
    // The closing dot has not gone out yet, so `unconfirmed` stays false and Resume() may send the
    // mail again.
    if (!stream()->Write(out)) return Disconnect();
    sent += count;
    if (progress) progress(sent, message->size());
  }
  log().Said("(" + std::to_string(message->size()) + " bytes)");
  const SessionServices& services = GetSessionServices();
  // The server may check and file the whole mail before it replies, so this one answer gets its
  // own time limit.
  stream()->SetTimeout(services.long_answer);
  Reply reply;
  // The dot must stand on a line of its own; a text that does not end with a line break gets one
  // first.
  const ErrorCode code = Command(last == '\n' ? "." : "\r\n.", &reply);
  if (stream()) stream()->SetTimeout(services.answer);
  if (code != ErrorCode::None) {
    // The closing dot may have arrived although its reply did not. This flag makes Resume()
    // refuse, so that nobody gets the mail twice.
    result_.unconfirmed = true;
    SetServerText("The server did not confirm the mail.");
    return ErrorCode::Connection;
  }
  return reply.code / 100 == 2 ? ErrorCode::None : Refused(reply);
}

}  // namespace mail
