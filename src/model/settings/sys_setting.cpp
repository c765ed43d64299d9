/*
 * Turns the record of switches to JSON and back through one shared list of members, and reads or
 * stores it whole through the application's ConfigService.
 */
#include "model/settings/sys_setting.h"

#include "model/settings/config_service_manager.h"

namespace config {
namespace {

constexpr char kKey[] = "SysSetting";

// Record is deduced as const for ToJson and as mutable for FromJson, so both use the same keys. A
// new member needs a line here, or it is neither written nor read.
template <class Record, class Visit>
void VisitMembers(Record& flags, Visit visit) {
  visit("NeverShowRemindTip", flags.NeverShowRemindTip);
  visit("FirstTimeUseTranslate", flags.FirstTimeUseTranslate);
  visit("ShowPromotionTip", flags.ShowPromotionTip);
  visit("NeverShowSyncCloudContactTip", flags.NeverShowSyncCloudContactTip);
  visit("ShowFeaturesWindow", flags.ShowFeaturesWindow);
  visit("ShowLogoRedTip", flags.ShowLogoRedTip);
  visit("ApplySession", flags.ApplySession);
  visit("AggregationPromotion", flags.AggregationPromotion);
  visit("ShowMailPhoto", flags.ShowMailPhoto);
  visit("FixedThreeColumn", flags.FixedThreeColumn);
  visit("CustomDpi", flags.CustomDpi);
  visit("PrefixLan", flags.PrefixLan);
  visit("CheckDiskNotify", flags.CheckDiskNotify);
  visit("AggregateNotify", flags.AggregateNotify);
  visit("ShowGDPRProtocol", flags.ShowGDPRProtocol);
  visit("SkinFuncDot", flags.SkinFuncDot);
  visit("EnableSpellCheck", flags.EnableSpellCheck);
}

}  // namespace

shared::Json SysSettingConfigValue::ToJson() const {
  shared::Json json;
  VisitMembers(*this, [&json](const char* key, auto member) { json.Set(key, member); });
  return json;
}

bool SysSettingConfigValue::FromJson(const shared::Json& value) {
  // The member comes by reference, so that Get writes into this record.
  VisitMembers(*this, [&value](const char* key, auto& member) { value.Get(key, &member); });
  // Tells only whether the value was an object; a missing key does not make it false.
  return value.IsObject();
}

SysSettingConfigValue GetSysSetting() {
  const ConfigService* const service = GetAppConfigService();
  return service ? service->GetRecord<SysSettingConfigValue>(kKey) : SysSettingConfigValue();
}

// Replaces the whole record. To change one switch, take the result of GetSysSetting, alter it and
// pass it here; a fresh record would reset the others to their defaults.
void StoreSysSetting(const SysSettingConfigValue& value) {
  ConfigService* const service = GetAppConfigService();
  if (!service) return;
  service->SetRecord(kKey, value);
  service->Serialize();
}

}  // namespace config
