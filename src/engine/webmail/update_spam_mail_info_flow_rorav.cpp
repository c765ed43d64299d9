/*
 * Sends one request that marks the mails with a valid server id as spam or as not spam, and passes
 * the outcome to the callback.
 */
#include "engine/webmail/update_spam_mail_info_flow_rorav.h"

#include <string>
#include <vector>

#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "storage/mail/server_ids.h"

namespace qx {

void UpdateSpamMailInfoFlowRorav::Start(bool spam, int64_t account, const entity::MailMetas& mails,
                                        DoneCallback callback) {
  std::vector<std::string> ids;
  for (const entity::MailMetaPtr& mail : mails) {
    if (storage::IsValidRemoteId(mail->RemoteId)) ids.push_back(mail->RemoteId);
  }
  // The lambda holds the account and the callback but not this, so the flow object may be gone
  // when the answer comes.
  rorav::Core::GetInstance()->UpdateMessageInfos(
      account, ids, {.spam = spam}, [account, callback = std::move(callback)](const shared::ErrorPtr& error) {
        if (error) LOG(WARNING) << "Mails of account " << account << " are not reported: " << error;
        if (callback) callback(error);
      });
}

}  // namespace qx
