#pragma once

// Hosts of Google that have a way of their own. Those of the maker stand in services.json (shared/service_settings.h).

#define QUORVANE_GOOGLE_CALENDAR_HOST "apidata.googleusercontent.com"
// Where a password still opens the calendars.
#define QUORVANE_GOOGLE_PASSWORD_CALENDAR_HOST "www.google.com"
