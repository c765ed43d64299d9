/*
 * Shows a small card about one mail address at the pointer and runs the commands on it.
 * ShowContactSimpleWindow brings an open card forward or creates and places a new one; InitWindow
 * fills it from contact_, which the constructor has completed from the cache. A click goes from
 * OnClick to Run, whose result decides whether the card closes. It also closes on losing the
 * focus, except while menu_open_ is set for its own menu.
 */
#include "ui/contacts/contact_simple_window.h"

#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/window/offered_data.h"
#include "platform/window/screen.h"
#include "shared/address_text.h"
#include "ui/contacts/contact_window.h"
#include "ui/correspondences/correspondences_window.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_write_window/compose.h"
#include "ui/menu/menu_ex.h"
#include "ui/toast/image_view_window.h"
#include "ui/toast/toast_window.h"
#include "ui/utils/photo_helper.h"

namespace ui {
namespace {

constexpr int kPortraitKind = 6;

// One id per address, by which ActivateOpen finds a card that is already there.
std::string MakeId(const std::string& address) {
  return "ContactSimpleWindow" + address;
}

}  // namespace

void ShowContactSimpleWindow(WindowId parent, int64_t account, const std::string& name, const std::string& address) {
  constexpr int kLeftOfPointer = 180;
  if (address.empty() || DialogWindow::ActivateOpen(MakeId(address))) return;
  qx::Statistics::IncreaseCount("op_contact_card_show_count");
  auto* const window = new ContactSimpleWindow(parent, {.AccountId = account, .Name = name, .email = address});
  if (!window->CreateOver(parent, {.kind = platform::WindowOptions::kTool})) return;
  const Point pointer = platform::GetCursorPosition();
  const Size size = window->GetInitSize();
  const Rect room = platform::GetMonitorAt({pointer.x, pointer.y, pointer.x + 1, pointer.y + 1}).work_area;
  // The pointer lies 180 units from the left edge unless the card would leave the work area: at
  // scale 1, with room from 0 to 1920, a width of 400 and the pointer at 1900, left is 1520. The
  // inner max keeps the bounds in order when the card is larger than the room.
  const int left =
      std::clamp(pointer.x - window->ScaleInt(kLeftOfPointer), room.left, std::max(room.left, room.right - size.width));
  const int top = std::clamp(pointer.y, room.top, std::max(room.top, room.bottom - size.height));
  platform::SetRect(window->GetHandle(), {left, top, left + size.width, top + size.height});
  window->ShowWindow();
}

ContactSimpleWindow::ContactSimpleWindow(WindowId parent, const entity::ContactView& contact)
    : DialogWindow(MakeId(contact.email), "contact", "contact_simple_window.xml"),
      parent_(parent),
      contact_(contact),
      account_(contact.AccountId) {
  // The name is the stored one, else the given one, else made from the address. account_ keeps the
  // given account, whatever is written into contact_ here.
  cache::FindContact(contact.email, &contact_);
  if (contact_.Name.empty()) contact_.Name = contact.Name;
  if (contact_.Name.empty()) contact_.Name = shared::GetMailUser(contact.email);
}

ContactSimpleWindow::~ContactSimpleWindow() = default;

void ContactSimpleWindow::InitWindow() {
  FindControl<RichEdit>("rch_contact_name")->SetText(contact_.Name);
  auto* const address = FindControl<Label>("lb_email");
  address->SetText(contact_.email);
  address->SetToolTipText(contact_.email);
  // An id above 0 means a stored contact; for others the button offers to add one. Run makes the
  // same distinction.
  if (contact_.CID <= 0) FindControl<Button>("btn_view_contact")->SetTextId("STRID_MAIL_WRITE_ADD_CONTACT");
  portrait_ =
      std::make_unique<PhotoHelper>(FindControl("head_portrait"), kPortraitKind, "../public/portrait/default60x60.svg");
  portrait_->Load(contact_.Name, contact_.email);
  CloseOnAccountEvent(account_);
}

void ContactSimpleWindow::OnFocus(bool focused) {
  // The base class may end the window, so the flag is taken first and asked before a member is
  // read.
  const WeakFlag alive = GetWeakFlag();
  DialogWindow::OnFocus(focused);
  if (!alive.expired() && !focused && !menu_open_) Close(1);
}

void ContactSimpleWindow::OnClick(const std::string& name) {
  const WeakFlag alive = GetWeakFlag();
  if (Run(name) && !alive.expired()) Close(1);
}

bool ContactSimpleWindow::Run(const std::string& command) {
  using qx::Statistics;
  if (command == "btn_copy") {
    platform::SetClipboard({.text = contact_.email});
    ShowToast(parent_, ToastWindow::kIconOk, "STRID_COPY_SUCCESS");
    Statistics::IncreaseCount("op_contact_card_copy_count");
  } else if (command == "btn_write_mail") {
    Statistics::IncreaseCount("op_contact_card_write_mail_count");
    WriteMailTo(account_, {entity::MailAddress(contact_.Name, contact_.email)});
  } else if (command == "btn_view_correspondence") {
    Statistics::IncreaseCount("op_correspondences_from_contact_card");
    ShowCorrespondencesWindow(contact_.Name, {contact_.email});
  } else if (command == "btn_view_contact") {
    const bool stored = contact_.CID > 0;
    Statistics::IncreaseCount(stored ? "op_contact_card_view_count" : "op_contact_card_add_count");
    ShowContactWindow(contact_, stored);
  } else if (command == "head_portrait") {
    return portrait_->HasPhoto() && ShowContactPhoto(portrait_->GetAddress());
  } else {
    if (command == "bb_manage") ShowManageMenu();
    return false;
  }
  return true;
}

void ContactSimpleWindow::ShowManageMenu() {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_);
  if (!account) return;
  // The sender items work on a mail, so one is made up with just the account and the sender. It is
  // shared because the menu callback needs it after this method has returned.
  const auto mail = std::make_shared<entity::MailMeta>();
  mail->account_id = account_;
  mail->Froms = entity::MailAddress(contact_.Name, contact_.email);
  MenuItems items;
  MailMenuHandler::AddSenderItem(&items, mail, MailMenuHandler::kAggregateSender);
  if (!entity::TraitsOf(account->type).has_own_rules) {
    MailMenuHandler::AddSenderItem(&items, mail, MailMenuHandler::kMoveAllOfSender);
  }
  const Rect place = FindControl("bb_manage")->GetPos();
  auto* const menu = new MenuEx;
  // Set before Show, because the menu may take the focus while it opens and OnFocus would then
  // close the card. If Show fails it is taken back, or losing the focus would no longer close the
  // card.
  menu_open_ = true;
  if (!menu->Show(items, platform::ToScreen(GetHandle(), {place.left, place.bottom}))) {
    menu_open_ = false;
    return;
  }
  menu->SetShowCallback(MailMenuHandler::DecorateSenderItems);
  menu->SetCallback(
      MailMenuHandler::ToMenuCallback(ToWeakCallback([this, mail](const MailMenuHandler::Command& command) {
        Close(1);
        MailMenuHandler::OnMenuSingleCallback(parent_, mail, MailMenuHandler::kReadWindowMenu, command);
      })));
  // Makes up for the focus loss that OnFocus ignored: the card goes unless the focus has come back
  // to it.
  menu->AttachWindowClose(ToWeakCallback([this](const EventArgs&) {
    menu_open_ = false;
    if (platform::GetFocusedWindow() != GetHandle()) Close(1);
    return true;
  }));
  menu->AdjustPosition();
}

}  // namespace ui
