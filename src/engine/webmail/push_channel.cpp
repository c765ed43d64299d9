/*
 * Starts push for a client id and equips the webmail core for its calls: a listener makes push
 * refresh its tokens, and a provider yields the request context of an account. Stop ends push
 * alone.
 */
#include "engine/webmail/push_channel.h"

#include "engine/webmail/request_context_getter.h"
#include "protocol/channel/session_manager.h"
#include "protocol/push/push_service.h"
#include "protocol/rorav/core.h"

namespace qx {
namespace {

struct ServicePushChannel final : PushChannel {
  void Start(const std::string& client_id) override {
    // Without channel services the core gets neither listener nor provider from here.
    if (!xqp::HasChannelServices()) return;
    auto* const push = xqp::PushServiceHolder::GetInstance();
    push->Startup(client_id);
    auto* const core = rorav::Core::GetInstance();
    core->SetTokenListener([push] { push->RefreshTokens(); });
    core->SetContextProvider(std::make_shared<RequestContextGetter>());
  }
  void Stop() override { xqp::PushServiceHolder::GetInstance()->Shutdown(); }
};

}  // namespace

std::unique_ptr<PushChannel> MakePushChannel() {
  return std::make_unique<ServicePushChannel>();
}

}  // namespace qx
