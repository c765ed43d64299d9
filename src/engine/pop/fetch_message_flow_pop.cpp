#include "engine/pop/fetch_message_flow_pop.h"

#include "engine/server_ids/server_place.h"
#include "shared/thread_manager.h"

namespace qx {

void FetchMessageFlowPop::DoFetch() {
  const auto fetch = [this](const storage::ServerPlace& place) {
    if (!storage::IsValidRemoteId(place.remote_id)) return FinishWith(nullptr, {});
    job_.Run(mail_.account_id, place.remote_id,
             weak_.Bind([this](const shared::ErrorPtr& error, const std::shared_ptr<const std::string>& text) {
               FinishWith(error, {.text = text});
             }));
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mail = mail_] { return FindServerPlace(mail); }, weak_.Bind(fetch));
  if (!posted) FinishWith(MakeNoAccountError("qx::FetchMessageFlowPop"), {});
}

}  // namespace qx
