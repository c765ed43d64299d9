/*
 * Opens the window in which a contact is looked at, added or changed, and hands the stored result
 * to whoever asked for it. The two Show functions create it, and InitWindow puts a ContactEditView
 * inside, which loads and stores the contact. Confirm starts a save; DidSave receives the id, runs
 * the callback and closes the window.
 */
#include "ui/contacts/contact_window.h"

#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "ui/base/windows_manager.h"
#include "ui/contacts/contact_edit_view.h"
#include "ui/framework/global_resources.h"
#include "ui/utils/mail_window_util.h"

namespace ui {

void ShowContactWindow(const entity::ContactView& given, bool as_view, ContactWindowCallback done) {
  if (given.email.empty() || given.AccountId == 0) return;
  entity::ContactView contact = given;
  // -1 marks a contact that is not stored. One that the cache does not find but that came with an
  // id keeps it.
  if (!cache::FindContact(given.email, &contact) && contact.CID <= 0) contact.CID = -1;
  // Stored contacts go by id and others by address, so two addresses of one stored contact lead to
  // the same window.
  const std::string id = "ContactWindow" + (contact.CID > 0 ? std::to_string(contact.CID) : contact.email);
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<ContactWindow>(id)) {
    if (done) open->SetCallback(std::move(done));
    return open->ActivateWindow();
  }
  auto* const window = new ContactWindow(id, contact, as_view, std::move(done));
  if (!window->CreateOver(GetMainWindowHWND())) return;
  window->CenterWindow();
  window->ShowWindow();
}

void ShowUnsavedContact(const UnsavedContact& unsaved) {
  auto* const window = new ContactWindow("UnsavedContact", unsaved.contact, true, {});
  if (!window->CreateOver(GetMainWindowHWND())) return;
  // Only after CreateOver: SetUnsaved needs view_, which is null until InitWindow has run.
  window->SetUnsaved(unsaved);
  window->CenterWindow();
  window->ShowWindow();
}

ContactWindow::ContactWindow(std::string id, const entity::ContactView& contact, bool as_view,
                             ContactWindowCallback done)
    : DialogWindow(std::move(id), "contact", "contact_window.xml"),
      contact_(contact),
      as_view_(as_view),
      done_(std::move(done)) {}

void ContactWindow::InitWindow() {
  const bool stored = contact_.CID > 0;
  const std::string title = GetStringById(stored || as_view_ ? "STRID_CONTACT_LOOK" : "STRID_CONTACT_ADD");
  FindControl<Label>("title")->SetText(title);
  platform::SetTitle(GetHandle(), title);
  FindControl<Button>("btn_confirm")->SetTextId(!stored && as_view_ ? "STRID_CONTACT_ADD" : "STRID_OK");
  CloseOnAccountEvent(contact_.AccountId);
  contacts_.OnContactsRemoved = [this](const qx::ContactInfos& removed) {
    for (const qx::ContactInfoPtr& contact : removed) {
      // A contact removed elsewhere closes its window only if nothing was changed here, so that
      // typed text is not lost.
      if (contact->contact.CID == view_->GetContact().CID && !view_->IsModified()) Close(1);
    }
  };
  view_ = new ContactEditView;
  FindControl<Box>("lbx_edit_view")->Add(view_);
  // Storing waits for Confirm, so that btn_cancel can drop what was typed.
  view_->SetAutoSave(false);
  stored ? view_->Load(contact_) : view_->LoadNew(contact_);
}

void ContactWindow::SetUnsaved(const UnsavedContact& unsaved) {
  view_->LoadUnsaved(unsaved);
}

void ContactWindow::OnClick(const std::string& name) {
  if (name == "btn_confirm") Confirm();
  if (name == "btn_cancel") Close(1);
}

bool ContactWindow::OnKey(const platform::KeyEvent& event) {
  // In a field; a button that has the focus is pressed, and a note gets a new line.
  const auto* const edit = dynamic_cast<const RichEdit*>(GetFocusControl());
  if (event.down && event.key == platform::kKeyReturn && edit && !edit->IsMultiLine()) {
    Confirm();
    return true;
  }
  return DialogWindow::OnKey(event);
}

void ContactWindow::Confirm() {
  view_->Save(ToWeakCallback([this](int64_t cid) { DidSave(cid); }));
}

void ContactWindow::DidSave(int64_t cid) {
  if (cid <= 0) return;  // there was nothing to store, or it failed: what is typed stays
  // Taken out of done_ before the call, so that it runs at most once.
  if (const auto done = std::exchange(done_, nullptr)) done(view_->GetContact());
  Close(1);
}

}  // namespace ui
