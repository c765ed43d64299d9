#include <set>

#include "engine/sending/schedule_mail_checker.h"
#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/editor/recipients/contact_list.h"
#include "ui/framework/label.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/photo_helper.h"

namespace ui {
namespace {

using Addresses = std::vector<entity::MailAddress>;

using Recipients = RecipientRows::People;

void Append(int64_t account, const entity::AddressList& people, bool skip_own, Addresses* list) {
  for (const entity::MailAddress& person : people) {
    if (!skip_own || !IsOwnAddress(account, person.mail)) list->push_back(person);
  }
}

// Whom an answer goes to. One to a mail of the user's own goes to its recipients.
Recipients GetAnswerRecipients(const entity::MailMeta& source, bool all, bool source_was_sent) {
  const int64_t account = source.account_id;
  const bool from_me = IsOwnAddress(account, source.Froms.mail);
  Recipients people;
  if (!source.ReplyTos.empty()) {
    Append(account, source.ReplyTos, all && !from_me, &people.to);
    // The sender may call them like himself, or like anybody. Where the answer goes elsewhere its address shows, unless
    // the user's own address book has a name for it.
    for (entity::MailAddress& person : people.to) {
      if (!platform::EqualsIgnoringCase(person.mail, source.Froms.mail)) person.name.clear();
    }
  } else if (!from_me) {
    people.to.push_back(source.Froms);
  } else if (!all) {
    return {source.Tos.items(), source.Ccs.items(), source.Bccs.items()};
  }
  if (!all) return people;
  Append(account, source.Tos, !from_me, from_me ? &people.to : &people.cc);
  Append(account, source.Ccs, !from_me, &people.cc);
  if (source_was_sent) Append(account, source.Bccs, !from_me, &people.bcc);
  // A mailing list that wants the answers is among the recipients, too.
  std::set<std::string> named;
  for (Addresses* const list : {&people.to, &people.cc, &people.bcc}) {
    std::erase_if(*list, [&](const auto& person) { return !named.insert(platform::ToLowerAscii(person.mail)).second; });
  }
  return people;
}

}  // namespace

void MailWriteWindow::FillHeader(const std::vector<entity::MailAddress>& recipients) {
  if (model_->source()) FillRecipientsByWriteType(*model_->source()->meta);
  rows_->Add({.to = recipients});
  template_ = GetUsualTemplate();
  if (template_) FillHeaderFromTemplate();
  if (subject_follows_files_) subject_->SetText(model_->GetAttachmentSubject());
  rows_->Fold();
  UpdateSendButton();
}

void MailWriteWindow::FillRecipientsByWriteType(const entity::MailMeta& source) {
  Recipients people;
  switch (model_->type()) {
    case MailWriteType::Reply:
    case MailWriteType::ReplyAll:
      people = GetAnswerRecipients(source, model_->type() == MailWriteType::ReplyAll,
                                   model_->source_mailbox() == entity::kSent);
      break;
    case MailWriteType::Forward:
      break;
    default:
      people = {source.Tos.items(), source.Ccs.items(), source.Bccs.items()};
  }
  rows_->Add(people);
  subject_->SetText(model_->MakeSubject(source.Subject));
  if (!subject_->GetText().empty()) platform::SetTitle(GetHandle(), subject_->GetText());
  // An answer to a mail of one's own goes to the same people, who do not know of each other.
  const bool goes_on = model_->type() >= MailWriteType::Edit || IsOwnAddress(source.account_id, source.Froms.mail);
  if (goes_on) rows_->SetSeparate(source.ShowOneRcpt);
  if (model_->type() < MailWriteType::Edit) return;
  LoadMeeting();
  FindControl<CheckBox>("checkbox_read_receipt")->Selected(!source.DispositionNotifycationTos.empty());
  if (model_->type() != MailWriteType::Edit) return;
  // The source may be a later copy of it, which was saved by itself.
  suspended_ = model_->draft();
  if (suspended_.mail_id != 0) {
    qx::ScheduleMailChecker::GetInstance()->Suspend(suspended_.account_id, suspended_.mail_id);
  }
  if (source.IsScheduleDelivery()) {
    timed_panel_->SetTime(source.OrigDate / 1000);
    FindControl<CheckBox>("checkbox_timed_mail")->Selected(true, true);
  }
}

void MailWriteWindow::LoadSenderAddress() {
  const int64_t account = model_->account().id;
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info) return;
  const std::string& written = model_->meta().Froms.mail;
  const auto& web_settings = info->config.WebMailSettings;
  const std::string usual =
      web_settings && !web_settings->defaultAddress.empty() ? web_settings->defaultAddress : info->meta.email;
  ShowSenderAddress(!written.empty() && IsOwnAddress(account, written) ? written : usual);
}

void MailWriteWindow::ShowSenderAddress(const std::string& address) {
  auto* const label = FindControl<Label>("lab_sender_address");
  bool is_alias = false;
  label->SetText(FormatSenderAddress(model_->account().id, address, &is_alias));
  label->SetDataID(address);
  std::string name;
  GetSenderDisplayName(model_->account().id, address, &name, &is_alias);
  portrait_->Load(name, address);
  FindControl("btnbox_sender")->SetToolTipText(address);
  if (contact_list_) contact_list_->SetMyself(address);
}

// Dots beside what the user has never tried.
void MailWriteWindow::ShowFirstUseTips() {
  const MailWriteConfigs& configs = GetMailWriteConfigs();
  FindControl("icon_first_edit_senders")->SetVisible(configs.FirstTimeSelectSenderList);
  FindControl("icon_first_click_contact_list_switch")->SetVisible(configs.FirstTimeClickContactListSwitch);
}

std::string MailWriteWindow::GetSenderAddress() const {
  return FindControl("lab_sender_address")->GetDataID();
}

// Where something is missing: a recipient, the subject, the text.
void MailWriteWindow::SetInitialFocus() {
  if (rows_->GetCount() == 0) return rows_->SetFocus();
  if (subject_->GetText().empty()) return subject_->SetFocus();
  view_->SetFocus();  // also when the desktop gives the keys to this window only later
  view_->SetEditFocus();
}

}  // namespace ui
