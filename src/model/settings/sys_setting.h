#pragma once

#include <cstdint>

#include "shared/json.h"

namespace config {

// The switches of the windows, and the tips that the user has seen: the record under "SysSetting". Members are named
// as their keys.
struct SysSettingConfigValue final : shared::JsonSeriable {
  bool NeverShowRemindTip = false;
  bool FirstTimeUseTranslate = true;
  bool ShowPromotionTip = true;
  bool NeverShowSyncCloudContactTip = false;
  int32_t ShowFeaturesWindow = 0;
  bool ShowLogoRedTip = true;
  bool ApplySession = true;
  bool AggregationPromotion = true;
  bool ShowMailPhoto = true;
  bool FixedThreeColumn = true;
  int32_t CustomDpi = 0;
  int32_t PrefixLan = 0;
  bool CheckDiskNotify = true;
  bool AggregateNotify = true;
  bool ShowGDPRProtocol = true;
  bool SkinFuncDot = true;
  bool EnableSpellCheck = true;

  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;
};

// UI thread. Before the settings are loaded: the defaults, and nothing is stored.
SysSettingConfigValue GetSysSetting();
void StoreSysSetting(const SysSettingConfigValue& value);

}  // namespace config
