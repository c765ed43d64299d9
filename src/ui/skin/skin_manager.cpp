/*
 * Holds the list of built-in skins and turns a skin into the encrypted JSON text of a setting and
 * back. SkinToJson encrypts with the machine key; SkinFromJson tries that key first and turns to
 * the fixed key only when the first result is no JSON object. To get a full entry, a caller fills
 * in the id and lets FindSkin copy the rest over it.
 */
#include "ui/skin/skin_manager.h"

#include "shared/security.h"

namespace ui {

shared::Json SkinInfo::ToJson() const {
  shared::Json object = shared::Json::MakeObject();
  object.Set("id", id);
  object.Set("name", name);
  object.Set("description", description);
  object.Set("url", url);
  object.Set("md5", md5);
  object.Set("is_native", is_native);
  return object;
}

bool SkinInfo::FromJson(const shared::Json& value) {
  value.Get("id", &id);
  value.Get("name", &name);
  value.Get("description", &description);
  value.Get("url", &url);
  value.Get("md5", &md5);
  value.Get("is_native", &is_native);
  // Every object counts as read, even one without an id, so a caller must check the fields it
  // needs.
  return value.IsObject();
}

void SkinInfo::SetToDefault() {
  *this = SkinInfo();
  id = "default";
  name = "默认";
}

SkinManager::SkinManager() {
  static constexpr const char* kSkins[][2] = {
      {"default", "默认"}, {"sea_blue", "海蓝"}, {"forest_green", "森绿"}, {"gravel_red", "砾红"}};
  for (const auto& [id, name] : kSkins) {
    SkinInfo& skin = skins_.emplace_back();
    skin.id = id;
    skin.name = name;
  }
}

bool SkinManager::FindSkin(SkinInfo* skin) const {
  const auto found = std::ranges::find(skins_, skin->id, &SkinInfo::id);
  if (found == skins_.end()) return false;
  *skin = *found;
  return true;
}

std::string SkinManager::SkinToJson(const SkinInfo& skin) {
  return shared::EncryptWithMachineKey(shared::JsonWrite(skin.ToJson()));
}

bool SkinManager::SkinFromJson(std::string_view stored, SkinInfo* skin) {
  if (stored.empty()) return false;
  // Some versions stored it under the fixed key.
  return skin->FromJson(shared::JsonRead(shared::DecryptWithMachineKey(stored))) ||
         skin->FromJson(shared::JsonRead(shared::DecryptWithFixedKey(stored)));
}

}  // namespace ui
