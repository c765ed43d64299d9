/*
 * Ties the general notification delegate to the list of shortcut events.
 */
#pragma once

#include "engine/lock/shortcut_manager.h"
#include "model/notify/delegates.h"

namespace win {

class ShortcutNotificationDelegate final : public notify::Delegate<qx::ShortcutNotification> {};

}  // namespace win
