#include "engine/cloud/velmark_core.h"

#include <algorithm>
#include <map>

#include "model/cache/accounts.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/channel/session_manager.h"
#include "shared/service_settings.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"

namespace qx {
namespace {

constexpr std::string_view kSession = "BRLN_SESS=", kUser = "P_INFO=";

// "" without it.
std::string FindCookie(const std::vector<std::string>& cookies, std::string_view begin) {
  const auto found = std::ranges::find_if(cookies, [=](const std::string& one) { return one.starts_with(begin); });
  return found == cookies.end() ? "" : found->substr(begin.size());
}

std::vector<std::string> SplitCookies(std::string_view header) {
  std::vector<std::string> cookies;
  while (!header.empty()) {
    const size_t end = std::min(header.find(';'), header.size());
    if (const auto cookie = shared::TrimAscii(header.substr(0, end)); !cookie.empty()) cookies.emplace_back(cookie);
    header.remove_prefix(std::min(end + 1, header.size()));
  }
  return cookies;
}

using Cores = std::map<int64_t, VelmarkCore>;
using ContactsLogins = std::map<int64_t, std::unique_ptr<VelmarkLoginObserver>>;

class VelmarkLogins final : public rorav::TokenProvider {
 public:
  void GetTokenInfo(int64_t account, rorav::TokenCallback callback) override {
    const VelmarkCore* const core = GetVelmarkCore(account);
    callback(core ? core->GetToken() : nullptr, nullptr);
  }
  void Invalidate(int64_t account) override {
    if (VelmarkCore* const core = GetVelmarkCore(account)) core->Invalidate();
  }
};

class VelmarkContext final : public rorav::RequestContext {
 public:
  explicit VelmarkContext(int64_t account) : account_(account) {}
  rorav::TokenProvider* GetTokenProvider() override { return platform::Lazy<VelmarkLogins>::Get(); }
  int64_t GetAccountId() const override { return account_; }

 private:
  const int64_t account_;
};

}  // namespace

VelmarkCore* GetVelmarkCore(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config || !config->Enterprise) return nullptr;
  return &platform::Lazy<Cores>::Get()->try_emplace(account, account).first->second;
}

// The session.

bool VelmarkCore::AcceptCookies(const std::vector<std::string>& cookies) {
  return !FindCookie(cookies, kSession).empty() && !FindCookie(cookies, kUser).empty();
}

void VelmarkCore::SetCookies(const std::vector<std::string>& cookies) {
  stale_ = false;
  failed_at_ = 0;
  cache::SetVelmarkCookies(account_, cookies);
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_);
  if (!config) return;
  shared::PostTaskToDb([account = account_, session = config->VelmarkConfig] {
    storage::AccountConfigProvider* const provider = storage::GetAccountConfigProvider(account);
    if (!provider || !provider->SetVelmarkConfig(session)) LOG(WARNING) << "Velmark session was not stored.";
  });
}

rorav::TokenInfoPtr VelmarkCore::GetToken() const {
  const std::vector<std::string> cookies = cache::GetVelmarkCookies(account_);
  if (!AcceptCookies(cookies)) return nullptr;
  const auto token = std::make_shared<rorav::TokenInfo>();
  const std::string user = FindCookie(cookies, kUser);
  token->user = token->aid = user.substr(0, user.find('|'));
  token->brln_sess_cookie = FindCookie(cookies, kSession);
  token->cookie_mode = true;
  return token;
}

bool VelmarkCore::HasJustFailed() const {
  constexpr int64_t kPauseMs = 600'000;
  return failed_at_ != 0 && platform::TicksMs() - failed_at_ < kPauseMs;
}

// The check.

void VelmarkCore::CheckLogin() {
  if (asking_) return;
  if (!stale_ && AcceptCookies(cache::GetVelmarkCookies(account_))) {
    return Tell([](const VelmarkLoginObserver::Callbacks& callbacks) { callbacks.verified(); });
  }
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_);
  if (!config || !xqp::HasChannelServices()) return DidAnswer(false, {});
  asking_ = true;
  const auto request = std::make_shared<xqp::VelmarkCookieRequest>(config->GetUserName(), config->GetPassword());
  request->SetResponse(std::make_shared<xqp::VelmarkCookieResponse>());
  request->Start(weak_.Bind([this](xqp::RequestStatus status, const std::shared_ptr<xqp::JsonResult>& result) {
    asking_ = false;
    const bool answered = status == xqp::RequestStatus::kSuccess;
    DidAnswer(answered, answered ? static_cast<const xqp::VelmarkCookieResult&>(*result) : xqp::VelmarkCookieResult());
  }));
}

void VelmarkCore::DidAnswer(bool answered, const xqp::VelmarkCookieResult& result) {
  using Callbacks = VelmarkLoginObserver::Callbacks;
  const std::vector<std::string> cookies = SplitCookies(result.cookie);
  if (answered && AcceptCookies(cookies)) {
    SetCookies(cookies);
    return Tell([](const Callbacks& callbacks) { callbacks.verified(); });
  }
  LOG(WARNING) << "Velmark login account " << account_ << " code " << result.code;
  failed_at_ = platform::TicksMs();
  const std::string marker = shared::GetServiceText("enterprise_login.sms_page_marker");
  if (answered && !result.code.empty() &&
      result.code == shared::GetServiceText("enterprise_login.switch_on_sms_code")) {
    Tell([](const Callbacks& callbacks) { callbacks.need_open_sms(); });
  } else if (answered && !result.web_url.empty() && !marker.empty()) {
    Tell([&](const Callbacks& callbacks) { callbacks.need_sms(result.web_url, marker, result.cookie); });
  } else {
    Tell([&](const Callbacks& callbacks) { callbacks.failed(result.code); });
  }
}

// An observer that is told may end itself or others, or start again.
void VelmarkCore::Tell(const Answer& answer) {
  std::vector<VelmarkLoginObserver*> waiting;
  std::ranges::copy_if(observers_, std::back_inserter(waiting), &VelmarkLoginObserver::waiting_);
  for (VelmarkLoginObserver* observer : waiting) {
    if (!observers_.contains(observer) || !std::exchange(observer->waiting_, false)) continue;
    const VelmarkLoginObserver::Callbacks callbacks = observer->callbacks_;
    answer(callbacks);
  }
}

VelmarkLoginObserver::VelmarkLoginObserver(int64_t account, Callbacks callbacks)
    : core_(GetVelmarkCore(account)), callbacks_(std::move(callbacks)) {
  if (core_) core_->AddObserver(this);
}

VelmarkLoginObserver::~VelmarkLoginObserver() {
  if (core_) core_->RemoveObserver(this);
}

void VelmarkLoginObserver::Start() {
  if (!core_) return Callbacks(callbacks_).failed("");  // it may end this
  waiting_ = true;
  core_->CheckLogin();
}

void VelmarkContactsLogin(int64_t account, std::function<void(bool ready)> callback) {
  const VelmarkCore* const core = GetVelmarkCore(account);
  if (!core) return callback(true);
  if (core->HasJustFailed()) return callback(false);
  static int64_t last = 0;
  auto* const waiting = platform::Lazy<ContactsLogins>::Get();
  const auto tell = [waiting, id = ++last, callback = std::move(callback)](bool ready) {
    waiting->erase(id);
    callback(ready);
  };
  auto observer = std::make_unique<VelmarkLoginObserver>(
      account, VelmarkLoginObserver::Callbacks{.verified = [tell] { tell(true); },
                                               .need_sms = [tell](const auto&...) { tell(false); },
                                               .need_open_sms = [tell] { tell(false); },
                                               .failed = [tell](const auto&) { tell(false); }});
  (waiting->emplace(last, std::move(observer)).first->second)->Start();
}

std::shared_ptr<rorav::RequestContext> MakeVelmarkContext(int64_t account) {
  return std::make_shared<VelmarkContext>(account);
}

}  // namespace qx
