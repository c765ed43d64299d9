#include "engine/application/store_config.h"

#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "protocol/channel/session_manager.h"

namespace qx {
namespace {

using shared::Json;

// Each false: the value is not what it should be.

bool DeserializeSignatureConfig(const Json& value) {
  int32_t most = 0;
  if (value.Get("maxNew", &most) && most >= 0) config::SetAppInt("SignatureMaxNum", most);
  const Json* const templates = value.Find("template");
  if (!templates || !templates->IsArray()) return false;
  config::SetAppString("SignatureTemplates", shared::JsonWrite(*templates));
  return true;
}

bool DeserializeRemoveWebADsConfig(const Json& value) {
  if (value.type() != Json::kTrue && value.type() != Json::kFalse) return false;
  config::SetAppBool("RemoveWebmailAdTail", value.type() == Json::kTrue);
  return true;
}

bool DeserializeQuestionnaireConfig(const Json& value) {
  if (!value.IsObject()) return false;
  config::SetAppBool("EnableQuestionnaire", value.Get("enable", false));
  config::SetAppString("QuestionnaireUrl", value.Get("url", std::string()));
  return true;
}

constexpr std::pair<const char*, bool (*)(const Json&)> kKeys[] = {
    {"store_key_signature_config", DeserializeSignatureConfig},
    {"store_key_remove_webmail_ad_tail", DeserializeRemoveWebADsConfig},
    {"store_key_questionnaire_config", DeserializeQuestionnaireConfig}};

}  // namespace

void LoadStoreConfig() {
  if (!xqp::HasChannelServices()) return;
  std::vector<std::string> keys;
  for (const auto& [key, deserialize] : kKeys) keys.push_back(key);
  protocol::SendStoreConfigRequest(keys, DidLoadStoreConfig);
}

void DidLoadStoreConfig(bool success, const protocol::StoreValues& values) {
  config::ConfigService* const service = config::GetAppConfigService();
  if (!success || !service) {
    LOG(ERROR) << "DidLoadStoreConfig: Failed load store config.";
    return;
  }
  for (const auto& [key, deserialize] : kKeys) {
    const auto found = values.find(key);
    if (found == values.end()) {
      LOG(WARNING) << "DidLoadStoreConfig: Failed load store config. name=" << key;
    } else if (!deserialize(found->second)) {
      LOG(ERROR) << key << ": Failed deserialize config.";
    }
  }
  service->Serialize();
}

}  // namespace qx
