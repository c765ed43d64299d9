#include "engine/accounts/heard_logins.h"

#include <set>

#include "model/cache/accounts.h"
#include "model/lookup/session_info.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "protocol/base/session_services.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

using ReachObserver = std::function<void(int64_t account, const shared::ErrorPtr& error)>;
ReachObserver& GetReachObserver() {
  static ReachObserver observer;
  return observer;
}

// With other credentials somebody has only tried a password.
bool HasLogin(int64_t account, const mail::SessionInfo& tried) {
  const mail::SessionInfoPtr own = CreateReceivingSessionInfo(account);
  return own && own->GetKey() == tried.GetKey() && own->HasCredentialsOf(tried);
}

}  // namespace

void HearLogin(int64_t id, bool accepted) {
  using Asked = std::set<int64_t>;  // in this run
  const cache::AccountMetaPtr account = cache::GetAccountMeta(id);
  if (!account) return;
  const bool worked = cache::GetAccountConfig(id)->Authentication;
  if (!accepted && (platform::Lazy<Asked>::Get()->insert(id).second || worked)) {
    LOG(WARNING) << "The server refuses the login of " << LogAccountKey(account->key());
    GetServices().logins->OnLoginRefused(*account);
  } else if (accepted && !worked) {
    cache::UpdateAccountAuthentication(id, true);
    notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified, *account);
  }
}

void HearLogins() {
  mail::GetSessionServices().did_log_in = [](const mail::SessionInfoPtr& info, bool accepted) {
    shared::PostTaskToMain([info, accepted] {
      for (const int64_t account : cache::GetAccountIds()) {
        if (HasLogin(account, *info)) HearLogin(account, accepted);
      }
    });
  };
  mail::GetSessionServices().did_reach = [](const mail::SessionInfoPtr& info, const shared::ErrorPtr& error) {
    shared::PostTaskToMain([info, error] {
      for (const int64_t account : cache::GetAccountIds()) {
        if (HasLogin(account, *info)) HearReach(account, error);
      }
    });
  };
}

void HearReach(int64_t account, const shared::ErrorPtr& error) {
  if (const ReachObserver observer = GetReachObserver()) observer(account, error);
}

void SetReachObserver(ReachObserver observer) {
  GetReachObserver() = std::move(observer);
}

}  // namespace qx
