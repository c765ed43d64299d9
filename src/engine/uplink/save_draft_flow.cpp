/*
 * Ends a draft upload: after success the hook hears of lost files first, then the callback gets
 * the result, at most once.
 */
#include "engine/uplink/save_draft_flow.h"

namespace qx {

void SaveDraftFlow::FinishWith(const shared::ErrorPtr& error) {
  const auto self = shared_from_this();
  if (!error && !lost_.empty() && GetLostFilesHook()) GetLostFilesHook()({account_id_, mail_id_}, lost_);
  if (const DoneCallback callback = std::exchange(callback_, nullptr)) callback(error);
  Finish();
}

LostFilesHook& GetLostFilesHook() {
  static LostFilesHook hook;
  return hook;
}

}  // namespace qx
