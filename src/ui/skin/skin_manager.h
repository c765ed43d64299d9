#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/base/exit_manager.h"
#include "shared/json.h"

namespace ui {

// A colour skin of the windows.
struct SkinInfo : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;
  bool IsDefault() const { return id == "default"; }
  void SetToDefault();

  std::string id, name;  // id: its folder in the resource package
  std::string description, url, md5;
  bool is_native = true;  // built in
};

// The skins that the client offers, and the one that is used. UI thread.
class SkinManager {
 public:
  static SkinManager* GetInstance() { return platform::Lazy<SkinManager>::Get(); }

  const std::vector<SkinInfo>& GetSkinList() const { return skins_; }
  bool FindSkin(SkinInfo* skin) const;  // by its id; false, and unchanged: none
  const SkinInfo& GetCurrentSkin() const { return current_; }
  void SetCurrentSkin(const SkinInfo& skin) { current_ = skin; }

  // As the setting "SelectSkin" keeps it.
  static std::string SkinToJson(const SkinInfo& skin);
  static bool SkinFromJson(std::string_view stored, SkinInfo* skin);  // false, and unchanged: not readable

 private:
  friend class platform::Lazy<SkinManager>;
  SkinManager();

  std::vector<SkinInfo> skins_;
  SkinInfo current_;
};

}  // namespace ui
