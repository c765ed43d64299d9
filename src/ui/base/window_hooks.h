#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/window/events.h"

namespace entity {
struct MailMeta;
}

namespace ui {

class WindowEx;

// What one family of windows asks of another. Each family fills its lines at the start. An empty hook never pretends:
// the control that would call it is hidden or disabled, or the request fails. UI thread.
struct WindowHooks {
  // Reading. A window that is made with `new` and not yet created; see ShowMailReadWindow.
  std::function<WindowEx*(const std::shared_ptr<const entity::MailMeta>& mail, bool reload_conversation, bool external)>
      make_mail_read_window;
  std::function<WindowEx*(const std::shared_ptr<const entity::MailMeta>& mail, bool external)>
      make_mail_translation_window;

  // Writing.

  // Login and accounts.

  // Contacts.

  // Calendar.

  // Settings.

  // Updates and migration.
};

WindowHooks& GetWindowHooks();

}  // namespace ui
