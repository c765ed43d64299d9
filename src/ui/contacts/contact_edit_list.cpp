#include "ui/contacts/contact_edit_list.h"

#include <algorithm>

#include "platform/window/offered_data.h"
#include "shared/address_text.h"
#include "shared/thread_manager.h"
#include "ui/framework/render.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/toast/toast_window.h"

namespace ui {
namespace {

struct KindTexts {
  const char *label, *prompt;
  int limit;  // 0: none
};
constexpr const char* kTools[] = {"btn_write", "btn_copy", "btn_add", "btn_del"};
constexpr KindTexts kTexts[] = {{"STRID_CONTACT_LABEL_EMAIL", "STRID_CONTACT_PROMPT_EMAIL", 0},
                                {"STRID_CONTACT_LABEL_PHONE", "STRID_CONTACT_PROMPT_PHONE", 20},
                                {"STRID_CONTACT_LABEL_ADDRESS", "STRID_CONTACT_PROMPT_ADDRESS", 0}};

}  // namespace

// Row.

void ContactEditItem::DoInit() {
  BuildBoxFromXmlCached(this, "contact/edit_item.xml");
  const KindTexts& texts = kTexts[static_cast<int>(kind_)];
  static_cast<Label*>(FindSubControl("label_name"))->SetTextId(texts.label);
  edit_ = static_cast<RichEdit*>(FindSubControl("re_text"));
  edit_->SetPromptTextId(texts.prompt);
  edit_->SetText(value_.text);
  // What the card says stays whole, however long it is.
  if (texts.limit) edit_->SetLimitText(std::max(texts.limit, edit_->GetTextLength()));
  edit_->SetToolTipText(value_.text);
  for (const EventType type : {kEventMouseEnter, kEventMouseLeave}) {
    AttachBubbledEvent(type, [this](const EventArgs&) {
      UpdateLook();
      return true;
    });
  }
  edit_->AttachSetFocus([this](const EventArgs&) {
    SetEditing(true);
    return true;
  });
  edit_->AttachKillFocus([this](const EventArgs&) {
    SetEditing(false);
    return true;
  });
  edit_->AttachTextChange([this](const EventArgs&) {
    if (!read_only_) GetList()->TellModified();
    return true;
  });
  edit_->AttachReturn([this](const EventArgs&) {
    if (!read_only_) GetWindow()->SetFocus(nullptr);
    return true;
  });
  edit_->AttachEvent(kEventKeyDown, [this](const EventArgs& args) {
    if (!read_only_) GetList()->MoveFocus(this, args.key);
    return true;
  });
  AttachBubbledEvent(kEventClick, [this](const EventArgs& args) { return OnClick(args.sender->GetName()); });
  UpdateLook();
}

ContactEditList* ContactEditItem::GetList() const {
  return static_cast<ContactEditList*>(GetParent());
}

std::string ContactEditItem::GetText() const {
  return std::string(Trim(edit_->GetText()));
}

ContactEditValue ContactEditItem::GetValue() const {
  const std::string text = GetText();
  const bool changed = text != Trim(value_.text);
  if (changed && !text.empty() && !IsValid()) return valid_;
  return {text, value_.line, changed};
}

bool ContactEditItem::IsValid() const {
  return kind_ != ContactEditKind::kEmail || !shared::GetMailUser(GetText()).empty();
}

void ContactEditItem::SetReadOnly(bool read_only) {
  read_only_ = read_only;
  edit_->SetReadOnly(read_only);
  FindSubControl("box_add_del")->SetVisible(!read_only);
  UpdateLook();
}

void ContactEditItem::ShowLabel(bool shown) {
  FindSubControl("label_name")->SetAlpha(shown ? 255 : 0);
}

void ContactEditItem::ShowAsWrong(bool wrong) {
  wrong_ = wrong;
  if (!wrong) valid_ = GetValue();
  UpdateLook();
}

void ContactEditItem::Clear() {
  edit_->SetText("");
  ShowAsWrong(false);
}

void ContactEditItem::SetEditing(bool editing) {
  if (read_only_) return;
  editing_ = editing;
  edit_->SetToolTipText(editing ? "" : GetText());
  UpdateLook();
  if (editing) return;
  // Later, since the row may go, and its own event runs.
  shared::PostTaskToMain(ToWeakCallback([this] {
    if (GetParent() && !editing_) GetList()->Check(this);
  }));
}

void ContactEditItem::UpdateLook() {
  const bool hot = !editing_ && IsUnderPointer();
  const bool usable = !GetText().empty() && !wrong_;
  FindSubControl("box_normal")->SetVisible(editing_ || (hot && usable));
  FindSubControl("box_error")->SetVisible(!editing_ && wrong_);
  // The buttons never cover a text that is shown whole; in a narrow card the first ones find room.
  constexpr int kTool = 28, kBesideText = 106 + 24;
  const int text = MeasureText(GetText(), edit_->GetFont(), platform::kTextSingleLine).width;
  const int free = GetWidth() - Scale(kBesideText) - text;
  int room = editing_ || free < 0 ? std::size(kTools) : free / Scale(kTool);
  for (const char* const name : kTools) {
    const bool changes = name == kTools[2] || name == kTools[3];
    const bool wanted = changes ? !read_only_ : !editing_ && kind_ == ContactEditKind::kEmail;
    FindSubControl(name)->SetVisible(wanted && room-- > 0);
  }
  SetBkImage(hot ? "file='../public/contact/ev_hotbk.svg' corner='4,4,4,4'" : "");
  edit_->SetBkImage(hot && !read_only_ ? "file='../public/contact/edit0.svg' corner='4,4,4,4'" : "");
}

bool ContactEditItem::OnClick(const std::string& name) {
  if (name == "btn_copy") {
    platform::SetClipboard({.text = GetText()});
    ShowToast(GetWindow()->GetHandle(), ToastWindow::kIconOk, "STRID_COPY_SUCCESS");
  } else if (name == "btn_add") {
    GetList()->AddRowBehind(this);
  } else if (name == "btn_del") {
    GetList()->RemoveRow(this);
  } else if (name == "btn_write" && IsValid()) {
    GetList()->Write(GetText());
  }
  return true;
}

// List.

ContactEditItem* ContactEditList::AddRow(ContactEditValue value, int index) {
  auto* const row = new ContactEditItem(kind_, std::move(value));
  AddAt(row, index);
  ShowLabels();
  return row;
}

void ContactEditList::ShowLabels() {
  for (int i = 0; i < GetCount(); ++i) GetRow(i)->ShowLabel(i == 0);
}

void ContactEditList::SetValues(const std::vector<ContactEditValue>& values, bool editable) {
  RemoveAll();
  for (const ContactEditValue& value : values) AddRow(value, GetCount());
  if (values.empty() && editable) AddRow({}, 0);
  for (int i = 0; i < GetCount(); ++i) GetRow(i)->SetReadOnly(!editable);
  SetVisible(GetCount() > 0);
}

std::vector<ContactEditValue> ContactEditList::GetValues() const {
  std::vector<ContactEditValue> values;
  for (int i = 0; i < GetCount(); ++i) {
    ContactEditValue value = GetRow(i)->GetValue();
    const bool is_new = value.changed || value.line < 0;
    if (value.text.empty()) continue;
    if (is_new && std::ranges::find(values, value.text, &ContactEditValue::text) != values.end()) continue;
    values.push_back(std::move(value));
  }
  return values;
}

void ContactEditList::AddRowBehind(ContactEditItem* row) {
  AddRow({}, GetItemIndex(row) + 1)->FocusEdit();
}

void ContactEditList::RemoveRow(ContactEditItem* row) {
  if (GetCount() > 1) {
    Remove(row);
    ShowLabels();
  } else {
    row->Clear();
  }
  TellModified();
}

void ContactEditList::MoveFocus(ContactEditItem* row, int key) {
  const int way = (key == platform::kKeyDown) - (key == platform::kKeyUp), index = GetItemIndex(row) + way;
  if (way == 0 || index < 0) return;
  if (index < GetCount()) {
    GetRow(index)->FocusEdit();
  } else if (!row->GetText().empty()) {
    AddRowBehind(row);
  }
}

void ContactEditList::Check(ContactEditItem* row) {
  const std::string text = row->GetText();
  int equal = 0;
  for (int i = 0; i < GetCount(); ++i) equal += GetRow(i)->GetText() == text;
  if (text.empty() ? GetCount() > 1 : equal > 1) {
    Remove(row);
    ShowLabels();
    if (!text.empty()) TellModified();
  } else {
    row->ShowAsWrong(!text.empty() && !row->IsValid());
  }
}

}  // namespace ui
