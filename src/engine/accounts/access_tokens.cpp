/*
 * Answers sessions that need an access token. They ask on their own threads and block there, while
 * the renewal runs on the UI thread, where all who wait for the same refresh token share one
 * request. The result comes back through a promise, which the waiting thread looks at in short
 * steps so that it can be cancelled.
 */
#include "engine/accounts/access_tokens.h"

#include <chrono>
#include <future>
#include <map>
#include <set>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/sockets/blocking_stream.h"
#include "protocol/base/session_services.h"
#include "protocol/services/oauth_provider.h"
#include "protocol/services/oauth_token_manager.h"
#include "shared/address_text.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

using mail::SessionServices;
using oauth::OAuthTokenManager;

// UI thread.
class TokenRenewals {
 public:
  using Callback = std::function<void(int outcome, const std::string& token)>;

  void Renew(const mail::SessionInfo& info, const std::string& refused, Callback callback) {
    const std::string &user = info.user(), &permission = info.oauth_token();
    const std::string known = OAuthTokenManager::GetInstance()->GetAccessToken(user, permission);
    // Somebody else's renewal may have ended between the question and this task. Without this
    // look, a late one would renew a fresh token again.
    if (!known.empty() && known != refused) return callback(OAuthTokenManager::kRefreshed, known);  // meanwhile
    // Answered without asking the provider.
    if (permission.empty() || refused_.contains(permission)) return callback(OAuthTokenManager::kRefused, "");
    std::vector<Callback>& waiting = waiting_[permission];
    waiting.push_back(std::move(callback));
    // Only the first one starts a request; the others are called by DidRenew().
    if (waiting.size() > 1) return;
    // The provider comes from the address's domain, else from the server, else it is Google.
    const auto of_domain = oauth::FindProviderOfDomain(shared::GetMailDomain(user));
    const auto of_server = oauth::FindProviderOfServer(info.host());
    OAuthTokenManager::GetInstance()->RefreshToken(
        user, of_domain.value_or(of_server.value_or(oauth::kGoogle)), permission,
        [this, permission](int outcome, const std::string& token) { DidRenew(permission, outcome, token); });
  }

 private:
  void DidRenew(const std::string& permission, int outcome, const std::string& token) {
    if (outcome == OAuthTokenManager::kRefused) refused_.insert(permission);
    // Taken out before the callbacks run: one that calls Renew() again then starts a new list
    // instead of changing the one that is gone through here.
    const auto waiting = waiting_.extract(permission);
    for (const Callback& callback : waiting.mapped()) callback(outcome, token);
  }

  std::map<std::string, std::vector<Callback>> waiting_;  // by refresh token
  std::set<std::string> refused_;                         // refresh tokens
};

// Blocks for up to a minute, so it must not run on the UI thread, which has to do the renewal.
// `token` is to be used only with Ok: otherwise it may still be the refused one.
SessionServices::Token GetToken(const mail::SessionInfo& info, const std::string& refused,
                                platform::Canceller* canceller, std::string* token) {
  constexpr int kPatienceMs = 60'000, kStepMs = 50;
  using enum SessionServices::Token;
  *token = OAuthTokenManager::GetInstance()->GetAccessToken(info.user(), info.oauth_token());
  if (!token->empty() && *token != refused) return Ok;
  // Shared, because the answer may come after this function has given up, and then still needs a
  // promise to go to.
  const auto answer = std::make_shared<std::promise<std::pair<int, std::string>>>();
  auto renewed = answer->get_future();
  const bool asked = shared::PostTaskToMain([answer, info, refused] {
    platform::Lazy<TokenRenewals>::Get()->Renew(info, refused, [answer](int outcome, const std::string& text) {
      answer->set_value({outcome, text});
    });
  });
  // Up to 1,200 steps of 50 ms, so a cancel is noticed within about one step. When the task could
  // not be posted, there is no wait at all.
  for (int waited = 0; asked && waited < kPatienceMs && !canceller->cancelled(); waited += kStepMs) {
    if (renewed.wait_for(std::chrono::milliseconds(kStepMs)) != std::future_status::ready) continue;
    const auto [outcome, text] = renewed.get();
    *token = text;
    if (outcome == OAuthTokenManager::kRefreshed) return Ok;
    // Refused only when the provider said so; a failed request, a timeout and a cancel are all
    // Unreachable.
    return outcome == OAuthTokenManager::kRefused ? Refused : Unreachable;
  }
  return Unreachable;
}

}  // namespace

void ServeAccessTokens() {
  mail::GetSessionServices().get_access_token = GetToken;
}

}  // namespace qx
