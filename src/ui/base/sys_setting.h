#pragma once

#include <type_traits>

#include "model/settings/sys_setting.h"

namespace ui {

// A copy of the flags as they are now.
inline const config::SysSettingConfigValue GetSysSettingConfig() {
  return config::GetSysSetting();
}

// Changes one and stores it.
//   SetSysSetting(&config::SysSettingConfigValue::SkinFuncDot, false);
template <class T>
void SetSysSetting(T config::SysSettingConfigValue::*member, std::type_identity_t<T> value) {
  config::SysSettingConfigValue flags = config::GetSysSetting();
  flags.*member = value;
  config::StoreSysSetting(flags);
}

}  // namespace ui
