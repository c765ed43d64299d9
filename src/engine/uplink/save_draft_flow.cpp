#include "engine/uplink/save_draft_flow.h"

namespace qx {

void SaveDraftFlow::FinishWith(const shared::ErrorPtr& error) {
  const auto self = shared_from_this();
  if (const DoneCallback callback = std::exchange(callback_, nullptr)) callback(error);
  Finish();
}

}  // namespace qx
