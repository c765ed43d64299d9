#include "engine/fetching/mail_fetch_service.h"

#include <map>

#include "engine/fetching/fetch_content.h"
#include "engine/fetching/fetch_mail_flow_scheduler.h"
#include "engine/fetching/fetch_part_flow_scheduler.h"
#include "engine/frame/flow_manager.h"
#include "entity/account_traits.h"
#include "entity/attachment_file.h"
#include "model/cache/accounts.h"
#include "platform/base/exit_manager.h"

namespace qx {
namespace {

FetchPartFlowScheduler* GetPartScheduler() {
  return FlowManager::GetInstance()->Get<FetchPartFlowScheduler>();
}

}  // namespace

void FetchMail(int64_t account, int64_t mail, bool content_only, int priority, FetchMailCallbacks callbacks) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const entity::AccountKey key = meta ? meta->key() : entity::AccountKey{account};
  FlowManager::GetInstance()->Get<FetchMailFlowScheduler>()->Fetch(key, mail, content_only, priority,
                                                                   std::move(callbacks));
}

MailFetchService* MailFetchService::GetInstance() {
  return platform::Lazy<MailFetchService>::Get();
}

void MailFetchService::PrefetchContents(int64_t account, const std::vector<int64_t>& mails, int priority) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta || entity::TraitsOf(meta->type).lists_whole_mails) return;
  FlowManager::GetInstance()->Get<FetchContentFlowScheduler>()->StartFetch(account, mails, priority);
}

void MailFetchService::PrefetchContents(const entity::MailMetas& mails, int priority) {
  std::map<int64_t, std::vector<int64_t>> by_account;
  for (const entity::MailMetaPtr& mail : mails) by_account[mail->account_id].push_back(mail->LocalId);
  for (const auto& [account, ids] : by_account) PrefetchContents(account, ids, priority);
}

void FetchAttachment(int64_t account, int64_t mail, int64_t attachment, int priority, DoneCallback done) {
  GetPartScheduler()->FetchAttachment({account, mail, attachment}, priority, std::move(done));
}

int64_t GetAttachmentProgress(int64_t account, int64_t mail, int64_t attachment) {
  return GetPartScheduler()->GetProgress({account, mail, attachment});
}

void CancelAttachmentFetch(int64_t account, int64_t mail, int64_t attachment) {
  GetPartScheduler()->Cancel({account, mail, attachment});
}

bool IsAttachmentDownloaded(const entity::MailAttachment& attachment) {
  return entity::HasWholeFile(attachment);
}

}  // namespace qx
