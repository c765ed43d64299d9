#pragma once

#include <cstdint>
#include <string>

#include "shared/error.h"

// Why the calendars of an account were last not synchronised: a flow says it, windows explain it. UI thread.
namespace ui {

void SetCalendarSyncError(int64_t account, const shared::ErrorPtr& error);  // null: it worked
// "": no failure, "program", "net", or "caldav": the provider wants the user to switch the service on.
std::string GetCalendarSyncErrorSource(int64_t account);

}  // namespace ui
