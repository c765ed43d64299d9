/*
 * Manages the To, Cc and Bcc rows as edits whose contacts are held by contacts_. Addresses enter
 * through AddRecipients or the contact list and are read back by GetRecipients, while Cc and Bcc
 * show only when needed. A change in the contacts marks the mail as modified and checks the send
 * button again.
 */
#include "engine/usage/statistics.h"
#include "ui/framework/label.h"
#include "ui/mail_write_window/mail_write_configs.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/mail_write_window/recipients/contact_list.h"

namespace ui {

void MailWriteWindow::AddRecipients(RichEdit* edit, const std::vector<entity::MailAddress>& people) {
  if (people.empty()) return;
  // A hidden Cc or Bcc row is opened first, so nobody is added out of sight.
  ShowRow(edit, true);
  std::vector<ContactEditRecord> records;
  for (const entity::MailAddress& person : people) {
    records.push_back({.display_name = person.name, .name = person.name, .address = person.mail});
  }
  contacts_->AddContacts(edit, records);
}

std::vector<entity::MailAddress> MailWriteWindow::GetRecipients(RichEdit* edit) const {
  std::vector<entity::MailAddress> people;
  for (const ContactEditRecord& record : contacts_->GetContacts(edit)) {
    // A nameless contact is called by the part before the @. Without an @, find gives npos and
    // substr returns the whole address.
    const std::string name = record.name.empty() ? record.address.substr(0, record.address.find('@')) : record.name;
    people.emplace_back(name, record.address);
  }
  return people;
}

void MailWriteWindow::ShowRow(RichEdit* edit, bool shown) {
  // To has no button and stays visible, so it is ignored here. For the others the row and its
  // button are never shown together.
  if (edit != cc_ && edit != bcc_) return;
  FindControl(edit == cc_ ? "box_cc_edit" : "box_bcc_edit")->SetVisible(shown);
  FindControl(edit == cc_ ? "btn_show_cc_edit" : "btn_show_bcc_edit")->SetVisible(!shown);
}

void MailWriteWindow::HideEmptyRows() {
  for (RichEdit* edit : {cc_, bcc_}) {
    // Text that is not yet a contact also keeps a row open, and so does the focus, as the user may
    // be about to type there.
    if (contacts_->GetContactCount(edit) == 0 && edit->GetTextLength() == 0 && !edit->IsFocused()) ShowRow(edit, false);
  }
}

void MailWriteWindow::ConvertTypedText() {
  for (RichEdit* edit : {to_, cc_, bcc_}) contacts_->ConvertTypedText(edit);
}

void MailWriteWindow::OnContactCountChanged(int, RichEdit*) {
  SetModified();
  UpdateSendButton();
}

void MailWriteWindow::UpdateSendButton() {
  // Goes by the text and not by the count of contacts, so an address that is still being typed
  // enables the button too.
  const bool has_recipient = to_->GetTextLength() + cc_->GetTextLength() + bcc_->GetTextLength() > 0;
  FindControl("btnbox_send")->SetEnabled(edit_ready_ && has_recipient);
}

// What is chosen there goes into the row that had the focus last.
void MailWriteWindow::ShowContactList(bool shown) {
  if (shown && !contact_list_) {
    contact_list_ = new MailWriteContactList(ToWeakCallback([this](const std::vector<MWriteContact>& people) {
      // The focus is looked at when people are chosen, not when the list is made. If neither Cc
      // nor Bcc has it, they go to To.
      RichEdit* const edit = cc_->IsFocused() ? cc_ : bcc_->IsFocused() ? bcc_ : to_;
      for (const MWriteContact& person : people) contacts_->AddContact(edit, person.name, person.address, false);
    }));
    FindControl<Box>("contacts_view")->Add(contact_list_);
    contact_list_->SetMyself(GetSenderAddress());
    contact_list_->Load();
  }
  FindControl("box_right_side")->SetVisible(shown);
  FindControl("room_for_window_buttons")->SetVisible(!shown);
  GetMailWriteConfigs().MailWriteRightListOpen = shown ? MailWriteConfigs::kContactList : MailWriteConfigs::kNoList;
  qx::Statistics::IncreaseCount(shown ? "op_writemail_open_contact_list" : "op_writemail_close_contact_list");
}

}  // namespace ui
