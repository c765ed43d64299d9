#include "ui/folders/letter_classification_window.h"

#include <algorithm>

#include "engine/contacts/match_input_contacts_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/mail_filter.h"
#include "engine/usage/statistics.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "platform/window/screen.h"
#include "shared/mail_address_auto_completion.h"
#include "ui/base/main_window_base.h"
#include "ui/folders/folder_choice.h"
#include "ui/folders/folder_window.h"
#include "ui/folders/letter_classification_item.h"
#include "ui/folders/move_to_menu.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/auto_completion_window.h"

namespace ui {
namespace {

using Item = LetterClassifictionItem;

constexpr char kWindow[] = "LetterClassificationWindow";
constexpr int kMostCompletions = 20;
constexpr std::pair<int, const char*> kOperationBoxes[] = {{qx::kRuleMove, "moveto_checkbox"},
                                                           {qx::kRuleRead, "markread_checkbox"},
                                                           {qx::kRuleStar, "markflag_checkbox"},
                                                           {qx::kRuleDelete, "delete_checkbox"}};

}  // namespace

void LetterClassificationWindow::Show(int64_t account, int index, const shared::filter::Rule& rule,
                                      SavedCallback saved) {
  if (DialogWindow::ActivateOpen(kWindow)) return;
  auto* const window = new LetterClassificationWindow(account, index, rule, std::move(saved));
  if (window->CreateOver(GetMainWindow() ? GetMainWindow()->GetHandle() : 0)) window->ShowAsModal();
}

LetterClassificationWindow::LetterClassificationWindow(int64_t account, int index, shared::filter::Rule rule,
                                                       SavedCallback saved)
    : DialogWindow(kWindow, "letter_classification_window", "letter_classification_window.xml"),
      account_(account),
      index_(index),
      rule_(std::move(rule)),
      saved_(std::move(saved)) {}

// Filling it.

void LetterClassificationWindow::InitWindow() {
  CloseOnAccountEvent(account_);
  target_ = FindControl<Button>("moveto_combo");
  auto* const root = static_cast<Box*>(GetRoot());
  root->AttachBubbledEvent(kEventSelect, [this](const EventArgs& args) {
    if (!is_filling_) OnActChosen(args.sender->GetName());
    UpdateControls();
    return true;
  });
  root->AttachBubbledEvent(kEventUnSelect, [this](const EventArgs&) {
    UpdateControls();
    return true;
  });
  root->AttachBubbledEvent(kEventTextChange, [this](const EventArgs& args) { return OnTextChanged(args.sender); });
  root->AttachBubbledEvent(kEventKillFocus, [this](const EventArgs&) {
    if (completion_) completion_->Hide();
    return true;
  });
  is_filling_ = true;
  AddConditions();
  ShowOperations();
  is_filling_ = false;
  UpdateControls();
}

void LetterClassificationWindow::AddConditions() {
  for (const shared::filter::Condition& condition : rule_.conditions) {
    if (const ConditionField* const field = FindConditionField(condition.type)) AddCondition(*field, condition);
  }
  const auto fields = GetConditionFields();
  for (const ConditionField& field : fields) {
    const VBox* const rows = FindControl<VBox>(field.box);
    if (rows->GetCount() > 0) continue;
    AddCondition(field, {.type = field.type});
    if (&field == &fields.front()) static_cast<Item*>(rows->GetItemAt(0))->FocusEdit();
  }
}

void LetterClassificationWindow::AddCondition(const ConditionField& field, const shared::filter::Condition& condition) {
  VBox* const rows = FindControl<VBox>(field.box);
  auto* const row = new Item(field, condition);
  rows->Add(row);
  if (rows->GetCount() > 1) row->SetJoined(true);
}

void LetterClassificationWindow::ShowOperations() {
  const bool is_new = rule_.conditions.empty() && rule_.operations.empty();
  entity::Mailbox target = cache::GetMailboxByType(account_, entity::kInbox);
  for (const auto& [type, name] : kOperationBoxes) {
    const auto operation = std::ranges::find(rule_.operations, type, &shared::filter::Operation::type);
    const bool wanted = operation != rule_.operations.end();
    FindControl<CheckBox>(name)->Selected(wanted || (is_new && type == qx::kRuleMove));
    if (!wanted || type != qx::kRuleMove) continue;
    for (const auto& [id, path] : qx::GetDisplayPaths(cache::GetMailboxes(account_))) {
      if (path == operation->value) target = cache::GetMailboxById(account_, id);
    }
  }
  if (!target.Id.empty()) SetChosenMailbox(target_, target);
  FindControl<CheckBox>("applyto_oldmail_checkbox")->Selected(is_new || rule_.apply == 1);
}

// A new rule moves mails to the inbox until the user says what it is to do: with a mark he has said so.
void LetterClassificationWindow::OnActChosen(const std::string& name) {
  const bool marks = name == "markread_checkbox" || name == "markflag_checkbox";
  const bool is_inbox = target_->GetDataID() == cache::GetMailboxByType(account_, entity::kInbox).Id;
  if (marks && is_inbox) FindControl<CheckBox>("moveto_checkbox")->Selected(false);
}

void LetterClassificationWindow::UpdateControls() {
  FindControl("box_rules")->SetEnabled(!IsChecked("delete_checkbox"));
  target_->SetVisible(IsChecked("moveto_checkbox"));
}

bool LetterClassificationWindow::IsChecked(const char* name) const {
  return FindControl<CheckBox>(name)->IsSelected();
}

// Choosing.

void LetterClassificationWindow::OnClick(const std::string& name) {
  if (name == "moveto_combo") ShowMoveToMenu();
  if (name == "btn_ok") {
    CollectInfo();
    SaveRule();
  }
  if (name == "btn_ok" || name == "btn_cancel") Close(1);
}

void LetterClassificationWindow::ShowMoveToMenu() {
  MenuItems items = BuildMoveToMenu(GetRuleTargetMailboxes(account_), "move_to", false);
  if (!items.empty()) items.push_back({.separator = true});
  items.push_back({.menu_name = "build_mailbox", .text_id = "STRID_FOLDER_CREATE", .chosen = ToWeakCallback([this] {
                                                                                     CreateMailbox();
                                                                                   })});
  ShowChoiceMenu(target_, items, ToWeakCallback([this](const std::string& name, const std::string&) {
                   const entity::Mailbox mailbox = cache::GetMailboxById(account_, name);
                   if (!mailbox.Id.empty()) SetChosenMailbox(target_, mailbox);
                 }));
}

void LetterClassificationWindow::CreateMailbox() {
  const std::string top = cache::GetMailboxByType(account_, entity::kInbox).Parent;
  FolderWindow::Show(FolderWindow::kCreate, GetHandle(), account_, {}, {.parent_id = top},
                     ToWeakCallback([this](const qx::FolderOperationInfo& created, const shared::ErrorPtr& error) {
                       if (error) return;
                       target_->SetText(created.display_name);
                       target_->SetDataID(created.mailbox_id);
                     }));
}

// Reading it.

void LetterClassificationWindow::CollectInfo() {
  // What this window does not show stays, as forwarding does.
  std::erase_if(rule_.conditions, [](const auto& condition) { return FindConditionField(condition.type); });
  for (const ConditionField& field : GetConditionFields()) {
    const VBox* const rows = FindControl<VBox>(field.box);
    for (int i = 0; i < rows->GetCount(); ++i) {
      shared::filter::Condition condition = static_cast<const Item*>(rows->GetItemAt(i))->GetCondition();
      if (!condition.value.empty()) rule_.conditions.push_back(std::move(condition));
    }
  }
  std::erase_if(rule_.operations, [](const shared::filter::Operation& operation) {
    return std::ranges::any_of(kOperationBoxes, [&](const auto& box) { return box.first == operation.type; });
  });
  if (IsChecked("delete_checkbox")) {
    rule_.operations.push_back({qx::kRuleDelete, ""});
  } else {
    const std::map<std::string, std::string> paths = qx::GetDisplayPaths(cache::GetMailboxes(account_));
    const auto path = paths.find(target_->GetDataID());
    if (IsChecked("moveto_checkbox") && path != paths.end()) rule_.operations.push_back({qx::kRuleMove, path->second});
    if (IsChecked("markread_checkbox")) rule_.operations.push_back({qx::kRuleRead, ""});
    if (IsChecked("markflag_checkbox")) rule_.operations.push_back({qx::kRuleStar, ""});
  }
  rule_.apply = IsChecked("applyto_oldmail_checkbox") ? 1 : 0;
  rule_.timestamp = static_cast<int32_t>(platform::NowSeconds());
  if (rule_.invalid) rule_.disable = rule_.invalid = false;
}

void LetterClassificationWindow::SaveRule() {
  if (rule_.conditions.empty() || rule_.operations.empty()) return;
  if (saved_) saved_(index_, rule_);
  if (index_ == -1) qx::Statistics::IncreaseCount("op_filter_rule_from_setting");
}

// Proposing addresses.

bool LetterClassificationWindow::OnTextChanged(Control* sender) {
  if (is_filling_ || sender->GetName() != "item_edit") return true;
  auto* const edit = static_cast<RichEdit*>(sender);
  const auto* const row = dynamic_cast<const Item*>(edit->GetParent()->GetParent());
  if (!row || !row->HoldsAddress()) return true;
  typed_into_ = edit;
  const std::string typed = edit->GetText();
  if (typed.empty()) {
    if (completion_) completion_->Hide();
    return true;
  }
  qx::FlowManager::GetInstance()->Get<qx::MatchInputContactsFlowScheduler>()->Match(
      typed, ToWeakCallback([this, typed](const qx::ContactMatches& recent, const qx::ContactMatches& others) {
        auto* const edit = static_cast<RichEdit*>(typed_into_.get());
        if (!edit || !edit->IsFocused() || edit->GetText() != typed) return;
        std::vector<std::string> addresses;
        for (const qx::ContactMatches* matches : {&recent, &others}) {
          for (const qx::MatchContactResult& match : *matches) {
            if (std::ranges::count(addresses, match.Email) == 0) addresses.push_back(match.Email);
          }
        }
        if (addresses.empty()) {
          shared::MailAddressAutoCompletion::GetInstance()->GetSuggestions(typed, kMostCompletions, &addresses);
        }
        SuggestAddresses(edit, typed, std::move(addresses));
      }));
  return true;
}

void LetterClassificationWindow::SuggestAddresses(RichEdit* edit, const std::string& typed,
                                                  std::vector<std::string> addresses) {
  if (addresses == std::vector{typed}) addresses.clear();
  if (!completion_) {
    if (addresses.empty()) return;
    completion_ = AutoCompletionWindow::Make(GetHandle(), ToWeakCallback([this](const std::string& address) {
                                               auto* const chosen_for = static_cast<RichEdit*>(typed_into_.get());
                                               if (!chosen_for) return;
                                               is_filling_ = true;
                                               chosen_for->SetText(address);
                                               is_filling_ = false;
                                               chosen_for->SetFocus();
                                             }));
    if (!completion_) return;
  }
  const Rect field = edit->GetPosWithScrollOffset();
  const Point corner = platform::ToScreen(GetHandle(), {field.left, field.top});
  completion_->ShowBelow(addresses, {corner.x, corner.y, corner.x + field.width(), corner.y + field.height()});
}

bool LetterClassificationWindow::OnKey(const platform::KeyEvent& event) {
  return (completion_ && completion_->OnOwnerKey(event)) || DialogWindow::OnKey(event);
}

}  // namespace ui
