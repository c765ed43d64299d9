#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "engine/rules/filter_manager.h"
#include "protocol/proxy/custom_proxy.h"
#include "shared/json.h"

// What the settings page is told, as resources/webui/pages/settings/types.ts reads it. Made of caches and settings. UI
// thread.
namespace ui {

// The ten shortcuts by the names that the page has for them, in the order of qx::Shortcut.
inline constexpr const char* kShortcutNames[] = {"showMainWindow", "writeMail", "recvMail",   "reply",      "replyAll",
                                                 "forward",        "send",      "screenshot", "searchMail", "undo"};

// Everything but "selectedAccountId", "unavailable" and the rules.
shared::Json BuildInitDocument();

shared::Json SerializeAllAccountConfigs();
shared::Json BuildCloudProfile(const std::string& avatar_url);  // "": the page keeps its picture
shared::Json BuildCalendarSettings();
shared::Json BuildAccountCalendars();
shared::Json BuildShortcutSettings();
shared::Json BuildProxySettings();
shared::Json BuildMailTemplates();

// The rules as the page shows them: a move names its folder by that folder's name. Never store these.
qx::FilterManager::Rules TransMailboxIdToName(int64_t account, qx::FilterManager::Rules rules);

proxy::CustomProxy ReadProxy(const shared::Json& object);

}  // namespace ui
