/*
 * Builds a menu with one row for each sender address and, if asked for, an entry to edit the
 * sender's name. The name of a row carries the account and the address, and the callback reads the
 * choice back from it, so no table of rows is kept. SetSenderCallback has to run before ShowMenu,
 * which looks at offers_name_ while it builds the list.
 */
#include "ui/editor/recipients/sender_list_menu.h"

#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/photo_helper.h"

namespace ui {
namespace {

constexpr int kPortraitKind = 2;  // of qx::GetAvatarSize
constexpr int kPortraitSide = 22, kRowFrame = 50;

// Account 7 gives "7:" and then the address. The callback takes this apart and ShowMenu finds the
// current row by it, so the three must agree on the form.
std::string GetRowName(const SenderEntry& sender) {
  return FormatString("%lld:%s", sender.account, sender.address);
}

}  // namespace

// Both are defined here, where PhotoHelper is a complete type, which the vector of unique_ptr
// needs to destroy its elements.
SenderListMenu::SenderListMenu() = default;
SenderListMenu::~SenderListMenu() = default;

bool SenderListMenu::ShowMenu(Point screen, const SenderEntry& current, const std::vector<SenderEntry>& senders) {
  if (!Init("mail_write_account_list.xml", screen)) return false;
  auto* const list = FindControl<ListBox>("menu_frame");
  int width = list->GetFixedWidth();
  // The width from the layout is the least; the widest row can only enlarge it.
  for (const SenderEntry& sender : senders) width = std::max(width, AddSenderItem(sender, sender == current));
  list->SetFixedWidthInPixels(width);
  if (offers_name_) {
    AppendSeparator();
    AppendItem("edit_sender_name", "edit_sender_name", GetStringById("STRID_MAIL_WRITE_EDIT_SENDER_NAME"));
  }
  FitShadow();
  // The menu can be gone after AdjustPosition, and its list with it, so the flag is asked before
  // the list is touched.
  const WeakFlag alive = GetWeakFlag();
  AdjustPosition();
  if (!alive.expired()) list->ScrollItemToTop(GetRowName(current));
  return true;
}

void SenderListMenu::SetSenderCallback(std::function<void(const SenderEntry&)> chosen,
                                       std::function<void()> edit_name) {
  // Has to be noted before edit_name is moved into the callback below.
  offers_name_ = edit_name != nullptr;
  SetCallback(
      [chosen = std::move(chosen), edit_name = std::move(edit_name)](const std::string& name, const std::string&) {
        // Only the rows of senders have a colon in their name. The first one is the border:
        // std::stoll stops at it, and further colons stay in the address.
        const size_t colon = name.find(':');
        if (colon != std::string::npos) return chosen({std::stoll(name), name.substr(colon + 1)});
        if (edit_name) edit_name();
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
  // The mark is part of the text before it is measured, so the width counts it too.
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

  std::string name;
  GetSenderDisplayName(sender.account, sender.address, &name, &is_alias);
  // The menu owns the helpers, so they last as long as it does and not just for this call.
  portraits_.push_back(std::make_unique<PhotoHelper>(row->FindSubControl("icon_avatar"), kPortraitKind,
                                                     "../public/portrait/default32x32.svg"));
  portraits_.back()->Load(name, sender.address);
  // Frame and portrait add 50 + 22 = 72 units, scaled, to the measured text.
  return platform::MeasureText(text, GetFont(label->GetFont()), platform::kTextSingleLine).width +
         ScaleInt(kRowFrame + kPortraitSide);
}

}  // namespace ui
