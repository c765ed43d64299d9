/*
 * Fetches the text of one stored mail from the POP3 server again. The database thread looks up its
 * place on the server and its stored size, the job then fetches it, and DidFetch refuses a text
 * that is shorter than that size.
 */
#include "engine/pop/fetch_message_flow_pop.h"

#include "engine/server_ids/server_place.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

void FetchMessageFlowPop::DoFetch() {
  struct Stored {
    storage::ServerPlace place;
    entity::MailMetaPtr meta;
  };
  const auto find = [mail = mail_] {
    Stored stored{.place = FindServerPlace(mail)};
    storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mail.account_id);
    if (provider) provider->GetMailMeta(mail.mail_id, &stored.meta, storage::RowScope::kAll);
    return stored;
  };
  const auto fetch = [this](const Stored& stored) {
    // Ends without an error and without a text, so the receiver must check the text too.
    if (!storage::IsValidRemoteId(stored.place.remote_id)) return FinishWith(nullptr, {});
    size_ = stored.meta ? stored.meta->Size : 0;
    job_.Run(mail_.account_id, stored.place.remote_id,
             weak_.Bind([this](const shared::ErrorPtr& error, const std::shared_ptr<const std::string>& text) {
               DidFetch(error, text);
             }));
  };
  const bool posted = shared::PostTaskForResult(shared::QX_DB, find, weak_.Bind(fetch));
  // The lookup will not run, so the answer has to be given here.
  if (!posted) FinishWith(MakeNoAccountError("qx::FetchMessageFlowPop"), {});
}

void FetchMessageFlowPop::DidFetch(const shared::ErrorPtr& error, const std::shared_ptr<const std::string>& text) {
  // With a stored size of 5000, a text of 4200 bytes is an error and one of 5000 or more is passed
  // on.
  if (error || !text || static_cast<int64_t>(text->size()) >= size_) return FinishWith(error, {.text = text});
  FinishWith(mail::MakeMailError("POP3", mail::ErrorCode::Fetch, "The message came shorter than before"), {});
}

}  // namespace qx
