/*
 * Goes through the start of an ActiveSync session step by step and reports the settings that
 * worked. Run begins with Autodiscover if there is no url, else with Options; then come Provision,
 * if the server offers it, and one real command. CheckLogin goes straight to that command. The
 * steps share server_, which each fills further and from which GetServer makes a fresh copy for
 * the next request. Each step's request is kept in a member while it runs, and all ends lead
 * through Finish.
 */
#include "engine/accounts/exchange_probe.h"

#include "engine/frame/login_hosts.h"
#include "platform/base/log.h"
#include "platform/http/url.h"
#include "protocol/exchange/folder_commands.h"
#include "protocol/exchange/user_information.h"
#include "shared/version.h"

namespace qx {
namespace {

// Needs an error that is not null. The code counts only together with the domain, as other domains
// may use the same number.
bool IsLoginRefused(const shared::ErrorPtr& error) {
  return error->domain == "Exchange Http Error" && error->code == 401;
}

// It has let the client in, and wants a new policy or another address, which the next command finds out.
bool IsLetIn(const shared::ErrorPtr& error) {
  return !error || (error->domain == "Exchange Http Error" && (error->code == 449 || error->code == 451));
}

}  // namespace

void ExchangeProbe::Run(entity::ActiveSyncServerConfig server, Callback done) {
  server_ = std::move(server);
  done_ = std::move(done);
  // Has to be read before the id is filled in below: a device id that came along means a stored
  // account, and TryCommand chooses its command by that.
  has_account_ = !server_.device_id.empty();
  // The policy that it accepts counts for this device.
  if (!has_account_) server_.device_id = shared::ClientId::GetInstance()->Get();
  server_.url.empty() ? Autodiscover() : Options();
}

void ExchangeProbe::CheckLogin(const as::ServerPtr& server, Callback done) {
  server_ = *server;
  done_ = std::move(done);
  // has_account_ keeps its initial true here, so the command asks for user information and does
  // not list folders.
  only_login_ = true;
  TryCommand();
}

void ExchangeProbe::Autodiscover() {
  const as::AutoDiscover::Trust trust = {.hosts = GetLoginHosts(server_.user), .asks_openly = true};
  discovery_ = std::make_unique<as::AutoDiscover>(server_.user, server_.pass, trust);
  discovery_->Start(std::bind_front(&ExchangeProbe::DidAutodiscover, this));
}

void ExchangeProbe::DidAutodiscover(as::AutoDiscover::Code code, const std::string& address,
                                    const std::string& server) {
  if (code == as::AutoDiscover::kOtherHost) return Fail(kExchangeOtherHost, server);
  if (code != as::AutoDiscover::kFound) {
    const bool refused = code == as::AutoDiscover::kLoginRefused;
    return Fail(refused ? kExchangeLoginRefused : kExchangeNotFound, "Exchange.Failed autodiscover");
  }
  LOG(INFO) << "Autodiscover detect url success : " << server;
  // Both the url and the user's name may differ from what was typed; the later steps log in with
  // what was found.
  server_.url = server;
  server_.user = address;
  Options();
}

void ExchangeProbe::Options() {
  options_ = std::make_unique<as::ProtocolCommandGetter>(GetServer(), false);
  options_->Start([this](const shared::ErrorPtr& error, uint32_t commands, uint32_t versions) {
    DidOptions(error, commands, versions);
  });
}

void ExchangeProbe::DidOptions(const shared::ErrorPtr& error, uint32_t commands, uint32_t versions) {
  constexpr uint32_t kOldest = 0x8;  // 12.1
  constexpr uint32_t kNeeded = as::kSync | as::kSendMail | as::kFolderSync;
  if (error) return Fail(IsLoginRefused(error) ? kExchangeLoginRefused : kExchangeNoAnswer, error->description);
  // Compared as one number: 7, which is all bits below 0x8, is too old, while 0x8 or any higher
  // bit is enough, whatever lower bits stand beside it.
  if (versions < kOldest) {
    LOG(WARNING) << "Exchange server support version is too low :" << versions;
    return Fail(kExchangeTooOld, "Exchange server support version is too low.");
  }
  if ((commands & kNeeded) == 0) {
    LOG(WARNING) << "Exchange server commands isn't enough :" << commands;
    return Fail(kExchangeTooOld, "Exchange server commands isn't enough");
  }
  server_.supported_version = static_cast<int32_t>(versions);
  server_.supported_command = static_cast<int32_t>(commands);
  // A server that does not offer the policy command is tried without a policy key.
  commands& as::kProvision ? Provision() : TryCommand();
}

void ExchangeProbe::Provision() {
  provision_ = std::make_unique<as::Provision>(GetServer());
  provision_->Start([this](const std::string& policy_key, const shared::ErrorPtr& error) {
    if (error) {
      LOG(WARNING) << "Provision: " << error;
      return Fail(kExchangeNoPolicy, "Provision Error");
    }
    // The key must be in server_ before TryCommand, which copies the settings into its request.
    server_.policy_key = policy_key;
    TryCommand();
  });
}

void ExchangeProbe::TryCommand() {
  // Generic, because the two commands have different types. An answer that is missing becomes
  // status 0, which DidTryCommand does not take for a success.
  const auto prepare = [this](auto command) {
    command->server = GetServer();
    command_ =
        std::make_unique<as::ExchangeRequest>(command, [this](const auto& answer, const shared::ErrorPtr& error) {
          DidTryCommand(answer ? answer->status : 0, error);
        });
  };
  has_account_ ? prepare(std::make_shared<as::UserInformationRequestSerializer>())
               : prepare(std::make_shared<as::FolderSyncRequestSerializer>());
  command_->Start();
}

void ExchangeProbe::DidTryCommand(int status, const shared::ErrorPtr& error) {
  // Status and folders do not matter here. A policy or address error, 449 or 451, still proves the
  // login, and any other error is passed on unchanged.
  if (only_login_) return Finish(IsLetIn(error) ? nullptr : error);  // whatever else it says
  if (error && IsLoginRefused(error)) return Fail(kExchangeLoginRefused, error->description);
  // Only status 1 without an error shows that the server serves the user.
  if (error || status != 1) return Fail(kExchangeNoFolders, "Exchange.Prefetch exchange folders error");
  Finish(nullptr);
}

void ExchangeProbe::Fail(ExchangeProbeError code, const std::string& description) {
  Finish(shared::MakeNetError(code, kExchangeErrorDomain, description));
}

void ExchangeProbe::Finish(const shared::ErrorPtr& error) {
  if (!error) {
    // The domain follows the url that worked, which may come from Autodiscover; if it cannot be
    // parsed, the old value stays.
    const auto url = platform::http::Url::Parse(server_.url);
    if (url) server_.server_domain = url->host();
  }
  const Callback done = std::exchange(done_, nullptr);
  // After a failure the settings go along as well, filled as far as the steps got.
  done(error, GetServer());
}

}  // namespace qx
