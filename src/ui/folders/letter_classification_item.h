#pragma once

#include <string>

#include "shared/filter_rule.h"
#include "ui/framework/label.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class RichEdit;

// One condition of a mail rule: what of the mail, whether it must hold the text, and the text. Of the rows of one kind
// the first offers another one; those below it are joined to it, and can be taken away.
class LetterClassifictionItem final : public HBox {
 public:
  explicit LetterClassifictionItem(shared::filter::Condition condition);

  shared::filter::Condition GetCondition() const;
  void SetJoined(bool joined);
  void FocusEdit();
  RichEdit* GetEdit() const { return edit_; }
  bool HoldsAddress() const { return condition_.type != shared::filter::kRuleSubject; }

 private:
  void DoInit() override;
  void AddRow();
  void ChooseMatchKind();
  void ShowMatchKind(bool excepts);

  const shared::filter::Condition condition_;
  Button* match_kind_ = nullptr;
  RichEdit* edit_ = nullptr;
};

}  // namespace ui
