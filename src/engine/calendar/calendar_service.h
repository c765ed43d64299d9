#pragma once

#include <memory>

#include "model/settings/services.h"

namespace qx {

// The calendars of a running client. Those of each account are looked for and brought when it is there.
std::unique_ptr<CalendarService> MakeCalendarService();

}  // namespace qx
