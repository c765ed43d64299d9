/*
 * Runs the forms for creating a group and for joining one, both built on QunForm. The base fills
 * the list of accounts, enables btn_ok only while IsComplete() holds, and on a click checks the
 * address before it hands the chosen account to Send() of the form. Send() makes the form busy
 * while a request runs, and the answer has to free it again. Refusals that concern the address
 * appear at its field and others in a box; success closes the form and leaves the next window to a
 * task posted on closing.
 */
#include "ui/mail_qun/qun_forms.h"

#include <algorithm>
#include <utility>

#include "engine/cloud/qun_flows.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/form_fields.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/login_window.h"
#include "ui/mail_qun/qun_util.h"
#include "ui/mail_qun/qun_windows.h"
#include "ui/portrait/photo_chooser.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/photo_helper.h"

namespace ui {
namespace {

constexpr char kAddress[] = "rchedt_qun_address", kQunName[] = "rchedt_qun_name", kMyName[] = "rchedt_my_name";
constexpr char kAddressFault[] = "lab_error_address", kNameFault[] = "lab_error_qun_name";
constexpr int kPhotoSide = 600;

// Takes 6 to 16 ASCII letters, digits or underscores: "team_1" passes, "team1" is too short and
// "team-01" fails for its hyphen. Letters beyond ASCII fail, as their bytes lie outside the
// ranges.
bool IsLocalPart(const std::string& text) {
  constexpr size_t kLeast = 6, kMost = 16;
  return text.size() >= kLeast && text.size() <= kMost && std::ranges::all_of(text, [](char c) {
           return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
         });
}

std::string GetLocalPart(const std::string& address) {
  // Without an @ find() returns npos, and the whole text comes back.
  return address.substr(0, address.find('@'));
}

template <class T>
void ShowForm(WindowId owner) {
  // A form that is already open is brought up again instead of a second one being made.
  if (DialogWindow::ActivateOpen(T::kName)) return;
  auto* const window = new T;
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace

// Returns "" for a name that may be used, else the tip followed by each forbidden character once,
// in the order met: "a#b*#" adds "#*". An empty name passes here; IsComplete() is what keeps it
// from being sent.
std::string CheckQunName(const std::string& name) {
  constexpr std::string_view kForbidden = "~!#$%^&*()=+[]{}'\":;,.<>/?|\\";
  std::string found;
  for (const char c : name) {
    if (kForbidden.find(c) != kForbidden.npos && found.find(c) == found.npos) found += c;
  }
  return found.empty() ? "" : GetStringById("STRID_QUN_NAME_ERROR_TIPS") + found;
}

// Both.

QunForm::QunForm(const char* name, const char* skin) : FormWindow(name, "mail_qun", skin) {}

Control* QunForm::CreateControl(const std::string& element) {
  return CreateFormField(element);
}

void QunForm::InitWindow() {
  constexpr int kLongestAddress = 16, kLongestMyName = 20;
  // Must be set before FillAccounts() and UpdateButton() below, which both use it.
  accounts_ = FindControl<ComboBox>("combox_account");
  FindControl<Label>("lab_qun_domain")->SetText(GetQunDomain());
  auto* const address = FindControl<RichEdit>(kAddress);
  address->SetLimitText(kLongestAddress);
  FindControl<RichEdit>(kMyName)->SetLimitText(kLongestMyName);
  // An address that was never begun is not called wrong; a begun one is checked once the focus
  // leaves it, not at each key.
  address->AttachKillFocus([this](const EventArgs&) {
    if (!GetTypedText(kAddress).empty()) CheckAddress();
    return true;
  });
  address->AttachTextChange([this](const EventArgs&) {
    ShowFault(kAddress, kAddressFault, "");
    return true;
  });
  // Listens at the root, so the fields that a derived form adds keep the button up to date too.
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventTextChange, [this](const EventArgs&) {
    UpdateButton();
    return true;
  });
  FillAccounts();
  UpdateButton();
  address->SetFocus();
}

void QunForm::FillAccounts() {
  accounts_->RemoveAll();
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    const std::string user = account->config.GetUserName();
    const size_t at = user.find('@');
    // The name must have a dot after its @. The search starts at the @, so in x.y@z the dot before
    // it does not count and the account is left out.
    if (!account->config.Authentication || at == user.npos || user.find('.', at) == user.npos) continue;
    accounts_->AddItem(std::to_string(account->meta.id), user);
  }
  const bool any = accounts_->GetItemCount() > 0;
  FindControl("box_account")->SetVisible(any);
  FindControl("box_valid_account_null")->SetVisible(!any);
  // Falls back to the first account if the shown one is not in the list, so that OnClick() finds a
  // selection whenever there are accounts.
  if (any && !accounts_->SelectItemByKey(std::to_string(GetShownAccount()))) accounts_->SelectItem(0);
}

// Trimmed, so a field with nothing but blanks counts as empty in IsComplete().
std::string QunForm::GetTypedText(const char* field) const {
  return std::string(Trim(FindControl<RichEdit>(field)->GetText()));
}

std::string QunForm::GetQunAddress() const {
  return GetTypedText(kAddress) + GetQunDomain();
}

std::string QunForm::GetMyName(const std::string& account) const {
  const std::string name = GetTypedText(kMyName);
  return name.empty() ? GetLocalPart(account) : name;
}

bool QunForm::IsComplete() const {
  return accounts_->GetItemCount() > 0 && !GetTypedText(kAddress).empty() && !GetTypedText(kMyName).empty();
}

void QunForm::UpdateButton() {
  FindControl("btn_ok")->SetEnabled(!busy_ && IsComplete());
}

void QunForm::ShowFault(const char* field, const char* label, const std::string& text) {
  auto* const fault = FindControl<Label>(label);
  // Each key typed calls this with "", mostly with no fault to clear. Leaving early spares the
  // window a new fit to its content.
  if (fault->IsVisible() == !text.empty() && fault->GetText() == text) return;
  fault->SetText(text);
  fault->SetVisible(!text.empty());
  FindControl(field)->SetClass(text.empty() ? "right_field" : "wrong_field");
  FitToContent();
}

// With all of it selected, the next key replaces the wrong text.
void QunForm::LetCorrect(const char* field) {
  FindControl(field)->SetFocus();
  FindControl<RichEdit>(field)->SetSelAll();
}

bool QunForm::CheckAddress() {
  const bool right = IsLocalPart(GetTypedText(kAddress));
  ShowFault(kAddress, kAddressFault, right ? "" : "6到16个字母、数字或下划线");
  return right;
}

// busy_ must be set before UpdateButton(), which reads it.
void QunForm::SetBusy(bool busy) {
  busy_ = busy;
  FindControl("main_box")->SetEnabled(!busy);
  FindControl("btn_ok")->SetVisible(!busy);
  FindControl("busy")->SetVisible(busy);
  UpdateButton();
}

void QunForm::OnClick(const std::string& name) {
  if (name == "btn_cancel") return Close();
  if (name == "btn_add_account") {
    // The list is filled again whatever the login came to. The button needs its own update,
    // because a new account is no change of text and may be all that was lacking.
    ShowLoginWindowForAddress(GetHandle(), ToWeakCallback([this](bool, const std::string&) {
                                FillAccounts();
                                UpdateButton();
                              }),
                              "");
  }
  // Repeats the conditions of the button, so that Send() cannot start twice or with an empty
  // field.
  if (name != "btn_ok" || busy_ || !IsComplete()) return;
  if (!CheckAddress()) return LetCorrect(kAddress);
  std::string key, account;
  accounts_->GetSelectedItem(&key, &account);
  Send(account);
}

// A new one.

void CreateQunWindow::InitWindow() {
  constexpr int kLongestQunName = 30;
  // The base comes first, as it sets up the accounts and the common fields.
  QunForm::InitWindow();
  auto* const name = FindControl<RichEdit>(kQunName);
  name->SetLimitText(kLongestQunName);
  name->AttachTextChange([this](const EventArgs&) {
    ShowFault(kQunName, kNameFault, "");
    return true;
  });
  name->AttachKillFocus([this](const EventArgs&) {
    ShowFault(kQunName, kNameFault, CheckQunName(GetTypedText(kQunName)));
    return true;
  });
}

bool CreateQunWindow::IsComplete() const {
  return QunForm::IsComplete() && !GetTypedText(kQunName).empty();
}

// Only the two ways to the photo are handled here; the base gets every other name. The path is
// just remembered, and nothing is uploaded before Send().
void CreateQunWindow::OnClick(const std::string& name) {
  if (name != "bb_avatar" && name != "btn_choose_photo") return QunForm::OnClick(name);
  PickPhoto(GetHandle(), "", kPhotoSide, ToWeakCallback([this](const std::string& path) {
              avatar_file_ = path;
              ShowRoundPhoto(FindControl("icon_avatar"), path);
            }));
}

void CreateQunWindow::Send(const std::string& account) {
  // Checked again because losing the focus only shows the fault and stops nothing. The address has
  // been checked by QunForm::OnClick() by now.
  const std::string fault = CheckQunName(GetTypedText(kQunName));
  ShowFault(kQunName, kNameFault, fault);
  if (!fault.empty()) return LetCorrect(kQunName);
  if (avatar_file_.empty()) return CreateQun(account, "");
  qx::Statistics::IncreaseCount("op_create_qun_with_avatar_count");
  // The file may have gone since it was picked. The form is not busy yet, so the user can pick
  // another.
  if (!platform::PathExists(avatar_file_)) {
    return ShowQunBox(GetHandle(), MsgBox::kIconWrong, "STRID_QUN_ERROR_AVATAR_NOT_EXISTS");
  }
  SetBusy(true);
  // The photo goes first, since the new group is created with its url. An empty url frees the form
  // and creates nothing.
  UploadPhoto(GetHandle(), avatar_file_, GetQunAddress(), account,
              ToWeakCallback(
                  [this, account](const std::string& url) { url.empty() ? SetBusy(false) : CreateQun(account, url); }));
}

void CreateQunWindow::CreateQun(const std::string& account, const std::string& avatar) {
  // Without a photo this is the first step that makes the form busy; after an upload it already
  // is.
  SetBusy(true);
  // auth is true unless option_no_check is selected, so joining needs the owner's consent by
  // default.
  const qx::QunService::NewQun qun{.address = GetQunAddress(),
                                   .name = GetTypedText(kQunName),
                                   .avatar = avatar,
                                   .creator = account,
                                   .creator_name = GetMyName(account),
                                   .auth = !FindControl<Option>("option_no_check")->IsSelected()};
  qx::CreateQunFlow::Start(
      qun, ToWeakCallback([this, address = qun.address](const shared::ErrorPtr& error, const std::string&) {
        DidCreate(error, address);
      }));
}

void CreateQunWindow::DidCreate(const shared::ErrorPtr& error, const std::string& address) {
  using enum qx::QunService::ErrorCode;
  // Done before the error is looked at, so that after a failure the form can be corrected and sent
  // again.
  SetBusy(false);
  if (!error) {
    // Read while the form still has its handle. The handlers copy owner and address and do not
    // touch the form, which is closing when they run; the posted task opens the next window after
    // the close has been handled.
    const WindowId owner = platform::GetOwner(GetHandle());
    AttachWindowClose([=](const EventArgs&) {
      shared::PostTaskToMain([=] { ShowCreateQunSuccessWindow(owner, address, false); });
      return true;
    });
    return Close();
  }
  LOG(WARNING) << "CreateQun: " << shared::ToText(error);
  // The one refusal that another address can cure, so it is shown at that field and not in a box.
  if (qx::QunService::IsRefusal(error, kAddressInUse)) {
    ShowFault(kAddress, kAddressFault, GetStringById("STRID_QUN_ERROR_QUN_ALREADY_EXIST"));
    return LetCorrect(kAddress);
  }
  ShowQunBox(GetHandle(), MsgBox::kIconWrong,
             qx::QunService::IsRefusal(error, kTooManyQuns) ? "STRID_QUN_ERROR_CREATE_QUN_UPPER_LIMITE"
             : qx::QunService::IsRefusal(error, kSpam)      ? "STRID_QUN_ERROR_TRIGGER_ANTI_SPAM"
                                                            : "STRID_QUN_ERROR_DEFAULT");
}

// Joining one.

void JoinToQunWindow::InitWindow() {
  constexpr int kLongestReason = 200;
  QunForm::InitWindow();
  FindControl<RichEdit>("rchedt_join_reason")->SetLimitText(kLongestReason);
}

// Has no check of its own: the base has checked the address, and the reason may be blank.
void JoinToQunWindow::Send(const std::string& account) {
  SetBusy(true);
  qx::QunService::ApplyJoinQun(GetQunAddress(), account, GetMyName(account), GetTypedText("rchedt_join_reason"),
                               ToWeakCallback([this](const shared::ErrorPtr& error) { DidApply(error); }));
}

void JoinToQunWindow::DidApply(const shared::ErrorPtr& error) {
  using enum qx::QunService::ErrorCode;
  SetBusy(false);
  if (!error) {
    qx::Statistics::IncreaseCount("op_join_to_qun_success_count");
    qx::RefreshMailQuns(false);  // the owner may let everybody in
    // The message belongs to the owner's window, as this form is gone by the time it shows.
    const WindowId owner = platform::GetOwner(GetHandle());
    AttachWindowClose([=](const EventArgs&) {
      shared::PostTaskToMain([=] { ShowQunBox(owner, MsgBox::kIconCorrect, "STRID_QUN_APPLY_SUCCESS"); });
      return true;
    });
    return Close();
  }
  LOG(WARNING) << "DidApply: " << shared::ToText(error);
  // Both refusals concern the address typed, so they share the way back to its field and differ
  // only in the text.
  const bool unknown = qx::QunService::IsRefusal(error, kNoSuchQun);
  if (unknown || qx::QunService::IsRefusal(error, kAlreadyMember)) {
    ShowFault(kAddress, kAddressFault,
              GetStringById(unknown ? "STRID_QUN_ERROR_QUN_NOT_EXIST" : "STRID_QUN_ERROR_ALREADY_IN_QUORVANE"));
    return LetCorrect(kAddress);
  }
  ShowQunBox(GetHandle(), MsgBox::kIconWrong,
             qx::QunService::IsRefusal(error, kSpam) ? "STRID_QUN_ERROR_TRIGGER_ANTI_SPAM" : "STRID_QUN_ERROR_DEFAULT");
}

void ShowCreateQunWindow(WindowId owner) {
  ShowForm<CreateQunWindow>(owner);
}

void ShowJoinToQunWindow(WindowId owner) {
  ShowForm<JoinToQunWindow>(owner);
}

}  // namespace ui
