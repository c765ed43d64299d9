/*
 * A modal dialog that collects addresses and has the service invite them to one group. ContactEdit
 * turns what is typed into contacts, and the window listens both to the text and to the count of
 * contacts to keep the button right. Send makes contacts of the rest of the text, filters them
 * through GetInvitees and hands the map to the service. DidSend closes the window on success, or
 * gives the field back to the user on failure. busy_ spans the time between the two.
 */
#include "ui/mail_qun/send_invite_mail_window.h"

#include <algorithm>
#include <utility>

#include "engine/cloud/qun_service.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/thread_manager.h"
#include "ui/framework/label.h"
#include "ui/mail_qun/qun_util.h"

namespace ui {

SendInviteMailWindow::SendInviteMailWindow(std::string address, std::string sender, std::string sender_name)
    : DialogWindow(kName, "mail_qun", "send_invite_mail_window.xml"),
      address_(std::move(address)),
      sender_(std::move(sender)),
      sender_name_(std::move(sender_name)) {}

void SendInviteMailWindow::InitWindow() {
  invitees_ = FindControl<RichEdit>("rchedt_invitee");
  // ContactEditDelegate is a private base, so only code of this class may convert to it.
  // make_unique could not do so by itself, hence the cast here.
  contacts_ = std::make_unique<ContactEdit>(static_cast<ContactEditDelegate*>(this));
  contacts_->Attach(invitees_);
  invitees_->AttachTextChange([this](const EventArgs&) {
    UpdateButton();
    return true;
  });
  UpdateButton();
  invitees_->SetFocus();
}

void SendInviteMailWindow::OnContactCountChanged(int, RichEdit*) {
  FitToContent();
  UpdateButton();
}

void SendInviteMailWindow::UpdateButton() {
  // contacts_ is null until InitWindow has made it.
  if (!contacts_) return;
  // Text that is not yet a contact is enough to turn the button on, because Send converts it
  // first. Whether it is an address is found out only then.
  const bool any = !contacts_->GetTypedTexts(invitees_).empty() || !GetInvitees().empty();
  FindControl("btn_ok")->SetEnabled(any && !busy_);
}

void SendInviteMailWindow::SetBusy(bool busy) {
  busy_ = busy;
  // The focus goes before the field is disabled. OnKey asks whether the field has the focus, so
  // Return does nothing special while the request runs.
  if (busy) KillFocus();
  invitees_->SetEnabled(!busy);
  FindControl("btn_ok")->SetVisible(!busy);
  FindControl("busy")->SetVisible(busy);
  UpdateButton();
}

// Return ends what is typed; when there is nothing, it sends.
bool SendInviteMailWindow::OnKey(const platform::KeyEvent& event) {
  const bool ends = event.down && event.key == platform::kKeyReturn && GetFocusControl() == invitees_;
  if (!ends || !contacts_->GetTypedTexts(invitees_).empty()) return DialogWindow::OnKey(event);
  // One long press of Return must not both end an address and send the mails: the first event
  // turns the text into a contact, and the repeated ones find the field without typed text. They
  // are swallowed here.
  if (!event.repeated && FindControl("btn_ok")->IsEnabled()) Send();
  return true;
}

void SendInviteMailWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close();
  if (name == "btn_ok") Send();
}

// Groups are no members of groups. Providers of whom it is known write their addresses in small letters.
std::map<std::string, std::string> SendInviteMailWindow::GetInvitees() const {
  std::map<std::string, std::string> invitees;
  for (const ContactEditRecord& one : contacts_->GetContacts(invitees_)) {
    const std::string domain = shared::GetMailDomain(one.address);
    if (!one.valid || domain.empty() || IsQunAddress(one.address)) continue;
    const std::string address = shared::IsKnownMailDomain(domain) ? platform::ToLowerAscii(one.address) : one.address;
    invitees.try_emplace(address, one.name.empty() ? one.address : one.name);
  }
  return invitees;
}

void SendInviteMailWindow::Send() {
  // This comes before GetInvitees, or an address typed last and not ended with Return would be
  // left out.
  contacts_->ConvertTypedText(invitees_);
  const std::map<std::string, std::string> invitees = GetInvitees();
  if (busy_) return;
  // The button may be on and still nobody is left, for example when the typed text is no valid
  // address or is that of a group.
  if (invitees.empty()) return ShowToast(GetHandle(), ToastWindow::kIconError, "STRID_QUN_ERROR_NO_INVITEE");
  SetBusy(true);
  qx::QunService::AddMember(address_, GetQunAvatar(address_), sender_, sender_name_, invitees,
                            ToWeakCallback([this](const shared::ErrorPtr& error) { DidSend(error); }));
}

void SendInviteMailWindow::DidSend(const shared::ErrorPtr& error) {
  using enum qx::QunService::ErrorCode;
  SetBusy(false);
  if (!error) {
    // Success is told over the owner, after this window has gone. The owner's handle is taken now,
    // while this window still has one.
    AttachWindowClose([owner = platform::GetOwner(GetHandle())](const EventArgs&) {
      shared::PostTaskToMain([=] { ShowQunBox(owner, MsgBox::kIconCorrect, "STRID_QUN_SEND_INVITE_SUCCESS"); });
      return true;
    });
    return Close();
  }
  LOG(WARNING) << "DidSendInviteMail: " << shared::ToText(error);
  // SetBusy took the focus away. The contacts are still in the field, so the user can shorten the
  // list after a refusal for too many and send again.
  invitees_->SetFocus();
  ShowToast(GetHandle(), ToastWindow::kIconError,
            qx::QunService::IsRefusal(error, kTooManyToday)    ? "STRID_QUN_ERROR_DAILY_OUT_OF_LIMITE"
            : qx::QunService::IsRefusal(error, kTooManyAtOnce) ? "STRID_QUN_ERROR_OUT_OF_ONE_TIMES_LIMITE"
                                                               : "STRID_QUN_ERROR_DEFAULT");
}

void ShowSendInviteMailWindow(WindowId owner, const std::string& address) {
  if (DialogWindow::ActivateOpen(SendInviteMailWindow::kName)) return;
  const auto sender = cache::GetMailQunCache()->FindOwnAccount(address);
  if (sender.account_id == 0) return;
  auto* const window = new SendInviteMailWindow(address, sender.address, sender.name);
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace ui
