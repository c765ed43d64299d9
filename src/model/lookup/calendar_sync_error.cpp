/*
 * Remembers the last calendar sync failure of each account in one map for the whole process, and
 * sorts it into the short words by which windows choose their explanation.
 */
#include "model/lookup/calendar_sync_error.h"

#include <map>

#include "model/cache/accounts.h"
#include "platform/base/exit_manager.h"
#include "shared/mail_domains.h"

namespace ui {
namespace {

struct CalendarSyncErrors {
  std::map<int64_t, shared::ErrorPtr> by_account;
};

auto& GetErrors() {
  return platform::Lazy<CalendarSyncErrors>::Get()->by_account;
}

}  // namespace

void SetCalendarSyncError(int64_t account, const shared::ErrorPtr& error) {
  // Null is never stored, so the readers below may dereference what they find.
  if (error) {
    GetErrors()[account] = error;
  } else {
    GetErrors().erase(account);
  }
}

std::string GetCalendarSyncErrorSource(int64_t account) {
  constexpr uint32_t kForbidden = 403;
  const auto found = GetErrors().find(account);
  if (found == GetErrors().end()) return "";
  const shared::Error& error = *found->second;
  // The two special domains are asked for before the category, which would otherwise make them
  // "program" or "net".
  if (error.domain == kLostEvents) return "lost";
  if (error.domain == kRefusedEvent) return "refused";
  if (error.category != shared::Error::kNet) return "program";
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  // Code 403 gives "caldav" only if the server domain passes the check too; elsewhere, or when the
  // account is gone, it stays "net".
  return config && error.code == kForbidden && shared::IsQQMailDomain(config->GetServerDomain()) ? "caldav" : "net";
}

int64_t GetRefusedEvent(int64_t account) {
  const auto found = GetErrors().find(account);
  // user_info must begin with a decimal number, or std::stoll throws.
  return found == GetErrors().end() || found->second->domain != kRefusedEvent ? 0
                                                                              : std::stoll(found->second->user_info);
}

}  // namespace ui
