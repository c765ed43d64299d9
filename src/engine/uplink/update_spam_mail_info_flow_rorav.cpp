#include "engine/uplink/update_spam_mail_info_flow_rorav.h"

#include "engine/frame/flow_scheduler.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace qx {

void UpdateSpamMailInfoFlowRorav::Start(bool spam, int64_t account, const entity::MailMetas& mails,
                                        DoneCallback callback) {
  constexpr const char* kName = "qx::UpdateSpamMailInfoFlowRorav";
  const shared::ErrorPtr error =
      cache::GetAccountMeta(account)
          ? shared::MakeLogicError(0, kName, "Spam of this kind of account cannot be reported.")
          : MakeNoAccountError(kName);
  LOG(WARNING) << mails.size() << " mails of account " << account << " are not reported as "
               << (spam ? "spam: " : "not spam: ") << error;
  if (callback) shared::PostTaskToMain([callback = std::move(callback), error] { callback(error); });
}

}  // namespace qx
