#pragma once

#include <span>
#include <string>

#include "shared/filter_rule.h"
#include "ui/framework/label.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class RichEdit;

// How conditions of one type are shown: all in one box of the window.
struct ConditionField {
  shared::filter::ConditionType type;
  const char *box, *text_id, *join_text_id;
  const char* second_text_id;  // behind the choice between "has" and "lacks"; null
  bool holds_address;
};
std::span<const ConditionField> GetConditionFields();  // from above
const ConditionField* FindConditionField(int type);    // null: the window does not show such conditions

// One condition of a mail rule: what of the mail, whether it must hold the text, and the text. Of the rows of one kind
// the first offers another one; those below it are joined to it, and can be taken away.
class LetterClassifictionItem final : public HBox {
 public:
  LetterClassifictionItem(const ConditionField& field, shared::filter::Condition condition);

  shared::filter::Condition GetCondition() const;
  void SetJoined(bool joined);
  void FocusEdit();
  bool HoldsAddress() const { return field_.holds_address; }

 private:
  void DoInit() override;
  void AddRow();
  void ChooseMatchKind();
  void ShowMatchKind(bool excepts);

  const ConditionField& field_;
  const shared::filter::Condition condition_;
  Button* match_kind_ = nullptr;
  RichEdit* edit_ = nullptr;
};

}  // namespace ui
