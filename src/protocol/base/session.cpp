/*
 * Makes, checks, logs in and ends the one connection of a session. Open keeps the old connection
 * where it can and otherwise runs Connect and the protocol's own Greet and LogIn, with a second
 * try when these ask for a new login. A failure while connecting passes through Disconnect, which
 * saves how the stream ended in end_ before destroying it. Cancel, Interrupt and MakeWay touch
 * only what lock_ guards; the stream and the rest belong to the session's own thread. Recover has
 * to follow an operation, or a cancelled session makes no further connection.
 */
#include "protocol/base/session.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "protocol/base/certificate_fault.h"
#include "protocol/base/proxy_tunnel.h"
#include "protocol/base/session_services.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/utf8.h"

namespace mail {

using platform::BlockingStream;
using platform::Canceller;

namespace {

const char* DescribeFault(BlockingStream::CertificateFault fault) {
  switch (fault) {
    case BlockingStream::CertificateFault::kExpired:
      return kCertificateExpired;
    case BlockingStream::CertificateFault::kOtherName:
      return kCertificateOfOther;
    case BlockingStream::CertificateFault::kUnknownIssuer:
      return kCertificateUnknown;
    default:
      return "";
  }
}

// Words for the log, to follow a colon. Ok means that the stream reports no fault, so this side
// ended it.
const char* DescribeEnd(BlockingStream::Result result) {
  using enum BlockingStream::Result;
  switch (result) {
    case Ok:
      return "by the client";
    case NoAddress:
      return "the name has no address";
    case Refused:
      return "the server cannot be reached";
    case TimedOut:
      return "the server does not answer";
    case Cancelled:
      return "cancelled";
    case Closed:
      return "by the server";
    case BadCertificate:
      return "its certificate is not trusted";
    case TlsFailed:
      return "TLS failed";
    case NoTls:
      return "the server speaks no TLS";
    case OldTls:
      return "its TLS is too old";
  }
  return "";
}

}  // namespace

Session::Session() : canceller_(std::make_shared<Canceller>()) {}

Session::~Session() = default;

ErrorCode Session::Open(SessionInfoPtr info, bool fresh) {
  server_text_.clear();
  turned_away_ = is_new_ = false;
  // A waiting connection is kept only for the same credentials, and asked for a sign of life only
  // after a rest or unexpected data. It must end before info_ is replaced, because Disconnect logs
  // the host of the old one.
  if (stream_ && (fresh || !info->HasCredentialsOf(*info_) || (MayBeGone() && !IsAlive()))) Close();
  if (!info_ || !info->HasCredentialsOf(*info_)) access_token_.clear();
  info_ = std::move(info);
  if (stream_) return ErrorCode::None;
  if (info_->host().empty()) return ErrorCode::NoValidServerFound;
  if (HasControlCharacter(info_->user()) || HasControlCharacter(info_->password())) return ErrorCode::Authentication;
  ErrorCode code = info_->uses_oauth() ? GetAccessToken("") : ErrorCode::None;
  if (code == ErrorCode::None) code = ConnectAndLogIn();
  // LoginAgain gets one more try with a new token. A second LoginAgain becomes Authentication, so
  // this cannot go round for ever.
  if (code != ErrorCode::LoginAgain) return code;
  const std::string refused = access_token_;  // which gives way to the new one while both are compared
  code = GetAccessToken(refused);
  if (code == ErrorCode::None) code = ConnectAndLogIn();
  return code == ErrorCode::LoginAgain ? ErrorCode::Authentication : code;
}

ErrorCode Session::ConnectAndLogIn() {
  // Where no stream comes about, Disconnect leaves end_ alone, and this value keeps a failed
  // connect from looking like a server that hung up.
  end_ = BlockingStream::Result::Refused;
  ErrorCode code = Connect();
  if (code == ErrorCode::None) code = Greet();
  if (code == ErrorCode::None) code = LogIn();
  is_new_ = has_login_ = code == ErrorCode::None;
  if (!is_new_) Disconnect();
  using enum BlockingStream::Result;
  turned_away_ = code == ErrorCode::Connection && (end_ == Ok || end_ == Closed || end_ == TlsFailed);
  return code;
}

ErrorCode Session::GetAccessToken(const std::string& refused) {
  using Token = SessionServices::Token;
  const auto& get = GetSessionServices().get_access_token;
  switch (get ? get(*info_, refused, GetCanceller().get(), &access_token_) : Token::Unreachable) {
    case Token::Ok:
      return ErrorCode::None;
    case Token::Refused:
      return ErrorCode::Authentication;
    default:
      return ErrorCode::Connection;
  }
}

ErrorCode Session::Connect() {
  log_.Begin(*info_);
  const SessionServices& services = GetSessionServices();
  // One canceller serves the search for a proxy and the connection, so a cut made during the first
  // also stops the second.
  const std::shared_ptr<Canceller> canceller = GetCanceller();
  const auto proxy = services.find_proxy ? services.find_proxy(*info_, canceller.get())
                                         : proxy::CustomProxyManager::GetInstance()->GetProxyConfig();
  if (proxy) {
    ProxyResult result;
    stream_ = ConnectThroughProxy(*proxy, info_->host(), info_->port(), services.connect, canceller, &result);
    log_.Note(stream_ ? "connected through the proxy" : "not connected: the proxy does not lead there");
  } else {
    BlockingStream::Result result;
    stream_ = BlockingStream::Connect(info_->host(), info_->port(), services.connect, canceller, &result);
    log_.Note(stream_ ? "connected" : std::string("not connected: ") + DescribeEnd(result));
  }
  if (!stream_) return ErrorCode::Connection;
  stream_->SetTimeout(services.answer);
  // Direct TLS begins here, before Greet; with StartTLS the connection is still plain when this
  // returns.
  return info_->connection() == entity::ConnectionSecurity::TLS ? StartTls() : ErrorCode::None;
}

ErrorCode Session::StartTls() {
  const BlockingStream::Result result = stream_->StartTls(info_->host());
  encrypted_ = result == BlockingStream::Result::Ok;
  if (encrypted_) log_.Note("encrypted");
  if (encrypted_) return ErrorCode::None;
  // The fault is read from the stream, so the text must be set before Disconnect destroys it.
  if (result == BlockingStream::Result::BadCertificate) SetServerText(DescribeFault(stream_->certificate_fault()));
  if (result == BlockingStream::Result::NoTls) SetServerText(kNoTls);
  if (result == BlockingStream::Result::OldTls) SetServerText(kOldTls);
  Disconnect();
  if (result == BlockingStream::Result::BadCertificate) return ErrorCode::Certificate;
  // After a STARTTLS a failed handshake means TLSNotAvailable, but a timeout or a cancel says
  // nothing of TLS and stays Connection. With direct TLS whatever is no bad certificate is
  // Connection.
  const bool upgrade_failed = info_->connection() == entity::ConnectionSecurity::StartTLS &&
                              result != BlockingStream::Result::TimedOut && result != BlockingStream::Result::Cancelled;
  return upgrade_failed ? ErrorCode::TLSNotAvailable : ErrorCode::Connection;
}

void Session::Close() {
  constexpr int kSeconds = 2;
  if (!stream_) return;
  stream_->SetTimeout(kSeconds);
  SayGoodbye();
  Disconnect();
}

// May be called again without a stream: end_ then keeps the result of the first call. Returning
// Connection lets callers fail with `return Disconnect()`.
ErrorCode Session::Disconnect() {
  if (stream_) {
    end_ = stream_->error();
    log_.Note("disconnected from " + info_->host() + ":" + std::to_string(info_->port()) + ": " + DescribeEnd(end_));
  }
  stream_.reset();
  encrypted_ = has_login_ = false;
  DidDisconnect();
  return ErrorCode::Connection;
}

// Rested for 4 s with nothing to read, a connection is used as it is; after 12 s, or with
// something waiting to be read, Open asks IsAlive first.
bool Session::MayBeGone() {
  constexpr int64_t kTrustedMs = 10 * 1000;
  return platform::TicksMs() - rests_since_ > kTrustedMs || stream_->WaitReadable(0);
}

// An interrupt is spent here: its canceller is replaced, and the next connection can be made.
// After Cancel the cut canceller is handed out again, so that no connection comes about until
// Recover.
std::shared_ptr<Canceller> Session::GetCanceller() {
  std::lock_guard guard(lock_);
  if (interrupted_ && !cancelled_) {
    interrupted_ = false;
    canceller_ = std::make_shared<Canceller>();
  }
  return canceller_;
}

void Session::Cancel() {
  std::lock_guard guard(lock_);
  cancelled_ = true;
  canceller_->Cancel();
}

void Session::Interrupt() {
  std::lock_guard guard(lock_);
  interrupted_ = true;
  canceller_->Cancel();
}

void Session::MakeWay() {
  std::lock_guard guard(lock_);
  makes_way_ = true;
  canceller_->Wake();
}

void Session::Recover() {
  rests_since_ = platform::TicksMs();
  {
    std::lock_guard guard(lock_);
    makes_way_ = goes_on_later_ = false;
    if (!cancelled_ && !interrupted_) return;
    cancelled_ = interrupted_ = false;
    canceller_ = std::make_shared<Canceller>();
  }
  // Outside the lock, because DidDisconnect is virtual and may ask cancelled(), which locks the
  // same mutex.
  Disconnect();
}

bool Session::cancelled() const {
  std::lock_guard guard(lock_);
  return cancelled_;
}

void Session::GoOnLater() {
  std::lock_guard guard(lock_);
  goes_on_later_ = true;
}

bool Session::goes_on_later() const {
  std::lock_guard guard(lock_);
  return goes_on_later_;
}

bool Session::makes_way() const {
  std::lock_guard guard(lock_);
  return makes_way_;
}

bool Session::interrupted() const {
  std::lock_guard guard(lock_);
  return interrupted_ && !cancelled_;
}

void Session::SetServerText(std::string_view text) {
  constexpr size_t kLongest = 1000;
  // The cut at 1000 bytes may split a character, so the text is made valid after it and not
  // before.
  server_text_ = shared::ToValidUtf8(text.substr(0, kLongest));
}

ErrorCode Session::Say(const std::string& line, const std::string& secret) {
  if (!stream_) return Disconnect();
  if (secret.size() > 1) RememberSecret(line + secret);  // "*" and "=" are none
  if (ConversationLog::IsOn()) log_.Said(line + (secret.empty() ? "" : "…"));
  return stream_->Write(line + secret + "\r\n") ? ErrorCode::None : Disconnect();
}

// The command before the secret counts too: of "AUTH PLAIN " and a long secret, 11 bytes are the
// command and 29 the secret.
void Session::RememberSecret(std::string_view said) {
  constexpr size_t kEnough = 40;  // of a long line they repeat the beginning
  secret_ = said.substr(0, kEnough);
}

void Session::RemoveSecret(std::string* refusal) const {
  const size_t at = secret_.empty() ? std::string::npos : refusal->find(secret_);
  // Everything after the match goes as well, since only the beginning is known here and the rest
  // of the secret may follow.
  if (at != std::string::npos) refusal->replace(at, std::string::npos, "…");
}

void Session::LogHeard(std::string_view line, bool is_answer) const {
  if (!ConversationLog::IsOn()) return;
  log_.Heard(is_answer || !has_login_ ? std::string(line) : "no answer, " + std::to_string(line.size()) + " bytes");
}

// The code decides first, then words in the text. What neither of them knows is Authentication, so
// an unknown refusal counts against the credentials.
ErrorCode Session::ClassifyRefusal(std::string_view code, std::string_view text) const {
  const std::string lower = platform::ToLowerAscii(text), host = platform::ToLowerAscii(info_->host());
  const bool smtp = info_->kind() == ServerKind::SMTP;
  const auto is_one_of = [&](std::initializer_list<std::string_view> codes) {
    return std::ranges::any_of(codes, [&](std::string_view each) {
      // "535 5.7.8" is known by either number.
      return platform::EqualsIgnoringCase(each, code) ||
             (smtp && (code.starts_with(each) || code.ends_with(" " + std::string(each))));
    });
  };
  // The order counts: "454 4.7.0" is TooOften by its second number, before 454 could make it
  // SystemBusy.
  if (smtp) {
    if (is_one_of({"538", "5.7.11"})) return ErrorCode::TLSNotAvailable;
    if (is_one_of({"432", "5.7.12"})) return ErrorCode::PassChanged;
    if (is_one_of({"4.7.0"})) return ErrorCode::TooOften;
    if (is_one_of({"5.7.1"})) return ErrorCode::HasForbidden;
    if (is_one_of({"421", "454"})) return ErrorCode::SystemBusy;
  } else {
    if (is_one_of({"PRIVACYREQUIRED"})) return ErrorCode::TLSNotAvailable;
    // Must precede the general UNAVAILABLE below, which would otherwise take it as SystemBusy.
    if (is_one_of({"UNAVAILABLE"}) && host.find("yahoo") != host.npos) return ErrorCode::YahooUnavailable;
    if (is_one_of({"SERVERBUG", "SYS/PERM"})) return ErrorCode::System;
    if (is_one_of({"UNAVAILABLE", "INUSE", "IN-USE", "SYS/TEMP"})) return ErrorCode::SystemBusy;
    if (is_one_of({"CONTACTADMIN"})) return ErrorCode::NeedsContactAdministrator;
    if (is_one_of({"AUTHORIZATIONFAILED", "NOPERM"})) return ErrorCode::HasForbidden;
    if (is_one_of({"LIMIT", "LOGIN-DELAY"})) return ErrorCode::TooOften;
    if (is_one_of({"EXPIRED"})) return ErrorCode::PassChanged;
  }
  static constexpr std::pair<const char*, ErrorCode> kWords[] = {
      {"not enabled for imap", ErrorCode::GmailIMAPNotEnabled},
      {"bandwidth limit", ErrorCode::GmailExceededBandwidthLimit},
      {"too many simultaneous connections", ErrorCode::GmailTooManySimultaneousConnections},
      {"application-specific password", ErrorCode::GmailApplicationSpecificPasswordRequired},
  };
  for (const auto& [words, meaning] : kWords) {
    if (lower.find(words) != lower.npos) return meaning;
  }
  return ErrorCode::Authentication;
}

bool HasControlCharacter(std::string_view text) {
  // Without the cast a UTF-8 byte such as 0xC3 would be -61 where char is signed, and count as a
  // control character.
  return std::ranges::any_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == 0x7F; });
}

}  // namespace mail
