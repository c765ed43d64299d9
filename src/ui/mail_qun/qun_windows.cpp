/*
 * Two modal dialogs for a group that exists already, each made for one address. The first leads on
 * to the invitation by mail or fetches a link to the group and puts it on the clipboard. The
 * second changes name and portrait: a new picture is uploaded first, and its web address then goes
 * with the new name into the update flow. Both read the group from the cache again at each step,
 * because it may be gone by the time an answer arrives. While a request runs, the controls are
 * locked, and the answer unlocks them before it does anything else.
 */
#include "ui/mail_qun/qun_windows.h"

#include <utility>

#include "engine/cloud/qun_flows.h"
#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "platform/files/files.h"
#include "platform/window/offered_data.h"
#include "shared/thread_manager.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/mail_qun/qun_forms.h"
#include "ui/mail_qun/qun_util.h"
#include "ui/mail_qun/send_invite_mail_window.h"
#include "ui/portrait/photo_chooser.h"
#include "ui/utils/photo_helper.h"

namespace ui {

// Adding members.

CreateQunSuccessWindow::CreateQunSuccessWindow(std::string address, bool adds_members)
    : DialogWindow(kName, "mail_qun", "create_qun_success_window.xml"),
      address_(std::move(address)),
      adds_members_(adds_members) {}

void CreateQunSuccessWindow::InitWindow() {
  // The words of success belong to a group that was just made, not to one that gets more members.
  FindControl("box_success_tips")->SetVisible(!adds_members_);
  FindControl("btn_invite")->SetFocus();
}

void CreateQunSuccessWindow::OnClick(const std::string& name) {
  if (name == "btn_invite") {
    qx::Statistics::IncreaseCount("op_send_invite_mail_count");
    // The next window opens over the same owner once this one closes. Owner and address are copied
    // into the handler, since this object may no longer be there when the posted task runs.
    // Posting also lets the close event finish before another modal window starts.
    AttachWindowClose([owner = platform::GetOwner(GetHandle()), address = address_](const EventArgs&) {
      shared::PostTaskToMain([=] { ShowSendInviteMailWindow(owner, address); });
      return true;
    });
    Close();
  }
  if (name != "btn_copy_url") return;
  qx::Statistics::IncreaseCount("op_copy_invite_url_count");
  // A link fetched once is kept as long as the window lives, so a second click copies it without
  // asking the service.
  if (!link_.empty()) return CopyLink();
  const auto qun = cache::GetMailQunCache()->GetQunInfo(address_);
  if (!qun) return;
  // Nothing in the window can be clicked until DidGetLink, so two requests cannot run side by
  // side.
  GetRoot()->SetEnabled(false);
  qx::QunService::JoinQun(
      address_, GetQunAvatar(address_), qun->OwnerEmail,
      ToWeakCallback([this](const shared::ErrorPtr& error, const std::string& link) { DidGetLink(error, link); }));
}

void CreateQunSuccessWindow::DidGetLink(const shared::ErrorPtr& error, const std::string& link) {
  GetRoot()->SetEnabled(true);
  // An answer without an error but with an empty link counts as a failure too. As link_ then stays
  // empty, the next click asks again.
  if (error || link.empty()) return ShowToast(GetHandle(), ToastWindow::kIconError, "STRID_QUN_ERROR_DEFAULT");
  link_ = link;
  CopyLink();
}

void CreateQunSuccessWindow::CopyLink() {
  // The group is looked up anew, so the text carries the name it has now. If it has left the cache
  // since the request, nothing is copied.
  const auto qun = cache::GetMailQunCache()->GetQunInfo(address_);
  if (!qun) return;
  const std::string text = FormatString(GetStringById("STRID_QUN_COPY_JOIN_QUN_URL_TEMPLATE"), qun->Name, link_);
  platform::SetClipboard({.text = text});
  ShowToast(GetHandle(), ToastWindow::kIconOk, "STRID_QUN_COPY_URL_SUCCESS");
}

void ShowCreateQunSuccessWindow(WindowId owner, const std::string& address, bool adds_members) {
  using Window = CreateQunSuccessWindow;
  // An open window is replaced and not brought forward, because its address and its adds_members
  // are fixed when it is made and may differ from those wanted now.
  if (Window* const open = WindowsManager::GetInstance()->FindWindow<Window>(Window::kName)) open->Destroy();
  auto* const window = new Window(address, adds_members);
  if (window->CreateOver(owner)) window->ShowAsModal();
}

// Name and portrait.

QunProfileWindow::QunProfileWindow(std::string address)
    : FormWindow(kName, "mail_qun", "qun_profile_window.xml"), address_(std::move(address)) {}

// The header only declares PhotoHelper, and unique_ptr needs the whole type to delete it. The
// destructor therefore has to stand here, where that type is included.
QunProfileWindow::~QunProfileWindow() = default;

void QunProfileWindow::InitWindow() {
  constexpr int kDiscOf80 = 8, kLongestName = 30;
  FindControl<Label>("lab_qun_address")->SetText(address_);
  photo_ = std::make_unique<PhotoHelper>(FindControl("icon_avatar"), kDiscOf80, "../public/qun/photo60x60.svg");
  photo_->Load("", address_);
  name_ = FindControl<RichEdit>("rchedt_qun_name");
  name_->SetLimitText(kLongestName);
  // For a group that is not in the cache old_name_ stays empty, and SaveName will close the window
  // without sending a name.
  if (const auto qun = cache::GetMailQunCache()->GetQunInfo(address_)) old_name_ = qun->Name;
  // The text is set before the handler is attached, so filling the field does not count as a
  // change by the user.
  name_->SetText(old_name_);
  name_->AttachTextChange([this](const EventArgs&) {
    ShowFault("");
    UpdateButton();
    return true;
  });
  Control* const avatar = FindControl("bb_avatar");
  for (const EventType type : {kEventMouseEnter, kEventMouseLeave}) {
    avatar->AttachEvent(type, [this, type](const EventArgs&) {
      FindControl("icon_modify_mask")->SetVisible(type == kEventMouseEnter);
      return true;
    });
  }
  UpdateButton();
  name_->SetFocus();
  name_->SetSelAll();
}

// There must be something to save: another name that is not empty, or a new picture. With the old
// name "Team", typing " Team " leaves the button off, for the spaces are trimmed. A picked picture
// turns it on even with the name unchanged.
void QunProfileWindow::UpdateButton() {
  const std::string name(Trim(name_->GetText()));
  FindControl("btn_ok")->SetEnabled((!name.empty() && name != old_name_) || !avatar_file_.empty());
}

void QunProfileWindow::ShowFault(const std::string& text) {
  auto* const fault = FindControl<Label>("lab_error_qun_name");
  // Nothing is done when the label already is as it should be, which spares a new layout at each
  // key. A fault that is shown keeps its words until typing hides it; the next one then writes its
  // own.
  if (fault->IsVisible() == !text.empty()) return;
  fault->SetText(text);
  fault->SetVisible(!text.empty());
  name_->SetClass(text.empty() ? "right_field" : "wrong_field");
  FitToContent();
}

void QunProfileWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close();
  if (name == "btn_ok") Save();
  if (name != "bb_avatar") return;
  constexpr int kPhotoSide = 600;
  // Picking only remembers the file and shows it. Nothing is uploaded before OK, so Cancel leaves
  // the group as it was.
  PickPhoto(GetHandle(), "", kPhotoSide, ToWeakCallback([this](const std::string& path) {
              avatar_file_ = path;
              ShowRoundPhoto(FindControl("icon_avatar"), path);
              UpdateButton();
            }));
}

// The name is checked before the picture is touched, so that no portrait is uploaded along with a
// name that is turned down here. Then come the picture, if there is a new one, and the name.
void QunProfileWindow::Save() {
  const std::string fault = CheckQunName(std::string(Trim(name_->GetText())));
  ShowFault(fault);
  if (!fault.empty()) {
    name_->SetFocus();
    return name_->SetSelAll();
  }
  // The flow takes name and portrait together. Without a new picture the present one is sent along
  // with the name.
  if (avatar_file_.empty()) return SaveName(GetQunAvatar(address_));
  // The file was chosen earlier and may have been deleted or moved since.
  if (!platform::PathExists(avatar_file_)) {
    return ShowQunBox(GetHandle(), MsgBox::kIconWrong, "STRID_QUN_ERROR_AVATAR_NOT_EXISTS");
  }
  SetBusy(true);
  UploadPhoto(GetHandle(), avatar_file_, address_, "", ToWeakCallback([this](const std::string& url) {
                SetBusy(false);
                // After a failed upload the window stays open and avatar_file_ keeps the picture,
                // so OK can try once more.
                if (url.empty()) return;
                // The picture is done with now. Should saving the name fail, the next OK goes on
                // with the name alone and does not upload again.
                avatar_file_.clear();
                qx::Statistics::SetCount("op_has_modified_qun_avatar", 1);
                SaveName(url);
              }));
}

void QunProfileWindow::SaveName(const std::string& avatar) {
  const std::string name(Trim(name_->GetText()));
  const auto qun = cache::GetMailQunCache()->GetQunInfo(address_);
  // When only the picture was changed, the upload was all there was to do, and the window closes.
  // It also closes when the group is no longer in the cache, since its owner's address is needed
  // for the flow.
  if (name.empty() || name == old_name_ || !qun) return Close();
  SetBusy(true);
  qx::UpdateQunInfoFlow::Start(address_, avatar, name, qun->OwnerEmail,
                               ToWeakCallback([this](const shared::ErrorPtr& error) { DidSave(error); }));
}

void QunProfileWindow::DidSave(const shared::ErrorPtr& error) {
  SetBusy(false);
  if (!error) return Close();
  // An error of the service's own domain is an answer about the group and not, say, a broken
  // connection, so the list of groups is refreshed as well. The window stays open with what was
  // typed.
  if (error->domain == qx::QunService::kErrorDomain) qx::RefreshMailQuns(false);
  ShowToast(GetHandle(), ToastWindow::kIconError,
            qx::QunService::IsRefusal(error, qx::QunService::kSpam) ? "STRID_QUN_ERROR_TRIGGER_ANTI_SPAM"
                                                                    : "STRID_QUN_ERROR_DEFAULT");
}

// The OK button gives way to the sign of waiting, so a second click cannot start another save
// while one is on its way.
void QunProfileWindow::SetBusy(bool busy) {
  FindControl("main_box")->SetEnabled(!busy);
  FindControl("btn_ok")->SetVisible(!busy);
  FindControl("busy")->SetVisible(busy);
  UpdateButton();
}

void ShowQunProfileWindow(WindowId owner, const std::string& address) {
  // An open window is brought forward as it is, whatever address is asked for; names typed there
  // are not lost.
  if (DialogWindow::ActivateOpen(QunProfileWindow::kName)) return;
  auto* const window = new QunProfileWindow(address);
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace ui
