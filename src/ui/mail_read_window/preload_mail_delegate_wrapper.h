#pragma once

#include <set>

#include "engine/fetching/mail_list_preload_flow_scheduler.h"

namespace ui {

// For who chooses the mails that are fetched ahead: it knows which have failed. A subclass that overrides
// OnPreloadFinished calls this one first.
class PreloadMailDelegateWrapper : public qx::PreloadMailDelegate {
 public:
  void OnPreloadFinished(const entity::MailKey& mail, const shared::ErrorPtr& error, const entity::MailMetaPtr& meta,
                         bool lacks_pictures) override {
    if (error) failed_ids_.insert(mail);
  }

 protected:
  std::set<entity::MailKey> failed_ids_;
};

}  // namespace ui
