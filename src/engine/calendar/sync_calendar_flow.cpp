/*
 * Runs one sync as a chain of callbacks: discovery, uplink, downlink, then Finish. DidDownlink can
 * lead back once to discovery, when the calendars are not found, and once to the uplink, when
 * edits were joined. The flags that limit this live as long as the run.
 */
#include "engine/calendar/sync_calendar_flow.h"

#include "platform/base/log.h"

namespace qx {

void SyncCalendarFlow::Start() {
  LOG(INFO) << "Begin sync calendar for account : " << account_;
  DoDiscover(false);
}

void SyncCalendarFlow::DoDiscover(bool anew) {
  discovered_anew_ = anew;
  discovery_.emplace(account_,
                     [this](const CalDavServer* server, const shared::ErrorPtr& error) { DidDiscover(server, error); });
  discovery_->Start(anew);
}

void SyncCalendarFlow::DidDiscover(const CalDavServer* server, const shared::ErrorPtr& error) {
  if (!server) return Finish(error);
  server_ = *server;
  uint64_t needed = webdav::kAllowPropfind;
  if (!server_.is_corporate) needed |= webdav::kAllowReport;
  // Every needed bit has to be there: a corporate server passes with PROPFIND alone, another one
  // needs REPORT too.
  if ((server_.allowed_methods & needed) != needed) {
    return Finish(shared::MakeLogicError(0, "Logical", "allowed options cannot meet minimal requirement."));
  }
  DoUplink();
}

void SyncCalendarFlow::DoUplink() {
  uplink_.emplace(account_, server_, [this](const std::set<int64_t>* stale, const shared::ErrorPtr& error) {
    if (!stale) return Finish(error);
    uplink_error_ = error;
    // A second uplink ends the run, or uplink and downlink could follow each other without end.
    // Its error replaces that of the first.
    uplinked_again_ ? Finish(uplink_error_) : DoDownlink(*stale);
  });
  uplink_->Start();
}

void SyncCalendarFlow::DoDownlink(const std::set<int64_t>& stale) {
  joins_edits_ = !stale.empty();
  downlink_.emplace(account_, server_, stale, [this](const shared::ErrorPtr& error) { DidDownlink(error); });
  downlink_->Start();
}

void SyncCalendarFlow::DidDownlink(const shared::ErrorPtr& error) {
  // The calendars may have moved since they were found.
  if (error && error->category == shared::Error::kNet && error->code == 404 && !downlink_->found_calendars() &&
      !discovered_anew_) {
    return DoDiscover(true);
  }
  if (!error && std::exchange(joins_edits_, false)) {  // what has come of both sides' changes goes up
    uplinked_again_ = true;
    return DoUplink();
  }
  // An error of the downlink goes before one kept from the uplink.
  Finish(error ? error : uplink_error_);
}

}  // namespace qx
