#include <algorithm>
#include <map>
#include <set>

#include "engine/rules/aggregation_rules.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "shared/thread_manager.h"
#include "ui/base/dialog_window.h"
#include "ui/base/main_window_base.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/list_box.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_commands/aggregation.h"

namespace ui {
namespace {

constexpr char kWindow[] = "AggregationRulesWindow";
using Rules = cache::MailManageRulesCache::Rules;

// One rule of the list; its name is the rule's key.
class AggregationRuleItem final : public HBox {
 public:
  enum Action { kEarlier, kLater, kDelete };
  using Callback = std::function<void(const std::string& key, Action action)>;

  AggregationRuleItem(const qx::MailManageRule& rule, Callback callback) : callback_(std::move(callback)) {
    SetName(rule.key);
    const bool sender = rule.Type == qx::MailManageRule::kSender;
    text_ = FormatString(
        GetStringById(sender ? "STRID_AGGREGATION_RULES_SENDER_IS" : "STRID_AGGREGATION_RULES_SUBJECT_HAS"),
        rule.Value);
  }

 private:
  void DoInit() override {
    BuildBoxFromXmlCached(this, "aggregation/aggregation_rules_item.xml");
    auto* const detail = static_cast<Label*>(FindSubControl("detail"));
    detail->SetText(text_);
    detail->SetToolTipText(text_);
    constexpr std::pair<const char*, Action> kButtons[] = {
        {"btn_prior", kEarlier}, {"btn_next", kLater}, {"btn_del", kDelete}};
    for (const auto& [name, action] : kButtons) {
      FindSubControl(name)->AttachClick([this, action](const EventArgs&) {
        // Later: it may destroy this row.
        shared::PostTaskToMain([callback = callback_, key = std::string(GetName()), action] { callback(key, action); });
        return true;
      });
    }
  }

  const Callback callback_;
  std::string text_;
};

// Lists, orders and deletes the rules of all accounts. It works on copies until they are saved.
class AggregationRulesWindow final : public DialogWindow {
 public:
  AggregationRulesWindow() : DialogWindow(kWindow, "aggregation", "aggregation_rules_window.xml") {}

 private:
  void InitWindow() override {
    accounts_ = FindControl<ListBox>("account_list");
    rows_ = FindControl<Box>("rule_list");
    for (const int64_t account : GetAccountsInOrder()) {
      const auto* const cache = cache::GetMailManageRulesCache(account);
      const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
      if (!cache || !meta) continue;
      shown_[account] = rules_[account] = cache->GetRules();
      auto* const row = new ListContainerElement;
      accounts_->Add(row);
      row->SetClass("listitem");
      row->SetFixedHeight(36);
      row->SetTextPadding({14, 0, 14, 0});
      row->SetText(meta->email);
      row->SetToolTipText(meta->email);
      row->SetDataID(std::to_string(account));
    }
    accounts_->AttachSelect([this](const EventArgs&) {
      if (const Control* row = accounts_->GetItemAt(accounts_->GetCurSel())) ShowAccount(std::stoll(row->GetDataID()));
      return true;
    });
    if (accounts_->GetCount() > 0) accounts_->SelectItem(0);
  }

  static std::vector<int64_t> GetAccountsInOrder() {
    std::vector<int64_t> accounts;
    const MailTabPage* const page = GetMainWindow() ? GetMainWindow()->GetMailPage() : nullptr;
    if (page) {
      for (const entity::Mailbox& mailbox : page->GetTreeMailboxes()) {
        if (std::ranges::count(accounts, mailbox.account_id) == 0) accounts.push_back(mailbox.account_id);
      }
    }
    return accounts.empty() ? cache::GetAccountIds() : accounts;
  }

  void ShowAccount(int64_t account) {
    if (account == current_) return;
    current_ = account;
    rows_->RemoveAll();
    for (const qx::MailManageRule& rule : rules_[account]) rows_->Add(MakeRow(rule));
    FindControl("box_empty")->SetVisible(rules_[account].empty());
  }

  AggregationRuleItem* MakeRow(const qx::MailManageRule& rule) {
    return new AggregationRuleItem(
        rule, ToWeakCallback(
                  [this](const std::string& key, AggregationRuleItem::Action action) { ChangeRule(key, action); }));
  }

  void ChangeRule(const std::string& key, AggregationRuleItem::Action action) {
    Rules& rules = rules_[current_];
    const auto rule = std::ranges::find(rules, key, &qx::MailManageRule::key);
    if (rule == rules.end()) return;
    const int index = static_cast<int>(rule - rules.begin());
    changed_.insert(current_);
    if (action == AggregationRuleItem::kDelete) {
      rules.erase(rule);
      rows_->RemoveAt(index);
      FindControl("box_empty")->SetVisible(rules.empty());
      return;
    }
    const int other = index + (action == AggregationRuleItem::kEarlier ? -1 : 1);
    if (other < 0 || other >= static_cast<int>(rules.size())) return;
    std::swap(rules[index], rules[other]);
    std::swap(rules[index].ModifyTime, rules[other].ModifyTime);  // the order is that of the times
    rows_->SetItemIndex(rows_->GetItemAt(index), other);
  }

  void OnClick(const std::string& name) override {
    if (name == "btn_ok") {
      for (const int64_t account : changed_) qx::SetAggregationRules(account, shown_[account], rules_[account]);
    }
    if (name == "btn_ok" || name == "btn_cancel") Close(1);
  }

  ListBox* accounts_ = nullptr;
  Box* rows_ = nullptr;
  int64_t current_ = 0;
  std::map<int64_t, Rules> shown_, rules_;  // by account: as they were, and as the user wants them
  std::set<int64_t> changed_;
};

}  // namespace

void ShowAggregationRulesWindow() {
  if (DialogWindow::ActivateOpen(kWindow)) return;
  auto* const window = new AggregationRulesWindow;
  if (window->CreateOver(GetMainWindow() ? GetMainWindow()->GetHandle() : 0)) window->ShowAsModal();
}

}  // namespace ui
