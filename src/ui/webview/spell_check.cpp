/*
 * Brings the stored choice about spell checking to the browser profile, with US English as its
 * language. Without a profile nothing happens.
 */
#include "ui/webview/spell_check.h"

#include "model/notify/notification_center.h"
#include "platform/web/web_profile.h"
#include "ui/base/sys_setting.h"

namespace ui {

void ApplySpellCheck() {
  if (const auto profile = platform::web::WebProfile::Own()) {
    profile->SetSpellCheck(GetSysSettingConfig().EnableSpellCheck, {"en-US"});
  }
}

void EnableSpellCheck(bool on) {
  // Stored first, since ApplySpellCheck reads the setting back.
  SetSysSetting(&config::SysSettingConfigValue::EnableSpellCheck, on);
  ApplySpellCheck();
  notify::SpellCheckNotification::GetList()->Notify(&notify::SpellCheckNotificationObserver::OnSpellCheckChanged, on);
}

}  // namespace ui
