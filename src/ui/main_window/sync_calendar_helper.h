#pragma once

#include <cstdint>

namespace ui {

// Keeps the calendars in step with their servers: more often while the user looks at them. UI thread.
class SyncCalendarHelper {
 public:
  static void OnCalendarShown(bool shown);  // shown: at once, too, unless that has just been done
  static void DoSync(bool shown);           // starts the period anew

  static void SyncAll();
  static void FindAndSyncAll();  // also looks for calendars that were never found, as after a start without network
  static void SyncAccount(int64_t account);
  static bool HasCalendar(int64_t account);  // on its server, and the user wants it
};

}  // namespace ui
