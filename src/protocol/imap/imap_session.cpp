/*
 * Speaks IMAP over one connection: greeting, optional change to TLS, login, tagged commands and
 * the choice of a folder. Run joins Send, which writes a command with its literals, and
 * ReadAnswer, which reads up to the response with the current tag. On the way HandleUntagged keeps
 * capabilities, message count and news flags up to date, and Select, AskForNews and Idle build on
 * these. Greet must come before LogIn. A command has to be read to its end before the next one is
 * sent, as tag_ and status_ hold just one.
 */
#include "protocol/imap/imap_session.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/base/sasl_login.h"
#include "protocol/base/session_services.h"
#include "protocol/imap/response_text.h"
#include "shared/text.h"
#include "shared/version.h"

// The connection, its login and the exchange of commands. What works on messages and folders stands in files of its
// own.
namespace mail {
namespace {

std::string ToUpper(std::string_view text) {
  std::string upper(text);
  for (char& c : upper) {
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  }
  return upper;
}

}  // namespace

void IMAPSession::MakeReader() {
  reader_ =
      std::make_unique<ResponseReader>([this](char* buffer, size_t size) { return stream()->Read(buffer, size); });
}

// Forgets what belonged to the connection. last_selected_, uid_validity_, counted_folder_,
// exists_, has_news_ and left_ stay: Reselect needs the first two, and Select compares the others
// with what the next connection tells.
void IMAPSession::DidDisconnect() {
  reader_.reset();
  capabilities_.clear();
  told_capabilities_ = logged_in_ = without_charset_ = false;
  selected_.clear();
  knows_namespace_ = false;
  tag_number_ = 0;
}

ErrorCode IMAPSession::Greet() {
  MakeReader();
  Response greeting;
  if (!ReadResponse(&greeting)) return DropConnection();
  const bool is_greeting = greeting.size() == 3 && greeting[0].text == "*";
  if (!is_greeting) return ErrorCode::Parse;
  HandleUntagged(greeting);
  if (greeting[1].Is("BYE")) return ErrorCode::Connection;
  logged_in_ = greeting[1].Is("PREAUTH");
  if (!logged_in_ && !greeting[1].Is("OK")) return ErrorCode::Parse;
  ErrorCode code = AskCapabilities();
  if (code != ErrorCode::None || info().connection() != entity::ConnectionSecurity::StartTLS) return code;

  // After PREAUTH there is no way to TLS, which somebody on the line could make use of.
  if (logged_in_ || !Has("STARTTLS")) return ErrorCode::TLSNotAvailable;
  code = Run(IMAPCommand("STARTTLS"), ErrorCode::TLSNotAvailable);
  if (code != ErrorCode::None) return code;
  // What came in the clear must not count as said under TLS.
  if (reader_->HasBuffered()) return ErrorCode::TLSNotAvailable;
  if (code = StartTls(); code != ErrorCode::None) return code;
  MakeReader();
  // Makes AskCapabilities send its command again, now over the encrypted stream, instead of
  // trusting the earlier list.
  told_capabilities_ = false;
  return AskCapabilities();
}

ErrorCode IMAPSession::AskCapabilities() {
  if (told_capabilities_) return ErrorCode::None;
  return Run(IMAPCommand("CAPABILITY"), ErrorCode::Parse);
}

// Replaces the whole list, so a capability that the server no longer names is gone. Has compares
// exactly and must be asked in upper case.
void IMAPSession::SetCapabilities(std::string_view words) {
  capabilities_.clear();
  for (const std::string_view word : shared::SplitAndTrim(words, ' ')) capabilities_.insert(ToUpper(word));
  told_capabilities_ = true;
}

// Tries SASL first and falls back to LOGIN only if no mechanism could be started, so a password
// refused through SASL is not sent a second time.
ErrorCode IMAPSession::LogIn() {
  if (logged_in_) return DidLogIn();
  std::string mechanisms;
  for (const std::string& capability : capabilities_) {
    if (capability.starts_with("AUTH=")) mechanisms += capability.substr(5) + " ";
  }
  // A login may change the list. The flag is cleared before the attempt, since the tagged OK may
  // already bring the new list and set it again.
  told_capabilities_ = false;
  bool tried = false;
  ErrorCode code = Authenticate(mechanisms, &tried);
  if (!tried) code = LogInPlainly();
  if (code == ErrorCode::Authentication) {
    code = ClassifyRefusal(status_.code, status_.text);
    if (code == ErrorCode::Authentication && info().uses_oauth() && tried) code = ErrorCode::LoginAgain;
  }
  return code == ErrorCode::None ? DidLogIn() : code;
}

// The server sends "+" with a challenge and the client answers with a line, until a tagged
// response ends the exchange. If no mechanism fits, tried is false and nothing has been sent.
ErrorCode IMAPSession::Authenticate(std::string_view mechanisms, bool* tried) {
  constexpr int kMostSteps = 20;
  SaslLogin login(info(), access_token());
  std::string mechanism;
  std::optional<std::string> first;
  *tried = login.Start(mechanisms, encrypted(), &mechanism, &first);
  if (!*tried) return ErrorCode::Authentication;
  IMAPCommand command("AUTHENTICATE " + mechanism);
  // With SASL-IR the first answer travels in the command and saves a round trip. An empty one is
  // written as "=", because leaving it out would mean that none is given. Without SASL-IR it waits
  // for the first "+".
  if (first && Has("SASL-IR")) {
    command.Add(" ").BeginSecret().Add(first->empty() ? "=" : *first);
    first.reset();
  }
  bool answered = false;
  ErrorCode code = Send(command, ErrorCode::Authentication, {}, &answered);
  for (int step = 0; code == ErrorCode::None && step < kMostSteps; ++step) {
    bool go_ahead = false;
    code = ReadAnswer(ErrorCode::Authentication, {}, &go_ahead);
    if (code != ErrorCode::None || !go_ahead) return code;
    std::string answer;
    if (first) {
      answer = *std::exchange(first, std::nullopt);
    } else if (!login.Step(challenge_, &answer)) {
      // A single star cancels the exchange; the server then ends it with a tagged refusal, which
      // the next ReadAnswer reads.
      answer = "*";
    }
    code = Say("", answer);
  }
  // Reached when sending failed, or when the server still asks after 20 answers.
  return code == ErrorCode::None ? ErrorCode::Parse : code;
}

ErrorCode IMAPSession::LogInPlainly() {
  // LogIn judges a refusal by status_, which may still hold the end of an earlier command. The two
  // returns below send nothing that would replace it.
  status_ = {};
  if (info().uses_oauth()) return ErrorCode::Authentication;
  if (Has("LOGINDISABLED")) return ErrorCode::TLSNotAvailable;
  IMAPCommand command("LOGIN ");
  command.AddText(info().user()).Add(" ").BeginSecret().AddText(info().password());
  return Run(command, ErrorCode::Authentication);
}

ErrorCode IMAPSession::DidLogIn() {
  ErrorCode code = AskCapabilities();
  // Some servers refuse SELECT to strangers.
  if (code == ErrorCode::None && Has("ID")) {
    IMAPCommand id("ID (\"name\" \"Quorvane\" \"version\" ");
    // None as the meaning of a refusal: a server that answers NO or BAD to ID does not spoil the
    // login.
    code = Run(id.AddText(shared::CurrentModuleVersionGetter()).Add(")"), ErrorCode::None);
  }
  return code;
}

bool IMAPSession::IsAlive() {
  return Run(IMAPCommand("NOOP"), ErrorCode::Connection) == ErrorCode::None;
}

void IMAPSession::SayGoodbye() {
  Run(IMAPCommand("LOGOUT"), ErrorCode::None);
}

ErrorCode IMAPSession::Write(std::string_view data) {
  return stream() && stream()->Write(data) ? ErrorCode::None : Disconnect();
}

ErrorCode IMAPSession::DropConnection() {
  // Asked before Disconnect, because DidDisconnect throws the reader away.
  const bool malformed = reader_ && reader_->malformed();
  Disconnect();
  return malformed ? ErrorCode::Parse : ErrorCode::Connection;
}

// The server may end a command while a literal still waits for its go-ahead. Send has then read
// the tagged response, and no second one would come.
ErrorCode IMAPSession::Run(const IMAPCommand& command, ErrorCode refused, const Untagged& untagged) {
  bool answered = false;
  const ErrorCode code = Send(command, refused, untagged, &answered);
  return code != ErrorCode::None || answered ? code : ReadAnswer(refused, untagged, nullptr);
}

ErrorCode IMAPSession::RunLong(const IMAPCommand& command, ErrorCode refused, const Untagged& untagged) {
  return AllowLong([&] { return Run(command, refused, untagged); });
}

ErrorCode IMAPSession::Fetch(const IMAPCommand& command, const Untagged& untagged) {
  const ErrorCode code = Run(command, ErrorCode::Fetch, untagged);
  // A hang-up becomes Parse only when the folder could be selected again over a new connection. If
  // that fails, or the user has cancelled, Connection stays.
  return code == ErrorCode::Connection && !cancelled() && Reselect() == ErrorCode::None ? ErrorCode::Parse : code;
}

ErrorCode IMAPSession::AllowLong(const std::function<ErrorCode()>& work) {
  const SessionServices& services = GetSessionServices();
  if (stream()) stream()->SetTimeout(services.long_answer);
  const ErrorCode code = work();
  if (stream()) stream()->SetTimeout(services.answer);
  return code;
}

// answered: the server has ended the command before it was complete.
ErrorCode IMAPSession::Send(const IMAPCommand& command, ErrorCode refused, const Untagged& untagged, bool* answered) {
  if (!stream()) return ErrorCode::Connection;
  tag_ = "Q" + std::to_string(++tag_number_);
  std::string text = tag_ + " ";
  if (ConversationLog::IsOn()) log().Said(text + command.GetPublicText());
  if (command.has_secret() && command.pieces().size() == 1) RememberSecret(command.pieces()[0]);
  for (size_t i = 0; i < command.pieces().size(); ++i) {
    const std::string& piece = command.pieces()[i];
    // Pieces with an even index are command text, those with an odd one literals, announced by
    // their length. One of 5 bytes goes as {5}, after which the client must wait for "+", or as
    // {5+} where the server has LITERAL+ and the bytes may follow at once.
    if (i % 2 == 1) {
      const bool waits = !Has("LITERAL+");
      text += "{" + std::to_string(piece.size()) + (waits ? "}\r\n" : "+}\r\n");
      if (waits) {
        ErrorCode code = Write(std::exchange(text, {}));
        bool go_ahead = false;
        if (code == ErrorCode::None) code = ReadAnswer(refused, untagged, &go_ahead);
        *answered = !go_ahead;
        // The write failed or the command has ended early. The rest must stay unsent, for the
        // server would read it as new commands.
        if (!go_ahead) return code;
      }
    }
    text += piece;
  }
  return Write(text + "\r\n");
}

bool IMAPSession::ReadResponse(Response* response) {
  const bool read = reader_->Next(response);
  if (read && response->size() == 3 && response->back().kind == IMAPValue::String) {
    RemoveSecret(&response->back().text);
  }
  if (!ConversationLog::IsOn() || response->empty()) return read;
  const std::string& first = response->front().text;
  // The text after "+" stays out of the log, since it may belong to a login exchange.
  std::string line = first == "+" ? "+ …" : FormatForLog(*response, reader_->body_size());
  const bool found = reader_->search_result && response->size() == 2 && response->back().Is("SEARCH");
  if (found) line += " " + FormatUids(*reader_->search_result);
  LogHeard(read ? line : line + " (cannot be read further)", first == "*" || first == "+" || first == tag_);
  return read;
}

// Untagged responses go to HandleUntagged first, so a handler finds exists_ and the flags already
// updated. It is called with two values or more and may read response[1] unchecked.
ErrorCode IMAPSession::ReadAnswer(ErrorCode refused, const Untagged& untagged, bool* go_ahead) {
  Response response;
  for (;;) {
    if (!stream() || !ReadResponse(&response)) return DropConnection();
    const std::string& first = response[0].text;
    if (first == "*") {
      HandleUntagged(response);
      if (untagged && response.size() > 1) untagged(response);
    } else if (first == "+") {
      if (!go_ahead) continue;
      *go_ahead = true;
      challenge_ = response.back().text;
      return ErrorCode::None;
    } else if (first == tag_ && response.size() == 3) {
      status_ = ParseStatus(response);
      if (platform::EqualsIgnoringCase(status_.code, "CAPABILITY")) SetCapabilities(status_.argument);
      bad_ = response[1].Is("BAD");
      if (response[1].Is("OK")) return ErrorCode::None;
      SetServerText(status_.text);
      return JudgeRefusal(refused);
    } else {
      // With a foreign tag or a malformed end, commands and answers no longer match, so the
      // connection cannot be used further.
      Disconnect();
      return ErrorCode::Parse;
    }
  }
}

// Who hears these codes gives a change of the user up, which a passing trouble of the server must not cause.
ErrorCode IMAPSession::JudgeRefusal(ErrorCode refused) const {
  constexpr ErrorCode kFinal[] = {ErrorCode::NonExistantFolder, ErrorCode::Append, ErrorCode::Copy, ErrorCode::Expunge,
                                  ErrorCode::Store};
  if (std::ranges::find(kFinal, refused) == std::end(kFinal)) return refused;
  const Refusal refusal = WeighRefusal();
  if (refusal == Refusal::kForGood) return refused;
  const bool adds_mail = refused == ErrorCode::Append || refused == ErrorCode::Copy;
  // OVERQUOTA in answer to a copy gives MailboxFull; in answer to a change of flags it falls
  // through to System.
  if (refusal == Refusal::kNoRoom && adds_mail) return ErrorCode::MailboxFull;
  // The server is busy with other things; or it cannot do just this now, and other changes need not wait for it.
  const std::string code = ToUpper(status_.code);
  return code == "UNAVAILABLE" || code == "INUSE" ? ErrorCode::SystemBusy : ErrorCode::System;
}

// The server may do later what it refuses now. Where its code says nothing of that, its words may.
IMAPSession::Refusal IMAPSession::WeighRefusal() const {
  using enum Refusal;
  // With the first ones the words say nothing: they may be those of a folder's name.
  constexpr std::pair<std::string_view, Refusal> kCodes[] = {
      {"NONEXISTENT", kForGood}, {"TRYCREATE", kForGood}, {"ALREADYEXISTS", kForGood}, {"NOPERM", kForGood},
      {"CANNOT", kForGood},      {"TOOBIG", kForGood},    {"OVERQUOTA", kNoRoom},      {"LIMIT", kNoRoom},
      {"UNAVAILABLE", kForNow},  {"INUSE", kForNow},      {"SERVERBUG", kForNow}};
  constexpr std::pair<std::string_view, Refusal> kWords[] = {{"quota", kNoRoom},
                                                             {"mailbox full", kNoRoom},
                                                             {"mailbox is full", kNoRoom},
                                                             {"insufficient storage", kNoRoom},
                                                             {"enough space", kNoRoom},
                                                             {"disk space", kNoRoom},
                                                             {"disk full", kNoRoom},
                                                             {"配额", kNoRoom},
                                                             {"容量", kNoRoom},
                                                             {"空间", kNoRoom},
                                                             {"已满", kNoRoom},
                                                             {"unavailable", kForNow},
                                                             {"in use", kForNow},
                                                             {"temporar", kForNow},
                                                             {"try again", kForNow}};
  const std::string text = platform::ToLowerAscii(status_.text);
  const auto code = std::ranges::find(kCodes, ToUpper(status_.code), [](const auto& each) { return each.first; });
  // A known code decides before the words are looked at: [NONEXISTENT] with the text "No folder
  // Quota" is for good, although "quota" is in the table. An unknown or absent code leaves it to
  // the words, and without a known word the refusal is for good.
  if (code != std::end(kCodes)) return code->second;
  const auto word = std::ranges::find_if(kWords, [&](const auto& each) { return text.contains(each.first); });
  return word == std::end(kWords) ? kForGood : word->second;
}

// "[UIDNEXT 4392] Predicted next UID" gives the code UIDNEXT, the argument 4392 and the rest as
// text. Without a blank inside the brackets the argument stays empty; without a closing bracket
// all of it is text.
IMAPSession::Status IMAPSession::ParseStatus(const Response& response) {
  Status status;
  std::string_view text = response.back().text;
  const size_t end = text.find(']');
  if (text.starts_with('[') && end != text.npos) {
    const std::string_view inside = text.substr(1, end - 1);
    const size_t blank = std::min(inside.find(' '), inside.size());
    status.code = inside.substr(0, blank);
    status.argument = shared::TrimAscii(inside.substr(blank));
    text = shared::TrimAscii(text.substr(end + 1));
  }
  status.text = text;
  return status;
}

void IMAPSession::HandleUntagged(Response& response) {
  if (response.size() < 2) return;
  if (response[1].Is("CAPABILITY")) {
    std::string words;
    for (size_t i = 2; i < response.size(); ++i) words += response[i].text + " ";
    SetCapabilities(words);
  } else if (response.size() == 3 && response[2].kind == IMAPValue::String) {
    const Status status = ParseStatus(response);
    if (platform::EqualsIgnoringCase(status.code, "CAPABILITY")) SetCapabilities(status.argument);
    if (response[1].Is("BYE")) SetServerText(status.text);
  } else if (response.size() == 3 && response[2].Is("EXISTS")) {
    // EXISTS tells the number of messages, so a repeated "* 12 EXISTS" is no news. The |= keeps
    // news that was noted before.
    has_news_ |= exists_ != response[1].Number();
    exists_ = response[1].Number();
  } else if (response.size() == 3 && response[2].Is("EXPUNGE")) {
    has_news_ = true;
    // exists_ is unsigned: one EXPUNGE too many would turn 0 into a huge number.
    if (exists_ > 0) --exists_;
  } else if (response.size() > 3 && response[2].Is("FETCH")) {
    has_marks_ = true;
  }
}

// Sends SELECT only if the folder is not the selected one; otherwise it just compares UIDVALIDITY
// again. With UidValidityChanged the folder stays selected all the same.
ErrorCode IMAPSession::Select(const std::string& folder, uint32_t expected_uid_validity) {
  if (folder.empty() || HasControlCharacter(folder)) return ErrorCode::NonExistantFolder;
  last_selected_ = folder;
  expected_uid_validity_ = expected_uid_validity;
  // A fresh SELECT shows the present state. In a folder that was selected already, other clients
  // may have changed something since, and AskForNews has to ask.
  is_current_ = folder != selected_;
  if (folder != selected_) {
    // A failed SELECT leaves no folder selected at the server, so the old name must not survive it
    // here.
    selected_.clear();
    if (folder != counted_folder_) left_[counted_folder_] = has_news_ ? FolderExtent() : GetExtent();
    // 0 means not told. A server that gives no UIDVALIDITY thus fails any expectation other than
    // 0.
    uid_validity_ = uid_next_ = 0;
    const auto read = [this](const Response& response) {
      const Status status = ParseStatus(response);
      const auto number = static_cast<uint32_t>(std::strtoul(status.argument.c_str(), nullptr, 10));
      if (platform::EqualsIgnoringCase(status.code, "UIDVALIDITY")) uid_validity_ = number;
      if (platform::EqualsIgnoringCase(status.code, "UIDNEXT")) uid_next_ = number;
    };
    const ErrorCode code = Run(IMAPCommand("SELECT ").AddText(folder), ErrorCode::NonExistantFolder, read);
    if (code != ErrorCode::None) return code;
    selected_ = folder;
    selected_at_ = platform::TicksMs();
    // When it is the old folder over a new connection, nobody was told of what came meanwhile.
    if (std::exchange(counted_folder_, folder) != folder) {
      // EXISTS was compared with the count of the folder before, so has_news_ is set anew. A
      // folder left with 10 messages and UIDNEXT 50 that now has 10 and 51 has news, although its
      // count is the same. One without an entry in left_ has none.
      const auto left = left_.find(folder);
      has_news_ = left != left_.end() && left->second != GetExtent();
    }
  }
  const bool changed = expected_uid_validity != 0 && expected_uid_validity != uid_validity_;
  return changed ? ErrorCode::UidValidityChanged : ErrorCode::None;
}

// NOOP does nothing but let the server tell what has changed. If the connection turns out to be
// dead, a new one selects the folder afresh, which serves as well. After a success is_current_
// holds, and the next call returns at once.
ErrorCode IMAPSession::AskForNews() {
  if (is_current_) return ErrorCode::None;
  bool warned = false;
  const ErrorCode code =
      Run(IMAPCommand("NOOP"), ErrorCode::Fetch, [&](const Response& response) { warned |= response[1].Is("NO"); });
  if (code == ErrorCode::Connection) return Reselect();
  if (!stream()) return code;
  // A folder that another client deletes and makes anew is empty for ever here, refuses everything, or has a trouble
  // that soon ends the session.
  if (code != ErrorCode::None || exists_ == 0 || warned) return SelectAgain();
  is_current_ = true;
  return ErrorCode::None;
}

ErrorCode IMAPSession::ConfirmFolder() {
  const int64_t age = platform::TicksMs() - selected_at_;
  // trusted_selection is in seconds, the age in milliseconds: 60 would allow an age below 60000.
  // Beyond that a NOOP does not suffice, and a new SELECT compares UIDVALIDITY.
  const bool trusted = is_current_ || age < GetSessionServices().trusted_selection * int64_t{1000};
  return trusted ? AskForNews() : SelectAgain();
}

ErrorCode IMAPSession::SelectAgain() {
  // Otherwise Select would take the folder for selected and send nothing.
  selected_.clear();
  return Select(std::string(last_selected_), expected_uid_validity_);
}

ErrorCode IMAPSession::Reselect() {
  const std::string folder = last_selected_;
  // Copied before Select sets it to 0. The value last seen is expected, not
  // expected_uid_validity_, so that a folder made anew is noticed even if the caller knew none.
  const uint32_t uid_validity = uid_validity_;
  const ErrorCode code = Reopen();
  return code == ErrorCode::None ? Select(folder, uid_validity) : code;
}

// Whatever the server says ends the wait, but in the first seconds only news does: else a server that talks, or ends
// each IDLE at once, would be asked without a pause. ended: it has ended the IDLE itself.
ErrorCode IMAPSession::WaitForNews(bool* ended) {
  constexpr int64_t kShortestMs = 3000;
  const int64_t earliest_end = platform::TicksMs() + kShortestMs;
  for (bool heard = false; !has_news_ && !has_marks_ && !makes_way(); heard = true) {
    // After the first response just the rest of the 3 seconds is waited, rounded up: 1800 ms left
    // give (1800 + 999) / 1000 = 2, none left give 0, which ends the loop. Rounding down would
    // stop with 800 ms still to go.
    const int seconds =
        heard ? static_cast<int>((earliest_end - platform::TicksMs() + 999) / 1000) : GetSessionServices().idle;
    if (seconds <= 0) break;
    // What the reader has buffered no longer makes the stream readable, so it must be used up
    // before waiting.
    if (!reader_->HasBuffered() && !stream()->WaitReadable(seconds)) {
      if (stream()->error() == platform::BlockingStream::Result::Cancelled) {
        LOG(INFO) << "IMAP: idle interrupted by user";
        return Disconnect();
      }
      if (!heard && !makes_way()) LOG(INFO) << "imap idle timeout";
      break;
    }
    Response response;
    if (!ReadResponse(&response)) return DropConnection();
    if (response[0].text == "*") HandleUntagged(response);
    if (response[0].text != tag_) continue;
    *ended = true;
    // An end with OK does not leave the loop: the next round waits out the shortest time, so that
    // the caller does not send IDLE again at once.
    if (response.size() < 2 || !response[1].Is("OK")) return ErrorCode::Idle;
  }
  return ErrorCode::None;
}

// Once the wait has begun, news is filled even if it fails, and the flags are taken out of the
// session. The returns before it leave news untouched.
ErrorCode IMAPSession::Idle(IdleResult* news) {
  if (!Has("IDLE")) return ErrorCode::IdleNotEnabled;
  has_marks_ = false;  // this session may have fetched some itself
  bool answered = false, go_ahead = false;
  ErrorCode code = Send(IMAPCommand("IDLE"), ErrorCode::Idle, {}, &answered);
  if (code == ErrorCode::None) code = ReadAnswer(ErrorCode::Idle, {}, &go_ahead);
  if (code != ErrorCode::None) return code;
  if (!go_ahead) return ErrorCode::Idle;
  if (has_news_) LOG(INFO) << "found info before idling ";
  bool ended = false;
  code = WaitForNews(&ended);
  constexpr int kSecondsForTheNext = 5;
  if (code == ErrorCode::None && makes_way()) stream()->SetTimeout(kSecondsForTheNext);
  // DONE belongs to a running IDLE. After the tagged end the server would take it for a new
  // command, and there is no further answer to read.
  if (code == ErrorCode::None && !ended) code = Say("DONE");
  if (code == ErrorCode::None && !ended) code = ReadAnswer(ErrorCode::Idle, {}, nullptr);
  if (stream()) stream()->SetTimeout(GetSessionServices().answer);
  *news = {.messages = std::exchange(has_news_, false), .marks = std::exchange(has_marks_, false)};
  return code;
}

}  // namespace mail
