/*
 * Turns the push service's word of new mail into a Push for single accounts. The constructor
 * registers a classifier whose callback hands user names to OnNewMails, while registering an
 * account subscribes it to mail messages.
 */
#include "engine/webmail/push_service_rorav.h"

#include <algorithm>

#include "protocol/push/push_service.h"
#include "protocol/rorav/token_manager.h"

namespace qx {

PushServiceRorav::PushServiceRorav() {
  xqp::PushServiceHolder::GetInstance()->RegisterClassifier(std::make_unique<xqp::PushMessageClassifierForEmail>(
      [](const std::vector<std::string>& users) { GetInstance()->OnNewMails(users); }));
}

void PushServiceRorav::DoRegister(int64_t account) {
  xqp::PushServiceHolder::GetInstance()->Subscribe(xqp::SubscribeType::kEmail, account);
}

void PushServiceRorav::DoUnregister(int64_t account) {
  xqp::PushServiceHolder::GetInstance()->Unsubscribe(xqp::SubscribeType::kEmail, account);
}

void PushServiceRorav::OnNewMails(const std::vector<std::string>& users) const {
  for (const int64_t account : accounts()) {
    // Push names users, not accounts, so the token links the two. An account without a token is
    // passed over.
    const auto token = rorav::TokenManager::GetInstance()->FindToken(account);
    if (token && std::ranges::count(users, token->user) > 0) Push(account);
  }
}

}  // namespace qx
