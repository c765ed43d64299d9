#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "engine/accounts/exchange_probe.h"
#include "entity/account.h"
#include "entity/published_server_config.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "protocol/base/mail_operation.h"
#include "shared/error.h"

namespace qx {

// A server that may be the account's.
struct DetectInfo {
  enum Type { kSMTP = 1, kPOP3 = 2, kIMAP = 3, kActiveSync = 4 };

  std::string user, pass, host;
  std::string domain;  // ActiveSync: the Windows domain of the login
  std::string url;     // ActiveSync: instead of host, port and security. Neither it nor a host: it is found by the user
  as::ServerPtr stored;  // ActiveSync: what the account has, whose device and keys go on to count
  int port = 0;          // 0: the usual one
  entity::ConnectionSecurity security = entity::ConnectionSecurity::Clear;
  int type = 0;
  bool localPartUser = false;  // the login name is the part of the address before its last "@"
  int32_t retentionTime = -1;  // POP3
  int32_t backupType = 0;
};
int GetUsualPort(const DetectInfo& server);                // of its type and security
std::string BuildActiveSyncURL(const DetectInfo& server);  // "": it has to be found
void SetServerConfig(const DetectInfo& server, entity::AccountConfig* config);

// Finds out which server settings of an account work: tries one candidate after another with a real login, and takes
// the first of each protocol that succeeds. A connection in the clear is only for a server that cannot encrypt. Without
// a probe of SMTP the first SMTP candidate is taken as it is; it is not probed either when none for receiving works.
// Each login has 15 s. Lives on the UI thread with its owner; who drops it hears nothing more.
class AccountConfigDetectFlow {
 public:
  // meta.type of the record: the kind of the account, 0 when nothing works. The error then tells why the last
  // candidate failed. Its address and names are the caller's to fill in.
  using Callback = std::function<void(const shared::ErrorPtr& error, std::unique_ptr<entity::AccountInfo> account)>;

  void AddServerConfig(const DetectInfo& candidate) { queue_.push_back(candidate); }
  // The servers of the protocol for which most speaks. Null: no candidate.
  void SetAccount(const std::string& address, const std::string& password, const ServerConfig* servers);
  void Start(bool detect_smtp, Callback callback);      // once
  void Cancel();                                        // the answer still comes
  const DetectInfo& failed() const { return failed_; }  // with an error: the server that it is about. type 0: none

 private:
  // The steps, in the order in which they run; again from the first for each candidate.
  void Detect();
  void DetectMailServer();
  void VerifyLogin();
  void DetectActiveSync();
  void DidDetectActiveSync(const shared::ErrorPtr& error, const as::ServerPtr& server);
  void DidVerify(const shared::ErrorPtr& error);
  bool IsHopeless(const DetectInfo& candidate) const;
  void TakeServerConfig();
  void Finish();

  template <class Operation>
  void Verify(mail::SessionInfoPtr info);
  bool HasFound(int type) const;
  entity::AccountKind ChooseAccountKind() const;

  std::deque<DetectInfo> queue_;
  DetectInfo candidate_;  // the one that is tried
  DetectInfo failed_;
  platform::Timer patience_;
  bool timed_out_ = false;
  bool may_be_clear_ = false;  // the candidate, which is tried with encryption first
  std::shared_ptr<mail::MailOperation> operation_;
  std::unique_ptr<ExchangeProbe> exchange_;
  bool detect_smtp_ = false, cancelled_ = false;
  shared::ErrorPtr error_;
  entity::AccountInfo result_;
  Callback callback_;
  platform::WeakBinder weak_;
};

}  // namespace qx
