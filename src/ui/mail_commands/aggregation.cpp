#include "ui/mail_commands/aggregation.h"

#include "engine/rules/aggregation_rules.h"
#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "ui/base/dialog_window.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

constexpr char kSubjectWindow[] = "AggregationSubjectWindow";

void CountAggregation(const char* what, MailMenuHandler::StatFrom from) {
  const char* const place = from == MailMenuHandler::kMailListMenu  ? "_maillist_menu"
                            : from == MailMenuHandler::kToolbarMenu ? "_toolbar_menu"
                                                                    : "_readview_menu";
  qx::Statistics::IncreaseCount(std::string("op_aggregation_") + what + place);
}

// Asks for the text that the subjects have in common.
class AggregationSubjectWindow final : public DialogWindow {
 public:
  AggregationSubjectWindow(int64_t account, std::string subject, MailMenuHandler::StatFrom from)
      : DialogWindow(kSubjectWindow, "aggregation", "aggregation_subject_window.xml"),
        account_(account),
        subject_(std::move(subject)),
        from_(from) {}

 private:
  void InitWindow() override {
    text_ = FindControl<RichEdit>("rch");
    text_->AttachTextChange([this](const EventArgs&) {
      FindControl("btn_ok")->SetEnabled(!Trim(text_->GetText()).empty());
      return true;
    });
    text_->AttachReturn([this](const EventArgs&) {
      Commit();
      return true;
    });
    text_->SetText(subject_);
    FindControl("btn_ok")->SetEnabled(!Trim(subject_).empty());
    text_->SetFocus();
    text_->SetSelAll();
  }

  void OnClick(const std::string& name) override {
    if (name == "btn_ok") Commit();
    if (name == "btn_cancel") Close(1);
  }

  void Commit() {
    const std::string text(Trim(text_->GetText()));
    if (text.empty()) return;
    qx::AddSubjectAggregationRule(account_, text);
    CountAggregation("subject", from_);
    Close(1);
  }

  const int64_t account_;
  const std::string subject_;
  const MailMenuHandler::StatFrom from_;
  RichEdit* text_ = nullptr;
};

}  // namespace

bool CheckAggregationLimit(platform::WindowId owner, int64_t account) {
  const int limit = config::GetAppInt("Aggregations");
  const auto* const rules = cache::GetMailManageRulesCache(account);
  if (limit <= 0 || !rules || rules->Count() < limit) return false;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_AGGREGATION_OUTLIMITE_TIPS");
  box->SetButtonTexts("STRID_KNOWN", "STRID_AGGREGATION_MANAGER_RULES", "");
  box->SetIconType(MsgBox::kIconWarning);
  box->ShowModal(owner, [](int result) {
    if (result == MsgBox::kNo) ShowAggregationRulesWindow();
  });
  return true;
}

void AggregateMailsOfContact(platform::WindowId owner, int64_t account, const std::string& address,
                             const std::string& display_name, MailMenuHandler::StatFrom from) {
  if (CheckAggregationLimit(owner, account)) return;
  const auto aggregate = [=] {
    qx::AddSenderAggregationRule(account, address);
    CountAggregation("contact", from);
  };
  if (!GetSysSettingConfig().AggregateNotify) return aggregate();
  entity::ContactView contact;
  const bool known = cache::FindContact(address, &contact) && !contact.Name.empty();
  auto* const box = new MsgBox;
  box->SetTitle(FormatString(GetStringById("STRID_MENU_AGGREGATION_ALL_MAIL_2"), known ? contact.Name : display_name));
  box->SetSubject(FormatString(GetStringById("STRID_MENU_AGGREGATION_QUERY"), address));
  box->SetButtonTexts("STRID_OK", "", "STRID_CANCEL");
  box->SetCheckBox("STRID_NO_MORE_NOTIFY", "",
                   [](bool checked) { SetSysSetting(&config::SysSettingConfigValue::AggregateNotify, !checked); });
  box->ShowModal(owner, [aggregate](int result) {
    if (result == MsgBox::kYes) aggregate();
  });
}

void ShowAggregationSubjectWindow(platform::WindowId owner, int64_t account, const std::string& subject,
                                  MailMenuHandler::StatFrom from) {
  if (CheckAggregationLimit(owner, account) || DialogWindow::ActivateOpen(kSubjectWindow)) return;
  auto* const window = new AggregationSubjectWindow(account, subject, from);
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace ui
