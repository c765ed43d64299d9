/*
 * Finds out which of the proposed servers accept an account's login. SetAccount() queues the
 * candidates, Start() begins, and Detect() takes them one after the other: each check runs
 * asynchronously, and its end stores a configuration or an error and calls Detect() again. When
 * the queue is empty, Finish() chooses the kind of account from what was stored and calls back
 * once. There is only one current candidate, operation and timer, so two checks must never run at
 * the same time.
 */
#include "engine/accounts/account_config_detect_flow.h"

#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/certificate_fault.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/pop/pop_operations.h"
#include "protocol/smtp/smtp_operations.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr int kOperationPriority = 3;
constexpr int64_t kPatienceMs = 15000, kExchangePatienceMs = 60000;  // the second: for half a dozen requests

template <class Config>
std::shared_ptr<Config> MakeServerConfig(const DetectInfo& server) {
  auto config = std::make_shared<Config>();
  config->user = server.user;
  config->pass = server.pass;
  config->host = server.host;
  // Port 0 stands for the usual one of the protocol and its encryption.
  config->port = server.port ? server.port : GetUsualPort(server);
  config->sslType = server.security;
  return config;
}

entity::ActiveSyncServerConfig MakeExchangeConfig(const DetectInfo& server) {
  entity::ActiveSyncServerConfig config;
  // Starts from what is stored, so that fields which are not set below keep their values.
  if (server.stored) config = *server.stored;
  config.url = BuildActiveSyncURL(server);
  config.user = server.localPartUser ? server.user.substr(0, server.user.rfind('@')) : server.user;
  config.pass = server.pass;
  config.verify_domain = server.domain;
  return config;
}

const char* GetErrorDomain(int type) {
  if (type == DetectInfo::kIMAP) return "IMAP Error Domain";
  return type == DetectInfo::kPOP3 ? "POP Error Domain" : "SMTP Error Domain";
}

const char* DescribeFailure(mail::ErrorCode code) {
  switch (code) {
    case mail::ErrorCode::Connection:
      return "Error Connection";
    case mail::ErrorCode::TLSNotAvailable:
      return "Error TLSNotAvailable";
    case mail::ErrorCode::Authentication:
      return "Error Authentication";
    default:
      return "Verify error";
  }
}

DetectInfo MakeCandidate(int type, const std::string& host, int port, entity::ConnectionSecurity security,
                         int account_type) {
  DetectInfo candidate;
  candidate.type = type;
  candidate.host = host;
  candidate.port = port;
  candidate.security = security;
  // With account type 2 the login name is the part before the @.
  candidate.localPartUser = account_type == 2;
  return candidate;
}

// Gives either one Exchange server or a mail server followed by SMTP. That order is needed:
// IsHopeless() judges SMTP by whether a mail server has been found before it.
std::vector<DetectInfo> MakeCandidates(const ServerConfig& servers) {
  if (servers.PrefersExchange()) {
    DetectInfo exchange =
        MakeCandidate(DetectInfo::kActiveSync, servers.exchange_server, servers.exchange_port,
                      servers.exchange_ssl ? entity::ConnectionSecurity::TLS : entity::ConnectionSecurity::Clear,
                      servers.exchange_account_type);
    exchange.domain = servers.exchange_server_tail;
    return {exchange};
  }
  const int best = std::max(servers.imap_count, servers.pop3_count);
  // Without any count for IMAP or POP3, SMTP is not tried either.
  if (best <= 0) return {};
  const DetectInfo smtp = MakeCandidate(DetectInfo::kSMTP, servers.smtp_server, servers.smtp_port,
                                        servers.smtp_security, servers.smtp_account_type);
  // IMAP wins a tie: counts of 3 and 3 give IMAP, 2 and 3 give POP3.
  if (servers.imap_count == best) {
    return {MakeCandidate(DetectInfo::kIMAP, servers.imap_server, servers.imap_port, servers.imap_security,
                          servers.imap_account_type),
            smtp};
  }
  return {MakeCandidate(DetectInfo::kPOP3, servers.pop3_server, servers.pop3_port, servers.pop3_security,
                        servers.pop3_account_type),
          smtp};
}

}  // namespace

std::string BuildActiveSyncURL(const DetectInfo& server) {
  // A given URL is taken as it is. With neither URL nor host the result is empty.
  if (!server.url.empty() || server.host.empty()) return server.url;
  const bool encrypted = server.security != entity::ConnectionSecurity::Clear;
  // Port 8443 becomes ":8443", port 0 leaves the scheme's own port.
  const std::string port = server.port ? ":" + std::to_string(server.port) : "";
  return (encrypted ? "https://" : "http://") + server.host + port + "/Microsoft-Server-ActiveSync";
}

// What is neither IMAP nor POP3 gets the ports of SMTP: 465 with TLS, 587 with StartTLS, 25 in the
// clear.
int GetUsualPort(const DetectInfo& server) {
  const bool tls = server.security == entity::ConnectionSecurity::TLS;
  switch (server.type) {
    case DetectInfo::kIMAP:
      return tls ? 993 : 143;
    case DetectInfo::kPOP3:
      return tls ? 995 : 110;
    default:
      if (tls) return 465;
      return server.security == entity::ConnectionSecurity::StartTLS ? 587 : 25;
  }
}

// Changes only the part for the server's type, so the results for IMAP and SMTP can gather in one
// configuration. SMTP leaves the backup type alone, which belongs to the incoming side.
void SetServerConfig(const DetectInfo& server, entity::AccountConfig* config) {
  if (server.type == DetectInfo::kActiveSync) {
    config->ActiveSyncServerConfig = std::make_shared<entity::ActiveSyncServerConfig>(MakeExchangeConfig(server));
    config->MailBackupType = server.backupType;
    return;
  }
  if (server.type == DetectInfo::kSMTP) {
    config->SMTPServerConfig = MakeServerConfig<entity::SMTPServerConfig>(server);
    return;
  }
  config->MailBackupType = server.backupType;
  if (server.type == DetectInfo::kIMAP) {
    config->IMAPServerConfig = MakeServerConfig<entity::IMAPServerConfig>(server);
  } else {
    const auto pop = MakeServerConfig<entity::POPServerConfig>(server);
    pop->retentionTime = server.retentionTime;
    config->POPServerConfig = pop;
  }
}

// Adds to the queue, so several calls give candidates that are tried in the order of the calls.
// Without `servers` nothing is added.
void AccountConfigDetectFlow::SetAccount(const std::string& address, const std::string& password,
                                         const ServerConfig* servers) {
  if (!servers) return;
  for (DetectInfo& candidate : MakeCandidates(*servers)) {
    // Exchange keeps the whole address here, because MakeExchangeConfig() shortens it itself.
    const bool local_part = candidate.localPartUser && candidate.type != DetectInfo::kActiveSync;
    candidate.user = local_part ? address.substr(0, address.rfind('@')) : address;
    candidate.pass = password;
    queue_.push_back(std::move(candidate));
  }
}

// Without `detect_smtp` the SMTP server is taken unchecked. The callback may come before this
// returns, for instance when the queue is empty.
void AccountConfigDetectFlow::Start(bool detect_smtp, Callback callback) {
  detect_smtp_ = detect_smtp;
  callback_ = std::move(callback);
  LOG(INFO) << "Detect account start.";
  Detect();
}

void AccountConfigDetectFlow::Cancel() {
  LOG(INFO) << "Detect account cancel.";
  cancelled_ = true;
  // Emptied first, so that the Detect() after the cancelled check goes straight to Finish().
  queue_.clear();
  if (operation_) operation_->Cancel();
  // A cancelled probe is ended here at once, while a mail operation ends through its own callback.
  if (exchange_) DidDetectActiveSync(shared::MakeNetError(kExchangeNoAnswer, kExchangeErrorDomain, "Cancelled"), {});
}

// Starts at most one check and returns; the end of that check calls this again. Candidates that
// need no check are handled within the loop.
void AccountConfigDetectFlow::Detect() {
  while (!queue_.empty()) {
    candidate_ = std::move(queue_.front());
    queue_.pop_front();
    // A type that was found is not tried again, so the first server that works is kept.
    if (HasFound(candidate_.type) || IsHopeless(candidate_)) continue;
    if (candidate_.type == DetectInfo::kActiveSync) return DetectActiveSync();
    if (candidate_.type != DetectInfo::kSMTP || detect_smtp_) return DetectMailServer();
    TakeServerConfig();
  }
  Finish();
}

// The user waits for each try, and servers count refused logins.
bool AccountConfigDetectFlow::IsHopeless(const DetectInfo& candidate) const {
  if (!error_) return false;
  // After an error and without an incoming server the account cannot be used, so the outgoing one
  // is not asked.
  if (candidate.type == DetectInfo::kSMTP) return !HasFound(DetectInfo::kIMAP) && !HasFound(DetectInfo::kPOP3);
  // A server that did not answer within the time is not asked again at the same port, even with
  // other encryption. After a refused login it may be.
  return timed_out_ && candidate.host == failed_.host && candidate.port == failed_.port;
}

// The password goes in the clear only where there is no way to encrypt: the server has none, or no certificate.
void AccountConfigDetectFlow::DetectMailServer() {
  // Remembers that the candidate allows the clear, then tries StartTLS first. If that works, the
  // changed security is also what gets stored. With port 0 this means 587 for SMTP, and 25 if
  // DidVerify() falls back.
  may_be_clear_ = candidate_.security == entity::ConnectionSecurity::Clear;
  if (may_be_clear_) candidate_.security = entity::ConnectionSecurity::StartTLS;
  VerifyLogin();
}

// Apart from DetectMailServer(), so that the second try in the clear does not set may_be_clear_
// again.
void AccountConfigDetectFlow::VerifyLogin() {
  if (candidate_.type == DetectInfo::kIMAP) {
    Verify<mail::IMAPCheckAccountOperation>(
        CreateIMAPSessionInfo(*MakeServerConfig<entity::IMAPServerConfig>(candidate_)));
  } else if (candidate_.type == DetectInfo::kPOP3) {
    Verify<mail::POPCheckAccountOperation>(
        CreatePOPSessionInfo(*MakeServerConfig<entity::POPServerConfig>(candidate_)));
  } else {
    Verify<mail::SMTPCheckAccountOperation>(
        CreateSMTPSessionInfo(*MakeServerConfig<entity::SMTPServerConfig>(candidate_)));
  }
}

void AccountConfigDetectFlow::DetectActiveSync() {
  exchange_ = std::make_unique<ExchangeProbe>();
  exchange_->Run(MakeExchangeConfig(candidate_), [this](const shared::ErrorPtr& error, const as::ServerPtr& found) {
    // The probe goes with its owner, and not within its own callback.
    shared::PostTaskToMain(weak_.Bind([this, error, found] { DidDetectActiveSync(error, found); }));
  });
  timed_out_ = false;
  // A timeout ends the probe here, without waiting for its callback.
  patience_.Start(kExchangePatienceMs, [this] {
    timed_out_ = true;
    DidDetectActiveSync(shared::MakeNetError(kExchangeNoAnswer, kExchangeErrorDomain, "No answer"), {});
  });
}

void AccountConfigDetectFlow::DidDetectActiveSync(const shared::ErrorPtr& error, const as::ServerPtr& server) {
  // A timeout or Cancel() has ended the probe, and its answer was already on the way. Going on
  // would call Detect() a second time for one candidate.
  if (!exchange_) return;  // it was too late
  // Probe and timer end before Detect(), which may start the next check with both.
  exchange_.reset();
  patience_.Stop();
  if (error) {
    error_ = error;
    failed_ = candidate_;
  } else {
    // Takes what the probe found, not the candidate's own settings as for mail servers.
    result_.config.ActiveSyncServerConfig = server;
    result_.config.MailBackupType = candidate_.backupType;
  }
  Detect();
}

template <class Operation>
void AccountConfigDetectFlow::Verify(mail::SessionInfoPtr info) {
  auto operation = std::make_shared<Operation>(std::move(info), kOperationPriority);
  // Bound weakly, since the operation may outlive the flow.
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, mail::Nothing) { DidVerify(error); }));
  operation_ = operation;
  timed_out_ = false;
  // Only cancels: the operation then reports to DidVerify(), which knows from timed_out_ that it
  // was no ordinary cancel.
  patience_.Start(kPatienceMs, [this] {
    timed_out_ = true;
    operation_->Cancel();
  });
  if (candidate_.type == DetectInfo::kIMAP) {
    mail::GetIMAPOperationManager()->Add(std::move(operation));
  } else if (candidate_.type == DetectInfo::kPOP3) {
    mail::GetPOPOperationManager()->Add(std::move(operation));
  } else {
    mail::GetSMTPOperationManager()->Add(std::move(operation));
  }
}

void AccountConfigDetectFlow::DidVerify(const shared::ErrorPtr& error) {
  operation_.reset();
  patience_.Stop();
  if (error) {
    // After a timeout the error would only tell of the cancel, so it is replaced by a failed
    // connection.
    mail::ErrorCode code = timed_out_ ? mail::ErrorCode::Connection : mail::CodeOf(error);
    if (error->description == mail::kNoTls) code = mail::ErrorCode::TLSNotAvailable;
    const bool is_certificate = code == mail::ErrorCode::Certificate;
    // The exchange() allows one more try: the flag is false afterwards, so a failure in the clear
    // goes on to the next candidate instead of repeating. It is still false for candidates that
    // asked for encryption themselves, and these are not tried in the clear.
    if ((is_certificate || code == mail::ErrorCode::TLSNotAvailable) && !cancelled_ &&
        std::exchange(may_be_clear_, false)) {
      candidate_.security = entity::ConnectionSecurity::Clear;
      return VerifyLogin();
    }
    // Certificate and old TLS keep their own description, which says more than the fixed texts for
    // the rest.
    error_ = shared::MakeNetError(
        static_cast<uint32_t>(code), GetErrorDomain(candidate_.type),
        is_certificate || error->description == mail::kOldTls ? error->description : DescribeFailure(code));
    failed_ = candidate_;
  } else {
    TakeServerConfig();
  }
  Detect();
}

void AccountConfigDetectFlow::TakeServerConfig() {
  SetServerConfig(candidate_, &result_.config);
}

// A stored configuration is the only mark of success. For SMTP it may also be one that was taken
// unchecked.
bool AccountConfigDetectFlow::HasFound(int type) const {
  const entity::AccountConfig& config = result_.config;
  return (type == DetectInfo::kIMAP && config.IMAPServerConfig) ||
         (type == DetectInfo::kPOP3 && config.POPServerConfig) ||
         (type == DetectInfo::kSMTP && config.SMTPServerConfig) ||
         (type == DetectInfo::kActiveSync && config.ActiveSyncServerConfig);
}

entity::AccountKind AccountConfigDetectFlow::ChooseAccountKind() const {
  if (cancelled_) return entity::kNoAccountKind;
  // If SMTP has to be checked and fails, IMAP or POP alone is not enough: the result is no
  // account, with the error from SMTP. Exchange sends by itself and does not need it.
  const bool can_send = !detect_smtp_ || HasFound(DetectInfo::kSMTP);
  if (can_send && HasFound(DetectInfo::kIMAP)) return entity::kImap;
  if (can_send && HasFound(DetectInfo::kPOP3)) return entity::kPop;
  return HasFound(DetectInfo::kActiveSync) ? entity::kActiveSync : entity::kNoAccountKind;
}

void AccountConfigDetectFlow::Finish() {
  const entity::AccountKind kind = ChooseAccountKind();
  if (kind != entity::kNoAccountKind) {
    // Errors of candidates that failed before a good one no longer matter.
    error_ = nullptr;
  } else if (!error_) {
    LOG(ERROR) << "Detect Unknown account type.";
    // No candidate was tried, yet the callback must get an error whenever there is no account.
    error_ = shared::MakeLogicError(0, "", "");
  }
  result_.meta.type = result_.config.Type = kind;
  LOG(INFO) << "Detect account finish. ";
  if (error_) LOG(ERROR) << "Detect account error: " << shared::ToText(error_);
  // Moved out first, so that it is called once and stays alive while it runs, even if it deletes
  // the flow. After it no member may be touched, neither here nor in the methods that lead here:
  // Detect() is the last thing they do.
  if (const Callback callback = std::exchange(callback_, nullptr)) {
    callback(shared::ErrorPtr(error_), std::make_unique<entity::AccountInfo>(result_));  // which may delete this
  }
}

}  // namespace qx
