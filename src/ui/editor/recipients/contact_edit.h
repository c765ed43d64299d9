#pragma once

// ContactEdit makes any edit a recipient field: chips, proposals, menu and clipboard. The window only attaches its
// edits and asks for their recipients, broken ones included. match_list.h shows people in a list that never has the
// focus.

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "ui/framework/rich_edit.h"

namespace ui {

// One recipient of a field.
struct ContactEditRecord {
  std::string display_name;  // what its chip shows
  std::string name;
  std::string address;  // of a broken one whatever was typed
  bool valid = true;    // the address is one
};

// What a window hears of its recipient fields.
class ContactEditDelegate {
 public:
  virtual ~ContactEditDelegate() = default;
  virtual void OnContactCountChanged(int count, RichEdit* edit) = 0;
  virtual void UnfoldContactEdit(RichEdit* edit) {}    // a recipient comes in and should be seen
  virtual void SetContactMenuShowing(bool showing) {}  // the menu of a chip: the field stays unfolded
  virtual bool IsPointOnOverlay(RichEdit* edit, Point point) { return false; }  // no tip there; in the window
  virtual void OnRecentContactDeleted(const std::string& address) {}            // in the proposals
};

// The recipient fields of one window: edits in which every recipient is a chip. What is typed becomes chips with a
// separator, with Return, Tab, and when the field loses the focus; contacts are proposed meanwhile. The window owns it
// beside its controls, and only adds the fields and asks for their recipients. UI thread.
class ContactEdit final : public SupportWeakCallback {
 public:
  explicit ContactEdit(ContactEditDelegate* delegate = nullptr);  // outlives this
  ~ContactEdit() override;

  // Once for each field, when the window has its controls. `proposes`: contacts while somebody types. Up, Down, Return,
  // Tab, the blank and Escape belong to the proposals while these are shown, so the field's kEventReturn and kEventTab
  // only come without them.
  void Attach(RichEdit* edit, bool proposes = true);

  // An address that the field has already is not added again. `use_given_name`: else the name that the address book
  // has for the address. `quiet`: the delegate hears nothing.
  bool AddContact(RichEdit* edit, const std::string& name, const std::string& address, bool use_given_name,
                  bool quiet = false);
  void AddContacts(RichEdit* edit, const std::vector<ContactEditRecord>& contacts);  // with their own names; one report

  // All in their order, the broken ones too: a check or a draft that left those out would lose them.
  std::vector<ContactEditRecord> GetContacts(const RichEdit* edit) const;
  std::vector<std::string> GetTypedTexts(const RichEdit* edit) const;  // that are no chips yet
  int GetContactCount(const RichEdit* edit) const;
  int GetContactsWidth(const RichEdit* edit) const;  // on one line, in pixels
  bool SelectBroken(RichEdit* edit);                 // the first address that is none. False: all are fine

  // Turns all that is typed into chips, broken ones where it is no address. Before sending and saving call it for each
  // field. False: there was nothing to turn.
  bool ConvertTypedText(RichEdit* edit);
  void ClearText(RichEdit* edit);  // chips and text

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace ui
