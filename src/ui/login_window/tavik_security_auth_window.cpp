#include "ui/login_window/tavik_security_auth_window.h"

#include "engine/usage/statistics.h"
#include "platform/base/ascii.h"
#include "protocol/cloud/cloud_command.h"
#include "shared/address_text.h"
#include "shared/thread_manager.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/tavik_login_controller.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

constexpr uint32_t kNoCloudAccount = 204;
constexpr char kAddressRow[] = "TavikSecurityAuthWindow";  // data id

struct CloudAuthService final : SecurityAuthService {
  std::string GetDeviceInfoJson() override { return qx::GetDeviceInfoJson(); }
  void RetrieveCloudAccount(const std::string& mobile, const std::string& email, Callback<std::string> muid) override {
    qx::CloudService::RetrieveCloudAccount(mobile, email, std::move(muid));
  }
  void SendAuthMail(const std::string& email, const std::string& mobile, const std::string& muid,
                    const std::string& dev_info, int auth_type, Callback<std::string> verify_code) override {
    qx::CloudService::SendAuthMail(email, mobile, muid, dev_info, auth_type, std::move(verify_code));
  }
  void CheckAuthStatus(const std::string& verify_code, Callback<bool> verified) override {
    qx::CloudService::CheckAuthStatus(verify_code, std::move(verified));
  }
  void RebuildCloud(const std::string& account, const std::string& dev_info,
                    Callback<std::string> bound_account) override {
    qx::CloudService::RebuildCloud(account, dev_info, std::move(bound_account));
  }
};

}  // namespace

TavikSecurityAuthWindow::TavikSecurityAuthWindow(const xqp::cloud::BindStep* step, SecurityAuthCallback done)
    : DialogWindow(kName, "login_window", "tavik_security_auth_window.xml"),
      chooses_(step != nullptr),
      addresses_(step ? step->relate_emails : std::vector<std::string>()),
      done_(std::move(done)),
      controller_(this, std::make_shared<CloudAuthService>()) {
  if (step) controller_.SetMuid(step->muid);
  qx::Statistics::IncreaseCount(chooses_ ? "stat_tavik_auth_page_opened_count" : "op_tavik_reback_clicked_count");
}

void TavikSecurityAuthWindow::InitWindow() {
  mobile_ = FindControl<RichEdit>("rch_edt_mobile");
  email_ = FindControl<RichEdit>("rch_edt_email");
  for (RichEdit* const edit : {mobile_, email_}) {
    edit->SetNoSpace();
    edit->AttachTextChange([this](const EventArgs&) {
      ShowErrorText("");
      FindControl("btn_next_step")->SetEnabled(mobile_->GetTextLength() > 0 && email_->GetTextLength() > 0);
      return true;
    });
    edit->AttachReturn([this, edit](const EventArgs&) {
      const bool has_all = FindControl("btn_next_step")->IsActivatable();
      if (has_all) NextStep();
      if (!has_all && edit == mobile_) email_->SetFocus();
      return true;
    });
  }
  mobile_->SetNumberOnly();
  FindControl("btn_next_step")->SetEnabled(false);
  FillAddresses();
  ShowForm();
}

void TavikSecurityAuthWindow::Begin() {
  if (!chooses_) mobile_->SetFocus();
}

void TavikSecurityAuthWindow::FillAddresses() {
  auto* const list = FindControl<Box>("box_email_list");
  for (const std::string& address : addresses_) {
    auto* const row = new ButtonBox;
    row->SetName(address);
    list->Add(row);
    row->SetClass("address_row");
    row->SetDataID(kAddressRow);
    auto* const label = new Label;
    row->Add(label);
    label->SetClass("address_text");
    label->SetText(address);
    label->SetToolTipText(address);
  }
}

void TavikSecurityAuthWindow::ShowForm() {
  sent_to_.clear();
  FindControl("box_email_choose")->SetVisible(chooses_);
  FindControl("btn_email_not_mine")->SetVisible(chooses_);
  FindControl("box_tavik_reback")->SetVisible(!chooses_);
  ShowSentPage(false);
  FindControl<Label>("lab_title")->SetText(chooses_ ? "安全验证" : "找回云帐号");
  SetBusy(false);
}

void TavikSecurityAuthWindow::ShowSentPage(bool show) {
  for (const char* const name :
       {"box_email_sended", "btn_choose_email", "btn_verified_already", "btn_view_verify_email"}) {
    FindControl(name)->SetVisible(show);
  }
}

void TavikSecurityAuthWindow::SetBusy(bool busy) {
  GetRoot()->SetEnabled(!busy);
  FindControl("ctr_loading")->SetVisible(busy);
  const bool is_form = !chooses_ && sent_to_.empty();
  FindControl("btnbox_verifying")->SetVisible(busy && is_form);
  FindControl("btn_next_step")->SetVisible(!busy && is_form);
}

void TavikSecurityAuthWindow::OnClick(const std::string& name) {
  const Control* const control = FindControl(name);
  if (control && control->GetDataID() == kAddressRow) {
    SetBusy(true);
    return controller_.SendAuthMail(name, false);
  }
  if (name == "btn_choose_email") ShowForm();
  if (name == "btn_verified_already") {
    SetBusy(true);
    controller_.CheckAuthStatus();
  }
  // He comes back to this window with what the mail has led to.
  if (name == "btn_view_verify_email" && done_)
    shared::PostTaskToMain([done = done_, to = sent_to_] { done(kReadsMail, to); });
  if (name == "btn_email_not_mine") AskForRebuilding();
  if (name == "btn_next_step") NextStep();
}

void TavikSecurityAuthWindow::AskForRebuilding() {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_CLOUD_AUTH_REBUILD_CLOUD_TIPS");
  box->SetButtonTexts("STRID_CLOUD_AUTH_REBUILD_CLOUD", "STRID_CANCEL", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   if (result != MsgBox::kYes) return;
                   qx::Statistics::IncreaseCount("op_recreate_tavik_count");
                   SetBusy(true);
                   controller_.RebuildCloud();
                 }));
}

void TavikSecurityAuthWindow::NextStep() {
  const std::string mobile = mobile_->GetText(), email = email_->GetText();
  if (const std::string wrong = TavikLoginController::CheckMobileNumber(mobile); !wrong.empty()) {
    mobile_->SetFocus();
    return ShowErrorText(wrong);
  }
  if (std::string user, domain; !shared::SplitMailAddress(email, &user, &domain)) {
    email_->SetFocus();
    return ShowErrorText("STRID_CLOUD_LOGIN_ERR_INVALID_EMAIL");
  }
  SetBusy(true);
  controller_.RetrieveCloudAccount(mobile, email);
}

// What the controller tells.

void TavikSecurityAuthWindow::ShowError(const shared::ErrorPtr& error) {
  SetBusy(false);
  if (error->domain != cloud::kCloudErrorDomain) return ShowErrorText(TavikLoginController::GetNetErrorTextId());
  ShowErrorText(error->code == kNoCloudAccount ? "STRID_CLOUD_LOGIN_ERR_NOT_FIND_CLOUD"
                                               : "STRID_CLOUD_LOGIN_ERR_DEFAULT");
}

void TavikSecurityAuthWindow::ShowErrorText(const std::string& id) {
  const char* const name = !sent_to_.empty() ? "lab_send_email_error"
                           : chooses_        ? "lab_email_choose_error"
                                             : "lab_tavik_reback_error";
  auto* const label = FindControl<Label>(name);
  if (!id.empty()) label->SetTextId(id);
  label->SetVisible(!id.empty());
}

void TavikSecurityAuthWindow::ShowMailSent(const std::string& address) {
  ShowErrorText("");
  sent_to_ = address;
  ShowErrorText("");
  SetBusy(false);
  for (const char* const name : {"box_email_choose", "btn_email_not_mine", "box_tavik_reback"}) {
    FindControl(name)->SetVisible(false);
  }
  ShowSentPage(true);
  FindControl<Label>("lab_email")->SetText(address);
  if (!chooses_) FindControl<Button>("btn_choose_email")->SetTextId("STRID_CLOUD_MODIFY_REBACK_INFO");
  FindControl("btn_verified_already")->SetFocus();
}

void TavikSecurityAuthWindow::ShowNotVerified() {
  SetBusy(false);
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_CLOUD_AUTH_VERIFY_NOT_COMPLATE");
  box->SetButtonTexts("STRID_OK", "", "");
  box->ShowModal(GetHandle());
}

void TavikSecurityAuthWindow::OnComplete(Result result, const std::string& account) {
  if (const SecurityAuthCallback done = std::exchange(done_, nullptr)) {
    shared::PostTaskToMain([=] { done(result, account); });
  }
  if (result != kClosed) Close(1);
}

void TavikSecurityAuthWindow::OnFinalMessage() {
  OnComplete(kClosed, "");
  DialogWindow::OnFinalMessage();
}

// How it opens.

namespace {

void Show(WindowId owner, const std::string& mobile, const xqp::cloud::BindStep* step, SecurityAuthCallback done) {
  if (DialogWindow::ActivateOpen(TavikSecurityAuthWindow::kName)) return;
  auto* const window = new TavikSecurityAuthWindow(step, std::move(done));
  window->controller().SetMobile(mobile);
  if (!window->CreateOver(owner)) return;
  window->CenterWindow();
  window->ShowWindow();
  window->Begin();
}

}  // namespace

void ShowTavikSecurityAuthWindow(WindowId owner, SecurityAuthCallback done) {
  Show(owner, "", nullptr, std::move(done));
}

void ShowTavikSecurityAuthWindowForVerify(WindowId owner, const std::string& mobile, const xqp::cloud::BindStep& step,
                                          SecurityAuthCallback done) {
  Show(owner, mobile, &step, std::move(done));
}

}  // namespace ui
