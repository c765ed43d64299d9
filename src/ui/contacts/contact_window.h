#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "entity/contact.h"
#include "model/notify/delegates.h"
#include "ui/base/dialog_window.h"
#include "ui/base/window_hooks.h"

namespace ui {

class ContactEditView;
struct UnsavedContact;

// Shows the contact of this address, or offers to add it; as_view: it is to be looked at first. There is one window for
// each contact, and the last callback counts. Nothing without an address and an account. UI thread.
void ShowContactWindow(const entity::ContactView& contact, bool as_view, ContactWindowCallback done = {});

void ShowUnsavedContact(const UnsavedContact& unsaved);

class ContactWindow final : public DialogWindow {
 public:
  ContactWindow(std::string id, const entity::ContactView& contact, bool as_view, ContactWindowCallback done);
  void SetUnsaved(const UnsavedContact& unsaved);
  void SetCallback(ContactWindowCallback done) { done_ = std::move(done); }

  bool OnKey(const platform::KeyEvent& event) override;

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void Confirm();
  void DidSave(int64_t cid);

  const entity::ContactView contact_;
  const bool as_view_;
  ContactWindowCallback done_;
  ContactEditView* view_ = nullptr;
  notify::ContactsNotificationDelegate contacts_;
};

}  // namespace ui
