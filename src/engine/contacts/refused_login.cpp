/*
 * Keeps in each account's settings the day on which a calendar or contact server refused the
 * login, so that IsRefused can hold for the next 30 days.
 */
#include "engine/contacts/refused_login.h"

#include <cstdlib>

#include "model/settings/config_service_manager.h"
#include "platform/base/time.h"

namespace qx {
namespace {

const char* GetKey(DavService service) {
  return service == DavService::kCalendars ? "CalendarsRefused" : "ContactsRefused";
}

int32_t Today() {
  constexpr int64_t kDayMs = 86'400'000;
  return static_cast<int32_t>(platform::NowMs() / kDayMs);
}

}  // namespace

void NoteRefusal(int64_t account, DavService service) {
  config::ConfigService* const settings = config::GetAccountConfigService(account);
  if (!settings) return;
  settings->SetInt(GetKey(service), Today());
  settings->Serialize();
}

bool IsRefused(int64_t account, DavService service) {
  constexpr int kDays = 30;
  const config::ConfigService* const settings = config::GetAccountConfigService(account);
  // Refused on day 20000, it holds through day 20029 and no longer on day 20030. The absolute
  // difference lets it lapse too when the clock is set back by 30 days or more. The 0 that
  // ForgetRefusals writes lies decades away from today.
  return settings && std::abs(Today() - settings->GetInt(GetKey(service))) < kDays;
}

void ForgetRefusals(int64_t account) {
  config::ConfigService* const settings = config::GetAccountConfigService(account);
  if (!settings) return;
  for (const DavService service : {DavService::kCalendars, DavService::kContacts}) settings->SetInt(GetKey(service), 0);
  settings->Serialize();
}

}  // namespace qx
