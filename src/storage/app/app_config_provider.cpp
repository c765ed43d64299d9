#include "storage/app/app_config_provider.h"

#include <charconv>

#include "shared/security.h"

namespace storage {
namespace {

AppConfigProvider* current = nullptr;

}  // namespace

AppConfigProvider* GetAppConfigProvider() {
  return current;
}

void SetAppConfigProvider(AppConfigProvider* provider) {
  current = provider;
}

bool AppConfigProvider::Initialize() {
  return OpenTable("AppConfig");
}

bool AppConfigProvider::Upgrade() {
  return RunInTransaction([this] { return SealClearJson("PromotionRule") && SealClearJson("PromotionSysList"); });
}

std::string AppConfigProvider::GetText(std::string_view key) const {
  std::string text;
  Get(key, &text);
  return text;
}

std::string AppConfigProvider::GetCustomProxyConfig() const {
  return shared::DecryptWithMachineKey(GetText("CustomProxyConfig"));
}

bool AppConfigProvider::SetCustomProxyConfig(const std::string& text) {
  const std::string sealed = shared::EncryptWithMachineKey(text);
  return !sealed.empty() && Set("CustomProxyConfig", sealed);
}

std::string AppConfigProvider::GetRoravPK() const {
  return shared::DecryptWithFixedKey(GetText("RoravPK"));
}

bool AppConfigProvider::SetRoravPK(const std::string& key) {
  if (key.empty()) return false;
  const std::string sealed = shared::EncryptWithFixedKey(key);
  return !sealed.empty() && SetBlob("RoravPK", sealed);
}

std::vector<uint32_t> AppConfigProvider::GetForceChangedCorpConfigVersion() const {
  const std::string text = GetText("ForceChangedCorpConfigVersion");
  std::vector<uint32_t> numbers;
  const char* position = text.data();
  const char* const end = position + text.size();
  if (text.size() > 1 && text[0] == '0' && text[1] != '.') return {};
  while (true) {
    uint32_t number = 0;
    const auto [next, error] = std::from_chars(position, end, number);
    if (error != std::errc()) return {};
    numbers.push_back(number);
    if (next == end) return numbers;
    if (*next != '.') return {};
    position = next + 1;
  }
}

}  // namespace storage
