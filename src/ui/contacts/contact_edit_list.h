#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"

namespace ui {

class ContactEditList;

enum class ContactEditKind { kEmail, kPhone, kAddress };

// A value of a contact, and from which line of its card it came.
struct ContactEditValue {
  std::string text;
  int line = -1;         // -1: it was typed
  bool changed = false;  // since it came from there
};

// One row: the value, which is edited in place, and what can be done with it.
class ContactEditItem final : public HBox {
 public:
  ContactEditItem(ContactEditKind kind, ContactEditValue value)
      : kind_(kind), value_(std::move(value)), valid_(value_) {}

  std::string GetText() const;
  ContactEditValue GetValue() const;  // the last one that was valid
  bool IsValid() const;               // an address that is one, or any other value
  void SetReadOnly(bool read_only);
  void ShowLabel(bool shown);
  void ShowAsWrong(bool wrong);
  void Clear();
  void FocusEdit() { edit_->SetFocus(); }

 private:
  void DoInit() override;
  bool OnClick(const std::string& name);
  void SetEditing(bool editing);
  void UpdateLook();
  ContactEditList* GetList() const;

  const ContactEditKind kind_;
  const ContactEditValue value_;
  ContactEditValue valid_;
  RichEdit* edit_ = nullptr;
  bool read_only_ = false, editing_ = false, wrong_ = false;
};

// The e-mail addresses, telephone numbers or addresses of a contact. There is always a row to type into; empty and
// doubled ones go when they lose the focus.
class ContactEditList final : public VBox {
 public:
  explicit ContactEditList(ContactEditKind kind) : kind_(kind) {}
  void SetModifiedCallback(std::function<void()> modified) { modified_ = std::move(modified); }
  void SetWriteCallback(std::function<void(const std::string& address)> write) { write_ = std::move(write); }

  void SetValues(const std::vector<ContactEditValue>& values, bool editable);
  // Each text once. A typed address that is none is left out, and what the row had before it stays.
  std::vector<ContactEditValue> GetValues() const;

  // For its rows.
  void AddRowBehind(ContactEditItem* row);
  void RemoveRow(ContactEditItem* row);
  void MoveFocus(ContactEditItem* row, int key);  // by an arrow key; down from the last one to a new one
  void Check(ContactEditItem* row);               // it has lost the focus
  void TellModified() const { modified_(); }
  void Write(const std::string& address) const { write_(address); }

 private:
  ContactEditItem* GetRow(int index) const { return static_cast<ContactEditItem*>(GetItemAt(index)); }
  ContactEditItem* AddRow(ContactEditValue value, int index);
  void ShowLabels();

  const ContactEditKind kind_;
  std::function<void()> modified_;
  std::function<void(const std::string&)> write_;
};

}  // namespace ui
