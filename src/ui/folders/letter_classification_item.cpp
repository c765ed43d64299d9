#include "ui/folders/letter_classification_item.h"

#include <algorithm>
#include <iterator>

#include "ui/folders/folder_choice.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

constexpr char kInclude[] = "include", kExcept[] = "except";
constexpr char kIncludeText[] = "STRID_CLASSIFICTION_INCLUDE", kExceptText[] = "STRID_CLASSIFICTION_EXCEPTE";

constexpr ConditionField kFields[] = {
    {.type = shared::filter::kRuleSender,
     .box = "box_sender",
     .text_id = "STRID_CLASSIFICTION_SENDER",
     .join_text_id = "STRID_CLASSIFICTION_OR",
     .holds_address = true},
    {.type = shared::filter::kRuleSubject,
     .box = "box_subject",
     .text_id = "STRID_CLASSIFICTION_SUBJECT1",
     .join_text_id = "STRID_CLASSIFICTION_AND",
     .second_text_id = "STRID_CLASSIFICTION_SUBJECT2"},
    {.type = shared::filter::kRuleReceiver,
     .box = "box_receiver",
     .text_id = "STRID_CLASSIFICTION_RECEIVER",
     .join_text_id = "STRID_CLASSIFICTION_AND",
     .holds_address = true},
};

}  // namespace

std::span<const ConditionField> GetConditionFields() {
  return kFields;
}

const ConditionField* FindConditionField(int type) {
  const auto field = std::ranges::find(kFields, type, &ConditionField::type);
  return field == std::end(kFields) ? nullptr : field;
}

LetterClassifictionItem::LetterClassifictionItem(const ConditionField& field, shared::filter::Condition condition)
    : field_(field), condition_(std::move(condition)) {}

void LetterClassifictionItem::DoInit() {
  BuildBoxFromXmlCached(this, "letter_classification_window/letter_classification_item.xml");
  match_kind_ = static_cast<Button*>(FindSubControl("item_combo"));
  edit_ = static_cast<RichEdit*>(FindSubControl("item_edit"));
  if (HoldsAddress()) edit_->SetPromptTextId("STRID_CLASSIFICTION_INPUT_EXAM");
  edit_->SetText(condition_.value);
  ShowMatchKind(condition_.match_kind == shared::filter::kNotInclude);
  SetJoined(false);
  match_kind_->AttachClick([this](const EventArgs&) {
    ChooseMatchKind();
    return true;
  });
  FindSubControl("item_bt_add")->AttachClick([this](const EventArgs&) {
    AddRow();
    return true;
  });
  FindSubControl("item_bt_remove")->AttachClick([this](const EventArgs&) {
    GetParent()->Remove(this);
    return true;
  });
}

shared::filter::Condition LetterClassifictionItem::GetCondition() const {
  return {.type = field_.type,
          .match_kind = match_kind_->GetDataID() == kExcept,
          .value = std::string(Trim(edit_->GetText()))};
}

void LetterClassifictionItem::SetJoined(bool joined) {
  static_cast<Label*>(FindSubControl("lab_front_text1"))->SetTextId(joined ? field_.join_text_id : field_.text_id);
  auto* const second = static_cast<Label*>(FindSubControl("lab_front_text2"));
  if (field_.second_text_id) second->SetTextId(field_.second_text_id);
  second->SetVisible(!joined && field_.second_text_id);
  FindSubControl("item_bt_add")->SetVisible(!joined);
  FindSubControl("item_bt_remove")->SetVisible(joined);
}

void LetterClassifictionItem::FocusEdit() {
  edit_->SetFocus();
}

void LetterClassifictionItem::AddRow() {
  auto* const row = new LetterClassifictionItem(field_, {.type = field_.type});
  GetParent()->AddAt(row, 0);
  SetJoined(true);
  row->FocusEdit();
}

void LetterClassifictionItem::ChooseMatchKind() {
  const auto show = [this](bool excepts) { return ToWeakCallback([=, this] { ShowMatchKind(excepts); }); };
  ShowChoiceMenu(match_kind_, {{.menu_name = kInclude, .text_id = kIncludeText, .chosen = show(false)},
                               {.menu_name = kExcept, .text_id = kExceptText, .chosen = show(true)}});
}

void LetterClassifictionItem::ShowMatchKind(bool excepts) {
  match_kind_->SetTextId(excepts ? kExceptText : kIncludeText);
  match_kind_->SetDataID(excepts ? kExcept : kInclude);
}

}  // namespace ui
