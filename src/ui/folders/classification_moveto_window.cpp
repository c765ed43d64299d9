/*
 * Asks for a folder and makes a rule that moves mail with a given sender or subject there. Show
 * first checks the rule limit and whether such a dialog is open. In the dialog, ListFolders fills
 * the list in the order of FolderRows, and UpdateOk keeps the button in step with text and
 * selection. Commit builds the rule, stores it for the account if the checkbox is set, and in both
 * cases hands it to the flow for history mails. type_ decides which parts are visible and where
 * the text of the condition comes from.
 */
#include "ui/folders/classification_moveto_window.h"

#include <map>
#include <set>
#include <vector>

#include "engine/frame/flow_manager.h"
#include "engine/rules/filter_history_mails_flow.h"
#include "engine/rules/mail_filter.h"
#include "engine/rules/rule_folders.h"
#include "engine/usage/statistics.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/time.h"
#include "ui/base/dialog_window.h"
#include "ui/folders/folder_choice.h"
#include "ui/framework/list_box.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/mailbox_names.h"

namespace ui {
namespace {

using shared::filter::ConditionType;
using enum shared::filter::ConditionType;

constexpr char kWindow[] = "ClassificationMovetoWindow";
constexpr int kIndent = 20;

// True: the account can have no more rules, and the user was told.
bool CheckRuleLimit(WindowId owner, int64_t account) {
  const int limit = config::GetAppInt("ClassifyRules");
  const int count = static_cast<int>(qx::FilterManager::GetInstance()->GetRules(account).size());
  // Zero or less means no limit. With a limit of 100, an account with 99 rules may add one, and
  // one with 100 may not.
  if (limit <= 0 || count < limit) return false;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_CLASSIFICTION_OUTLIMITE_TIPS");
  box->SetButtonTexts("STRID_OK", "", "");
  box->SetIconType(MsgBox::kIconWarning);
  box->ShowModal(owner);
  return true;
}

// The folders as a tree, parents before what they hold, whatever the order on the server.
class FolderRows {
 public:
  struct Row {
    const entity::Mailbox* mailbox;
    int depth;
  };

  // Rows and keys point into mailboxes, which must therefore outlive this object.
  explicit FolderRows(const entity::Mailboxes& mailboxes) {
    std::set<std::string_view> known;
    // All ids are gathered first, because a folder may come before its parent in the list.
    for (const entity::Mailbox& mailbox : mailboxes) known.insert(mailbox.Id);
    for (const entity::Mailbox& mailbox : mailboxes) {
      // A folder whose parent is not in the list, or is the folder itself, goes to the top; hung
      // below that parent it would not be reached from the root.
      const bool top = mailbox.IsTopLevel() || mailbox.Parent == mailbox.Id || !known.contains(mailbox.Parent);
      below_[top ? "" : std::string_view(mailbox.Parent)].push_back(&mailbox);
    }
    Append("", 0);
  }
  const std::vector<Row>& rows() const { return rows_; }

 private:
  void Append(std::string_view parent, int depth) {
    const auto found = below_.find(parent);
    if (found == below_.end()) return;
    // The children are taken out of the map before the descent, so an id that is empty or comes
    // twice neither lists them again nor recurses without end.
    for (const entity::Mailbox* mailbox : std::exchange(found->second, {})) {
      rows_.push_back({mailbox, depth});
      Append(mailbox->Id, depth + 1);
    }
  }

  std::map<std::string_view, std::vector<const entity::Mailbox*>> below_;  // by parent
  std::vector<Row> rows_;
};

class ClassificationMovetoWindow final : public DialogWindow {
 public:
  ClassificationMovetoWindow(int64_t account, ConditionType type, std::string text, int source)
      : DialogWindow(kWindow, "letter_classification_window", "classification_moveto_window.xml"),
        account_(account),
        type_(type),
        text_(std::move(text)),
        source_(source) {}

 private:
  void InitWindow() override {
    CloseOnAccountEvent(account_);
    // Both are found before a handler is attached, since UpdateOk reads them.
    subject_ = FindControl<RichEdit>("rch_subject");
    folders_ = FindControl<ListBox>("box_mailbox_list");
    FindControl("box_sender")->SetVisible(type_ == kRuleSender);
    FindControl("box_subject")->SetVisible(type_ == kRuleSubject);
    if (type_ == kRuleSender) ShowAddress();
    ListFolders();
    subject_->AttachTextChange([this](const EventArgs&) {
      UpdateOk();
      return true;
    });
    if (type_ == kRuleSubject) subject_->SetText(text_);
    UpdateOk();
    FindControl<CheckBox>("applyto_oldmail_checkbox")->Selected(true);
    type_ == kRuleSubject ? subject_->SetFocus() : folders_->SetFocus();
  }

  // One that is too long is cut, not the sentence around it.
  void ShowAddress() {
    auto* const label = FindControl<Label>("lab_email");
    const Rect margin = label->GetMargin();
    int room = ScaleInt(392) - margin.left - margin.right;
    // What the margins and the two pieces of text beside the address leave of the line is its
    // room.
    for (const char* name : {"let1", "let2"}) room -= FindControl(name)->EstimateSize({9999, 9999}).width;
    label->SetText(text_);
    label->SetToolTipText(text_);
    // Just an address wider than its room gives up its own width; the tooltip shows the full text
    // in either case.
    if (label->EstimateSize({9999, 9999}).width > room) label->SetFixedWidth(PlaceHolder::kStretch);
  }

  void ListFolders() {
    const entity::Mailboxes mailboxes = GetRuleTargetMailboxes(account_);
    const FolderRows tree(mailboxes);
    int first = -1;
    for (const auto& [mailbox, depth] : tree.rows()) {
      auto* const item = new ListContainerElement;
      folders_->Add(item);
      BuildBoxFromXmlCached(item, "letter_classification_window/classification_moveto_item.xml");
      item->SetDataID(mailbox->Id);
      auto* const label = static_cast<Label*>(item->FindSubControl("lab_text"));
      label->SetText(GetMailboxDisplayName(*mailbox));
      label->SetMargin(depth * kIndent, 0, 0, 0);
      // A folder that cannot be chosen stays as a disabled row, so that those below it still have
      // their place in the tree. The first one that can be chosen is selected at the start.
      item->SetEnabled(mailbox->Selectable);
      if (first < 0 && mailbox->Selectable) first = item->GetIndex();
    }
    if (first >= 0) folders_->SelectItem(first);
    // Attached after the first selection, which the call of UpdateOk in InitWindow takes into
    // account.
    folders_->AttachSelect([this](const EventArgs&) {
      UpdateOk();
      return true;
    });
  }

  void UpdateOk() {
    // An address is fixed and needs no check; a subject can be edited down to blanks, which do not
    // count.
    const bool has_text = type_ == kRuleSender || !Trim(subject_->GetText()).empty();
    FindControl("btn_ok")->SetEnabled(has_text && folders_->GetCurSel() >= 0);
  }

  // Of a button the key is its own.
  bool OnKey(const platform::KeyEvent& event) override {
    // Return works as the OK button does, and just while that is enabled. With the focus on Cancel
    // it must not commit.
    const bool moves = event.down && event.key == platform::kKeyReturn && !dynamic_cast<Button*>(GetFocusControl()) &&
                       FindControl("btn_ok")->IsEnabled();
    if (moves) OnClick("btn_ok");
    return moves || DialogWindow::OnKey(event);
  }

  void OnClick(const std::string& name) override {
    if (name == "btn_ok") Commit();
    if (name == "btn_ok" || name == "btn_cancel") Close(1);
  }

  void Commit() {
    constexpr const char* kSources[] = {"maillist", "toolbar", "readview"};
    qx::Statistics::IncreaseCount("stat_classification_apply_moveto_count");
    // source_ counts from 1, so 2 is counted as "op_move_key_toolbar_menu". The 0 that comes with
    // a sender is outside the table.
    if (type_ == kRuleSubject && source_ >= 1 && source_ <= 3) {
      qx::Statistics::IncreaseCount(std::string("op_move_key_") + kSources[source_ - 1] + "_menu");
    }
    const Control* const target = folders_->GetItemAt(folders_->GetCurSel());
    // The rule names its target by path while the row holds an id, so the id is looked up among
    // the folders as they are now.
    const std::map<std::string, std::string> paths = qx::GetDisplayPaths(cache::GetMailboxes(account_));
    const auto path = target ? paths.find(target->GetDataID()) : paths.end();
    // The folder may have gone since the list was filled; then no rule is made.
    if (path == paths.end()) return;
    const shared::filter::Rule rule = BuildRule(path->second);
    if (FindControl<CheckBox>("applyto_oldmail_checkbox")->IsSelected()) {
      auto* const manager = qx::FilterManager::GetInstance();
      // A copy of the account's rules is extended at its end and set as a whole. The sync gets
      // just the account, so it has to come after set_rules.
      qx::FilterManager::Rules rules = manager->GetRules(account_);
      rules.push_back(rule);
      manager->set_rules(account_, std::move(rules));
      qx::SyncRulesToCloud(account_);
    } else {
      qx::Statistics::IncreaseCount("stat_classification_no_apply_new_mail_count");
    }
    // It gets the new rule alone, so the account's other rules are not part of this run.
    qx::FlowManager::GetInstance()->Get<qx::FilterHistoryMailsFlowScheduler>()->FilterMails(account_, {}, {rule});
  }

  shared::filter::Rule BuildRule(const std::string& path) const {
    shared::filter::Rule rule;
    // The subject is read from the edit, as the one given at the start may have been changed; an
    // address is used as it came.
    const std::string text = type_ == kRuleSubject ? subject_->GetText() : text_;
    rule.conditions.push_back({.type = type_, .value = std::string(Trim(text))});
    rule.operations.push_back({qx::kRuleMove, path});
    if (FindControl<CheckBox>("mark_read_checkbox")->IsSelected()) {
      // A second operation under the same condition: the mail is moved and marked as read.
      rule.operations.push_back({qx::kRuleRead, ""});
      qx::Statistics::IncreaseCount("stat_classification_quick_mark_read_count");
    }
    rule.apply = 1;
    rule.timestamp = static_cast<int32_t>(platform::NowSeconds());
    return rule;
  }

  const int64_t account_;
  const ConditionType type_;
  const std::string text_;  // an address, or a subject
  const int source_;
  RichEdit* subject_ = nullptr;
  ListBox* folders_ = nullptr;
};

void Show(WindowId owner, int64_t account, ConditionType type, const std::string& text, int source) {
  // At the limit the message comes even if a dialog is open. Otherwise an open dialog is activated
  // and keeps its own address or subject; the new one is not passed on.
  if (CheckRuleLimit(owner, account) || DialogWindow::ActivateOpen(kWindow)) return;
  auto* const window = new ClassificationMovetoWindow(account, type, text, source);
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace

void ShowMoveSenderWindow(WindowId owner, int64_t account, const std::string& address) {
  Show(owner, account, kRuleSender, address, 0);
}

void ShowMoveSubjectWindow(WindowId owner, int64_t account, const std::string& subject, int source) {
  Show(owner, account, kRuleSubject, subject, source);
}

}  // namespace ui
