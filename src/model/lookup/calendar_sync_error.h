#pragma once

#include <cstdint>
#include <string>

#include "shared/error.h"

// Why the calendars of an account were last not synchronised: a flow says it, windows explain it. UI thread.
namespace ui {

inline constexpr char kLostEvents[] = "LostEvents";  // domain of the error: the user decides what becomes of them
// Likewise: the server does not take an event as it is. user_info has its id.
inline constexpr char kRefusedEvent[] = "RefusedEvent";

void SetCalendarSyncError(int64_t account, const shared::ErrorPtr& error);  // null: it worked
// "": no failure, "program", "net", "caldav": the provider wants the user to switch the service on, or "lost" and
// "refused": see above.
std::string GetCalendarSyncErrorSource(int64_t account);
int64_t GetRefusedEvent(int64_t account);  // 0: none

}  // namespace ui
