#include <algorithm>

#include "engine/frame/flow_manager.h"
#include "engine/rules/filter_history_mails_flow.h"
#include "engine/rules/rule_folders.h"
#include "engine/usage/statistics.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "ui/msgbox/msg_box.h"
#include "ui/settings_page/settings_document.h"
#include "ui/settings_page/settings_view.h"
#include "ui/settings_page/settings_view_controller.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using Rule = shared::filter::Rule;
using Rules = qx::FilterManager::Rules;
using shared::Json;

enum Apply { kNewMails = 0, kStoredMailsToo = 1 };

}  // namespace

void SettingsViewController::OnRulesChanged(int64_t account) {
  rules_[account] = qx::FilterManager::GetInstance()->GetRules(account);
  UpdateAccountClassification(account);
}

void SettingsViewController::UpdateAccountClassification(int64_t account) {
  const Rules& rules = rules_[account];
  Push("updateClassification",
       Json::Object{{"accountId", account}, {"classification", TransMailboxIdToName(account, rules)}});
  qx::Statistics::GetAccountStat(account)->classification_rules_count = static_cast<int32_t>(rules.size());
}

const Rule* SettingsViewController::FindShownRule(int64_t account, int index) const {
  const auto rules = rules_.find(account);
  const bool found = rules != rules_.end() && index >= 0 && index < std::ssize(rules->second);
  return found ? &rules->second[index] : nullptr;
}

// The page hears of it by OnRulesChanged, as of every change.
void SettingsViewController::StoreRules(int64_t account, Rules rules) {
  qx::FilterManager::GetInstance()->set_rules(account, std::move(rules));
  qx::SyncRulesToCloud(account);
}

// Another computer may have changed or deleted it while the user was at it: what he says holds.
void SettingsViewController::SaveRule(int64_t account, Rule rule) {
  if (rule.id.empty()) rule.id = platform::NewGuid();
  Rules rules = qx::FilterManager::GetInstance()->GetRules(account);
  const auto found = std::ranges::find(rules, rule.id, &Rule::id);
  found == rules.end() ? rules.push_back(rule) : void(*found = rule);
  StoreRules(account, std::move(rules));
  if (rule.apply == kStoredMailsToo) {
    qx::FlowManager::GetInstance()->Get<qx::FilterHistoryMailsFlowScheduler>()->FilterAccount(account, rule.id);
  }
}

void SettingsViewController::AddRule(int64_t account) {
  const int limit = config::GetAppInt("ClassifyRules");
  if (limit > 0 && std::ssize(rules_[account]) >= limit) {
    auto* const box = new MsgBox;
    box->SetIconType(MsgBox::kIconWarning);
    box->SetTitleById("STRID_TIPS");
    box->SetSubjectById("STRID_CLASSIFICTION_OUTLIMITE_TIPS");
    box->SetButtonTexts("STRID_OK", "", "");
    return box->ShowModal(GetMainWindowHWND());
  }
  view()->OpenRuleWindow(account, -1, {}, ToWeakCallback([this, account](int, const Rule& rule) {
                           SaveRule(account, rule);
                           qx::Statistics::IncreaseCount("stat_classification_from_settings_count");
                         }));
}

std::string SettingsViewController::ModifyRule(const Json& value, const qx::JsQueryPtr& query) {
  const int64_t account = value.Get("accountId", int64_t{0});
  const int index = value.Get("classificationId", -1);
  const Rule* const rule = FindShownRule(account, index);
  if (!rule) {
    LOG(ERROR) << "SettingEventHandler: Can not find rules in account: " << account << " with index: " << index;
    query->Failure(-1, "Could not find rules in account");
    return "";
  }
  view()->OpenRuleWindow(account, index, *rule,
                         ToWeakCallback([this, account](int, const Rule& rule) { SaveRule(account, rule); }));
  return "1";
}

void SettingsViewController::AskDeleteRule(int64_t account, int index) {
  const Rule* const rule = FindShownRule(account, index);
  if (!rule) return;
  auto* const box = new MsgBox;
  box->SetIconType(MsgBox::kIconWarning);
  box->SetTitleById("STRID_CLASSIFICTION_DELETE_RULE");
  box->SetSubjectById("STRID_CLASSIFICTION_IS_SURE_DELETE");
  box->SetButtonTexts("STRID_OK", "", "STRID_CANCEL");
  box->CloseOnAccountEvent(account);
  box->ShowModal(GetMainWindowHWND(), ToWeakCallback([this, account, id = rule->id](int answer) {
                   if (answer != MsgBox::kYes) return;
                   Rules rules = qx::FilterManager::GetInstance()->GetRules(account);
                   std::erase_if(rules, [&](const Rule& one) { return one.id == id; });
                   StoreRules(account, std::move(rules));
                 }));
}

void SettingsViewController::EnableClassification(int64_t account, int index, bool enable) {
  const Rule* const shown = FindShownRule(account, index);
  if (!shown) return;
  const Rules rules = qx::FilterManager::GetInstance()->GetRules(account);
  const auto found = std::ranges::find(rules, shown->id, &Rule::id);
  if (found == rules.end()) return;
  Rule rule = *found;
  rule.disable = !enable;
  if (enable) {
    rule.timestamp = static_cast<int32_t>(platform::NowSeconds());
  } else {
    rule.apply = kNewMails;
  }
  SaveRule(account, std::move(rule));
}

}  // namespace ui
