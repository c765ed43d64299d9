#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "shared/filter_rule.h"
#include "ui/base/dialog_window.h"
#include "ui/framework/label.h"

namespace ui {

class AutoCompletionWindow;
class LetterClassifictionItem;
class RichEdit;
struct ConditionField;

// Edits a mail rule of an account: which mails it is for, what it does with them, and whether it is for stored mails,
// too. Whoever opens it stores the rule. UI thread.
class LetterClassificationWindow final : public DialogWindow {
 public:
  // A rule without conditions or without operations is not told. The index is only carried; -1: a new rule.
  using SavedCallback = std::function<void(int index, const shared::filter::Rule& rule)>;
  static void Show(int64_t account, int index, const shared::filter::Rule& rule, SavedCallback saved);

  bool OnKey(const platform::KeyEvent& event) override;

 private:
  LetterClassificationWindow(int64_t account, int index, shared::filter::Rule rule, SavedCallback saved);
  void InitWindow() override;
  void OnClick(const std::string& name) override;

  // Filling it.
  void AddConditions();
  void AddCondition(const ConditionField& field, const shared::filter::Condition& condition);
  void ShowOperations();

  // Reading it.
  void CollectInfo();
  void SaveRule();
  bool IsChecked(const char* name) const;

  void OnActChosen(const std::string& name);
  void UpdateControls();
  void ShowMoveToMenu();
  void CreateMailbox();

  // Addresses are proposed while one is typed.
  bool OnTextChanged(Control* edit);
  void SuggestAddresses(RichEdit* edit, const std::string& typed, std::vector<std::string> addresses);

  const int64_t account_;
  const int index_;
  shared::filter::Rule rule_;
  const SavedCallback saved_;
  Button* target_ = nullptr;
  WeakReference<Control> typed_into_;
  WeakReference<AutoCompletionWindow> completion_;
  bool is_filling_ = false;
};

}  // namespace ui
