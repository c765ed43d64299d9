#include "ui/mail_write_window/recipients/sender_list_menu.h"

#include "model/cache/account_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/photo_creator.h"

namespace ui {
namespace {

constexpr int kPortraitKind = 2;  // of qx::GetAvatarSize
constexpr int kPortraitSide = 22, kRowFrame = 50;

std::string GetRowName(const SenderEntry& sender) {
  return FormatString("%lld:%s", sender.account, sender.address);
}

}  // namespace

bool SenderListMenu::ShowMenu(Point screen, const SenderEntry& current, const std::vector<SenderEntry>& senders) {
  if (!Init("mail_write_account_list.xml", screen)) return false;
  photos_.photo_ready = [this](const std::string& address, const std::string& path) { SetPhoto(address, path); };
  photos_.photo_loaded = [this](bool not_found, const std::string& address, const std::string& path) {
    if (!not_found) SetPhoto(address, path);
  };
  auto* const list = FindControl<ListBox>("menu_frame");
  int width = list->GetFixedWidth();
  for (const SenderEntry& sender : senders) width = std::max(width, AddSenderItem(sender, sender == current));
  list->SetFixedWidthInPixels(width);
  FitShadow();
  const WeakFlag alive = GetWeakFlag();
  AdjustPosition();
  if (!alive.expired()) list->ScrollItemToTop(GetRowName(current));
  return true;
}

void SenderListMenu::SetSenderCallback(std::function<void(const SenderEntry&)> chosen) {
  SetCallback([chosen = std::move(chosen)](const std::string& name, const std::string&) {
    const size_t colon = name.find(':');
    if (colon != std::string::npos) chosen({std::stoll(name), name.substr(colon + 1)});
  });
}

int SenderListMenu::AddSenderItem(const SenderEntry& sender, bool is_current) {
  auto* const row = new CMenuElementUI;
  row->SetName(GetRowName(sender));
  FindControl<ListBox>("menu_frame")->Add(row);
  BuildBoxFromXmlCached(row, "mail_write_window/sender_list_item.xml");
  row->SetDataID("change_account");
  row->SetToolTipText(sender.address);
  row->FindSubControl("icon_selected_dot")->SetVisible(is_current);

  bool is_alias = false;
  std::string text = FormatSenderAddress(sender.account, sender.address, &is_alias);
  if (is_alias) text = "--" + text;
  auto* const label = static_cast<Label*>(row->FindSubControl("lab_text"));
  label->SetText(text);

  Control* const mask = row->FindSubControl("icon_avatar_mask");
  row->AttachMouseEnter([this, mask](const EventArgs& args) {
    mask->SetVisible(true);
    return OnItemMouseEnter(args);
  });
  row->AttachMouseLeave([mask](const EventArgs&) {
    mask->SetVisible(false);
    return true;
  });
  row->AttachClick([this](const EventArgs& args) { return OnItemClick(args); });

  Control* const portrait = row->FindSubControl("icon_avatar");
  portraits_.emplace(sender.address, portrait);
  std::string name;
  GetSenderDisplayName(sender.account, sender.address, &name, &is_alias);
  PhotoCreator::GetInstance()->Create(
      std::string(shared::Utf16Prefix(name, 1)), kPortraitKind, GetDpi(),
      ToWeakCallback([portrait = WeakReference<Control>(portrait)](const std::string& path) {
        if (portrait && portrait->GetBkImage().empty() && !path.empty()) portrait->SetBkImage(path);
      }));
  cache::GetPhotoCache()->RequestContactPhoto(sender.address);
  return platform::MeasureText(text, GetFont(label->GetFont()), platform::kTextSingleLine).width +
         ScaleInt(kRowFrame + kPortraitSide);
}

void SenderListMenu::SetPhoto(const std::string& address, const std::string& path) {
  if (path.empty() || !platform::PathExists(path)) return;
  const auto [first, last] = portraits_.equal_range(address);
  for (auto portrait = first; portrait != last; ++portrait) {
    if (!portrait->second) continue;
    portrait->second->SetBkImage(path);
    portrait->second->SetBorderRound(kPortraitSide, kPortraitSide);
    portrait->second->SetClip(true);
  }
}

}  // namespace ui
