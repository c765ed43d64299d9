/*
 * Shows one member of a mail group as a row, with tools to write, copy, rename, invite and more.
 * Clicks from the tools bubble up to OnClick, which tells them apart by control name; keys and the
 * context menu come through HandleMessage. What is visible follows from renaming_, menu_open_, the
 * pointer, the focus, the role and the width, and UpdateTools works it out anew whenever one of
 * those it depends on changes. Renaming and inviting are requests that end later in a callback,
 * while the commands of the menu go to chosen_.
 */
#include "ui/mail_qun/mail_qun_member_item.h"

#include "engine/cloud/qun_flows.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/window/offered_data.h"
#include "shared/thread_manager.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_write_window/compose.h"
#include "ui/menu/menu_ex.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/photo_helper.h"

namespace ui {
namespace {

constexpr int kPortraitOf32 = 5;
// Unscaled widths. Below the first, the copy and write buttons go and the menu offers them
// instead; below the second, the notes about the member go too.
constexpr int kRoomForTools = 600, kRoomForNotes = 480;

}  // namespace

void CopyNamedAddress(Window* window, const std::string& name, const std::string& address) {
  platform::SetClipboard({.text = FormatNamedAddress(name, address)});
  ShowToast(window->GetHandle(), ToastWindow::kIconOk, "STRID_QUN_COPY_URL_SUCCESS");
}

MailQunMemberItem::MailQunMemberItem(entity::QunMember member, QunMemberRole role, MenuCallback chosen)
    : member_(std::move(member)), role_(role), chosen_(std::move(chosen)) {}

MailQunMemberItem::~MailQunMemberItem() = default;

void MailQunMemberItem::DoInit() {
  constexpr int kLongestName = 20;
  BuildBoxFromXmlCached(this, "main_window/mail_qun/mail_qun_member_item.xml");
  Find<Label>("lab_name")->SetText(member_.Name);
  Find("lab_name")->SetToolTipText(member_.Name);
  Find<Label>("lab_member_address")->SetText(member_.Email);
  Find("lab_member_address")->SetToolTipText(member_.Email);
  Find("icon_group_owner")->SetVisible(role_.is_owner);
  Find("icon_self")->SetVisible(role_.is_self && !role_.is_owner);
  Find<RichEdit>("rch_edt_name")->SetLimitText(kLongestName);
  photo_ = std::make_unique<PhotoHelper>(Find("icon_member"), kPortraitOf32, "../cloud_profile/photo64x64.svg");
  photo_->Load(member_.Name, member_.Email);
  AttachBubbledEvent(kEventClick, [this](const EventArgs& args) { return OnClick(args.sender->GetName()); });
  for (const EventType type : {kEventMouseEnter, kEventMouseLeave, kEventSetFocus}) {
    AttachBubbledEvent(type, [this](const EventArgs&) {
      UpdateTools();
      return true;
    });
  }
  AttachBubbledEvent(kEventKillFocus, [this](const EventArgs&) {
    // Put off until the focus has arrived, because HasFocus asks where it is now.
    shared::PostTaskToMain(ToWeakCallback([this] { UpdateTools(); }));  // it may go to one of the tools
    return true;
  });
  AttachResize([this](const EventArgs&) {
    FitWidth();
    return true;
  });
  Find("box_name")->AttachResize([this](const EventArgs& args) {
    constexpr int kPencil = 24, kPill = 42;
    const int room = GetWindow()->UnscaleInt(args.sender->GetWidth());
    // The name shares its line with the pencil and at most one pill, since the owner's own row
    // shows just the owner's. In a room of 300 an owner's name gets 300 - 24 - 42 = 234, another
    // member's 276. The address has the full width.
    const int beside_name = kPencil + (role_.is_owner || role_.is_self ? kPill : 0);
    Find("lab_name")->SetMaxWidth(std::max(room - beside_name, 0));
    Find("lab_member_address")->SetMaxWidth(room);
    return true;
  });
  Find("rch_edt_name")->AttachReturn([this](const EventArgs&) {
    SaveName();
    return true;
  });
  UpdateTools();
}

// member_ and role_ stay as they were given, so a row for which this is false can't be brought up
// to date and has to be made anew.
bool MailQunMemberItem::Shows(const entity::QunMember& member, const QunMemberRole& role) const {
  return member.Email == member_.Email && member.Name == member_.Name && member.QX == member_.QX && role == role_;
}

// Walks up from the focused control, so the row also counts as focused while one of its buttons or
// the edit has the focus. Without a window the answer is false.
bool MailQunMemberItem::HasFocus() const {
  const Control* at = GetWindow() ? GetWindow()->GetFocusControl() : nullptr;
  while (at && at != this) at = at->GetParent();
  return at;
}

void MailQunMemberItem::UpdateTools() {
  // An open menu counts like the pointer, which has left the row for the menu by then. Renaming
  // hides the tools whatever else holds.
  const bool shown = !renaming_ && (menu_open_ || IsUnderPointer() || HasFocus());
  SetBkImage(shown ? "file='../public/item/member.svg' corner='8,8,8,8'" : "");
  Find("box_op")->SetVisible(shown);
  Find("box_modify_name")->SetVisible(shown && (role_.is_self || role_.manages));
  // DoInit calls this before there is a layout; a width of 0 counts as wide, so the notes don't
  // start hidden.
  const bool wide = GetWidth() == 0 || GetWidth() >= Scale(kRoomForNotes);
  Find("lab_qx")->SetVisible(member_.QX && !shown && !renaming_ && wide);
  Find("lab_not_qx")->SetVisible(wide);
  Find("box_not_qx")->SetVisible(!member_.QX && !renaming_);
}

void MailQunMemberItem::FitWidth() {
  const bool wide = GetWidth() >= Scale(kRoomForTools);
  Find("btn_copy")->SetVisible(wide);
  Find("btn_write_mail")->SetVisible(wide);
  UpdateTools();
}

void MailQunMemberItem::HandleMessage(const EventArgs& args) {
  if (args.type == kEventContextMenu) return ShowMoreMenu();
  // Keys are taken only from the row itself: Return on a focused button, or in the edit during
  // renaming, must not start a mail.
  if (args.type == kEventKeyDown && args.sender == this && !renaming_) {
    if (args.key == platform::kKeyReturn && args.lparam == 0) {
      WriteMailTo(GetShownAccount(), {{member_.Name, member_.Email}});
      return;
    }
    if (args.key == platform::kKeyUp || args.key == platform::kKeyDown) {
      return Move(args.key == platform::kKeyDown ? 1 : -1);
    }
  }
  // No test of the sender here, because the focus is in the edit while renaming.
  if (args.type == kEventKeyDown && args.key == platform::kKeyEscape && renaming_) return Rename(false);
  HBox::HandleMessage(args);
}

void MailQunMemberItem::Move(int way) {
  // Where there is no neighbour, the focus stays on this row.
  Control* const next = GetParent()->GetItemAt(GetParent()->GetItemIndex(this) + way);
  if (next) next->SetFocusByKey();
}

bool MailQunMemberItem::OnClick(const std::string& name) {
  if (name == "btn_write_mail") WriteMailTo(GetShownAccount(), {{member_.Name, member_.Email}});
  if (name == "btn_copy") CopyNamedAddress(GetWindow(), member_.Name, member_.Email);
  if (name == "btn_modify_name") Rename(true);
  if (name == "btn_modify_name_cancel") Rename(false);
  if (name == "btn_modify_name_ok") SaveName();
  if (name == "btn_send_invite_mail") Invite();
  if (name == "btn_more") ShowMoreMenu();
  return false;
}

void MailQunMemberItem::ShowMoreMenu() {
  MenuItems items;
  // The lambda keeps `command` as a bare pointer until the item is chosen, so pass string literals
  // here.
  const auto add = [&](const char* command, const char* text_id) {
    items.push_back({.menu_name = command, .text_id = text_id, .chosen = ToWeakCallback([this, command] {
                                                                 // The member goes as a copy, because what the
                                                                 // command sets off may remove this row while the
                                                                 // member is still in use.
                                                                 chosen_(command, entity::QunMember(member_));
                                                               })});
  };
  // ShowMoreMenu relies on FitWidth here: a button that was hidden for lack of room comes back as
  // a menu item.
  if (!Find("btn_copy")->IsVisible()) add("copy", "STRID_LOGIN_COPY_EMAIL_ADDRESS");
  if (!Find("btn_write_mail")->IsVisible()) add("send_mail", "STRID_MAIL_SEND_MAIL");
  entity::ContactView contact;
  // One command with two texts: whoever is already a contact can be viewed, others can be added.
  add("join_to_contact_list",
      cache::FindContact(member_.Email, &contact) ? "STRID_MAIL_WRITE_CONTACT_VIEW_CONTACT" : "STRID_CONTACT_ADD");
  // The owner's row offers neither, even to somebody who manages the group.
  if (role_.manages && !role_.is_owner) {
    add("transfer_qun", "STRID_QUN_TRANSFER_QUN");
    add("remove_member", "STRID_QUN_REMOVE_MEMBER");
  }
  const Rect button = Find("btn_more")->GetPosWithScrollOffset();
  const Point below = platform::ToScreen(GetWindow()->GetHandle(), {button.left, button.bottom + Scale(2)});
  auto* const menu = new MenuEx;
  if (!menu->Show(items, below)) return;
  // Set only once the menu shows, since the handler below is what clears it; otherwise the tools
  // would stay visible for good.
  menu_open_ = true;
  menu->AttachWindowClose(ToWeakCallback([this](const EventArgs&) {
    menu_open_ = false;
    UpdateTools();
    return true;
  }));
  menu->AdjustPosition();
}

// The name.

void MailQunMemberItem::Rename(bool on) {
  // Asked before the edit is hidden, as the focus may be lost with it. Afterwards the row takes
  // the focus, so the arrow keys go on working from here.
  const bool had_focus = HasFocus();
  renaming_ = on;
  Find("box_name")->SetVisible(!on);
  Find("box_name_edit")->SetVisible(on);
  UpdateTools();
  if (!on && had_focus) SetFocus();
  if (!on) return;
  auto* const edit = Find<RichEdit>("rch_edt_name");
  edit->SetText(Find<Label>("lab_name")->GetText());
  edit->SetFocus();
  edit->SetSelAll();
}

void MailQunMemberItem::SaveName() {
  const auto qun = cache::GetMailQunCache()->GetQunInfo(member_.QunAddress);
  // Return in the edit and the OK button both lead here. Nothing is sent outside renaming or when
  // the group has left the cache.
  if (!renaming_ || !qun) return;
  std::string name(Trim(Find<RichEdit>("rch_edt_name")->GetText()));
  // An emptied field falls back to the part of the address before the "@". A name that equals the
  // old one ends the renaming without a request.
  if (name.empty()) name = member_.Email.substr(0, member_.Email.find('@'));
  if (name == member_.Name) return Rename(false);
  // Disabled until DidSaveName, so that the name can't be changed or sent again while the request
  // runs.
  Find("box_name_edit")->SetEnabled(false);
  wait_.Start(GetWindow());
  qx::UpdateQunMemberNameFlow::Start(member_.QunAddress, member_.Email, name, qun->OwnerEmail,
                                     ToWeakCallback([this](const shared::ErrorPtr& error) { DidSaveName(error); }));
}

// The row is made anew when the observers have heard of the name.
void MailQunMemberItem::DidSaveName(const shared::ErrorPtr& error) {
  wait_.Stop();
  Find("box_name_edit")->SetEnabled(true);
  // After an error the edit stays open with the typed name, ready for another try.
  error ? ShowError(error) : Rename(false);
}

void MailQunMemberItem::Invite() {
  const auto qun = cache::GetMailQunCache()->GetQunInfo(member_.QunAddress);
  if (!qun) return;
  // The invitation is sent with the owner's address and name, whoever presses the button.
  qx::QunService::InviteMembers(qun->OwnerEmail, qun->OwnerName, member_.Email, member_.Name,
                                ToWeakCallback([this](const shared::ErrorPtr& error) {
                                  if (error) return ShowError(error);
                                  ShowToast(GetWindow()->GetHandle(), ToastWindow::kIconOk,
                                            "STRID_QUN_SUCCESS_DEFAULT");
                                }));
}

void MailQunMemberItem::ShowError(const shared::ErrorPtr& error) {
  using qx::QunService;
  const WindowId window = GetWindow()->GetHandle();
  ShowToast(window, ToastWindow::kIconError,
            QunService::IsRefusal(error, QunService::kOutOfLimit) ? "STRID_QUN_ERROR_OUT_LIMITE"
            : QunService::IsRefusal(error, QunService::kSpam)     ? "STRID_QUN_ERROR_TRIGGER_ANTI_SPAM"
                                                                  : "STRID_QUN_ERROR_DEFAULT");
  // The toast appears in this case too; the refresh is for a cached group that no longer agrees
  // with the server.
  if (QunService::IsOutOfDate(error)) qx::RefreshMailQuns(false);
}

}  // namespace ui
