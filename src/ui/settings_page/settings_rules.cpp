#include <algorithm>

#include "engine/frame/flow_manager.h"
#include "engine/rules/filter_history_mails_flow.h"
#include "engine/rules/rule_folders.h"
#include "engine/usage/statistics.h"
#include "model/settings/config_service_manager.h"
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

void SettingsViewController::ChangeRule(int64_t account, const Rule& rule,
                                        const std::function<void(Rules* rules, size_t index)>& change) {
  Rules rules = qx::FilterManager::GetInstance()->GetRules(account);
  const auto found = std::ranges::find(rules, rule.ToJson(), [](const Rule& one) { return one.ToJson(); });
  if (found == rules.end()) {
    LOG(WARNING) << "A mail rule has changed meanwhile, and stays as it is";
    return OnRulesChanged(account);
  }
  change(&rules, found - rules.begin());
  StoreRules(account, std::move(rules));
}

// The page hears of it by OnRulesChanged, as of every change.
void SettingsViewController::StoreRules(int64_t account, Rules rules) {
  qx::FilterManager::GetInstance()->set_rules(account, std::move(rules));
  qx::SyncRulesToCloud(account);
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
                           Rules rules = qx::FilterManager::GetInstance()->GetRules(account);
                           rules.push_back(rule);
                           StoreRules(account, std::move(rules));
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
  view()->OpenRuleWindow(account, index, *rule, ToWeakCallback([this, account, old = *rule](int, const Rule& rule) {
                           ChangeRule(account, old, [&rule](Rules* rules, size_t place) { (*rules)[place] = rule; });
                         }));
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
  box->ShowModal(GetMainWindowHWND(), ToWeakCallback([this, account, rule = *rule](int answer) {
                   if (answer != MsgBox::kYes) return;
                   ChangeRule(account, rule, [](Rules* rules, size_t place) { rules->erase(rules->begin() + place); });
                 }));
}

void SettingsViewController::EnableClassification(int64_t account, int index, bool enable) {
  const Rule* const shown = FindShownRule(account, index);
  if (!shown) return;
  const bool on_stored_mails = enable && shown->apply == kStoredMailsToo;
  ChangeRule(account, Rule(*shown), [enable](Rules* rules, size_t place) {
    Rule& rule = (*rules)[place];
    rule.disable = !enable;
    if (enable) {
      rule.timestamp = static_cast<int32_t>(platform::NowSeconds());
    } else {
      rule.apply = kNewMails;
    }
  });
  if (on_stored_mails) {
    qx::FlowManager::GetInstance()->Get<qx::FilterHistoryMailsFlowScheduler>()->FilterAccount(account);
  }
}

}  // namespace ui
