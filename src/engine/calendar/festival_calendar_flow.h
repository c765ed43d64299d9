#pragma once

#include <memory>
#include <string>

#include "engine/accounts/oauth_switch_status.h"
#include "engine/calendar/calendar_run.h"
#include "protocol/http/url_request.h"

namespace qx {

// Brings the calendar of public holidays, which belongs to no account and is only read. The maker's service says where
// its file is; a new one takes the place of the whole calendar.
class FestivalCalendarFlow final : public CalendarRun {
 public:
  FestivalCalendarFlow();

 private:
  // The steps, in the order in which they run.
  void Start() override;
  void DidGetSettings(const FestivalSettings& settings);
  void DidFindCalendar(const std::string& stored_tag);
  void DidFetchFile(http::Fetcher* fetcher);

  FestivalSettings settings_;
  std::unique_ptr<http::URLRequest> request_;
};

}  // namespace qx
