/*
 * Puts mail templates into a mail and serves the requests of the page. A choice in the list
 * reaches OnTemplateSelected, which asks first if the text was modified, and then ApplyTemplate:
 * it takes back what the old template brought to the header, fills in the new one and has the page
 * change the text. The page reports such changes as it does typing, so they are announced in
 * expected_reports_ beforehand. Requests arrive as JSON in OnPageEvent and are told apart by their
 * key.
 */
#include <algorithm>

#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "platform/base/ascii.h"
#include "shared/json.h"
#include "ui/editor/popups/table_windows.h"
#include "ui/editor/recipients/at_match_window.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_template/mail_template_tree_view.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/signature/signature_manage_window.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

std::string Format(const entity::MailAddress& person) {
  return person.name.empty() ? person.mail : person.name;
}

// Without those whom a template had brought.
void Remove(const std::vector<entity::MailAddress>& gone, std::vector<entity::MailAddress>* people) {
  // Only addresses are compared, without regard to case, so a person whose name was changed is
  // still found.
  std::erase_if(*people, [&](const entity::MailAddress& person) {
    return std::ranges::any_of(gone,
                               [&](const auto& one) { return platform::EqualsIgnoringCase(one.mail, person.mail); });
  });
}

}  // namespace

// Templates.

void MailWriteWindow::CreateTemplateList() {
  // The list is made once, on the first call. A template applied before that is selected now, as a
  // custom one if GetMailTemplate finds it with true.
  if (template_list_) return;
  template_list_ = new MailTemplateTreeview(ToWeakCallback([this](bool custom, const std::string& id) {
    OnTemplateSelected(id.empty() ? nullptr : GetMailTemplate(custom, id));
  }));
  template_list_->SetFocusByClick(false);  // who writes the text goes on with it
  FindControl<Box>("box_template_list")->Add(template_list_);
  if (template_) template_list_->SelectTemplate(GetMailTemplate(true, template_->uid) != nullptr, template_->uid);
}

MailTemplatePtr MailWriteWindow::GetUsualTemplate() const {
  const cache::AccountInfoPtr account = cache::GetAccount(model_->account().id);
  // This relies on the order of the enum: types behind Forward have no usual template. Of the
  // others, whatever is neither New nor Forward takes the one for replies.
  if (!account || model_->type() > MailWriteType::Forward) return nullptr;
  const entity::AccountConfig& config = account->config;
  const std::string& id = model_->type() == MailWriteType::New       ? config.WriteTemplate
                          : model_->type() == MailWriteType::Forward ? config.ForwardTemplate
                                                                     : config.ReplyTemplate;
  if (id.empty()) return nullptr;
  // A custom template goes before another with the same id.
  const MailTemplatePtr own = GetMailTemplate(true, id);
  return own ? own : GetMailTemplate(false, id);
}

void MailWriteWindow::OnTemplateSelected(const MailTemplatePtr& chosen) {
  const auto id_of = [](const MailTemplatePtr& one) { return one ? one->uid : ""; };
  // The user may have undone the same one in the text.
  const bool is_there = id_of(chosen) == id_of(template_) && !(chosen && text_modified_);
  if (is_there || !edit_ready_) return;
  qx::Statistics::IncreaseCount("op_manual_choose_mailtemplate_count");
  text_modified_ ? ConfirmTemplateSwitch(chosen) : ApplyTemplate(chosen);
}

void MailWriteWindow::ConfirmTemplateSwitch(const MailTemplatePtr& chosen) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_MAIL_TEMPLATE_WRITE_MAIL_TIPS");
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_OK", "STRID_CANCEL", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this, chosen](int result) {
                   if (result == MsgBox::kYes) return ApplyTemplate(chosen);
                   const std::string id = template_ ? template_->uid : "";
                   // The list shows the refused choice by now, so it is set back to the template
                   // in use, or to the empty id if there is none.
                   template_list_->SelectTemplate(!template_ || GetMailTemplate(true, id), id);
                 }));
}

// In place of the user's own text. What is answered, the files and whom he has added himself stay.
void MailWriteWindow::ApplyTemplate(const MailTemplatePtr& chosen) {
  {
    // The guard ends at the closing brace and covers the header only; the page reports later and
    // is dealt with by the counter.
    const ProgramChange change(this);
    // Typed text must be an address before GetPeople reads the rows, or it would be missing from
    // the list that Replace puts in their place.
    rows_->ConvertTypedText();
    if (template_) {
      RecipientRows::People people = rows_->GetPeople();
      Remove(template_->tos, &people.to);
      Remove(template_->ccs, &people.cc);
      Remove(template_->bccs, &people.bcc);
      rows_->Replace(people);
      // A subject that differs from the template's has been changed since and stays.
      if (subject_->GetText() == template_->subject) subject_->SetText("");
      if (template_->showOneRcpt) rows_->SetSeparate(false);
    }
    template_ = chosen;
    if (template_) FillHeaderFromTemplate();
  }
  ++expected_reports_;  // it tells of this change, too
  view_->ChangeMailTemplate(template_ ? template_->content : "");
  // This raises the counter once more, so one choice of a template accounts for two reports.
  FillTemplateFields();
  view_->PlaceCaret();
  // The text is the template's own again, and the next choice replaces it without a question.
  text_modified_ = false;
  if (modified_) SetModified();
  UpdateSendButton();
  SetInitialFocus();
}

void MailWriteWindow::FillHeaderFromTemplate() {
  rows_->Add({template_->tos, template_->ccs, template_->bccs});
  // A link to an address may have brought a subject of its own, or the user has typed one.
  const bool is_given = model_->type() == MailWriteType::New && !subject_->GetText().empty() && !subject_follows_files_;
  if (!template_->subject.empty() && !is_given) {
    subject_->SetText(template_->subject);
    subject_follows_files_ = false;
  }
  if (template_->showOneRcpt) rows_->SetSeparate(true);
}

void MailWriteWindow::FillTemplateFields() {
  ++expected_reports_;
  view_->FillMailTemplate(GetTemplateFields());
}

// For an answer with a known source the receiver is whoever wrote that mail. Otherwise it is the
// first person in To, then Cc, then Bcc: with To empty and two people in Cc, the first of those
// two. With nobody there it stays empty.
TemplateFields MailWriteWindow::GetTemplateFields() const {
  std::string sender, receiver;
  bool is_alias = false;
  GetSenderDisplayName(model_->account().id, GetSenderAddress(), &sender, &is_alias);
  const bool answers = model_->type() == MailWriteType::Reply || model_->type() == MailWriteType::ReplyAll;
  if (answers && model_->source()) {
    receiver = Format(model_->source()->meta->Froms);
  } else {
    const RecipientRows::People people = rows_->GetPeople();
    for (const auto* list : {&people.to, &people.cc, &people.bcc}) {
      if (receiver.empty() && !list->empty()) receiver = Format(list->front());
    }
  }
  return MakeTemplateFields(model_->account().id, sender, receiver);
}

void MailWriteWindow::OpenSignatureManager() {
  qx::Statistics::IncreaseCount("op_write_mail_signature_click_count");
  ShowSignatureManageWindow(GetHandle(), model_->account().id,
                            ToWeakCallback([this](int64_t account, const std::string&) {
                              // The mail may have moved to another account since the manager was
                              // opened, so a change counts only if it concerns the account of now.
                              if (account != model_->account().id || !edit_ready_) return;
                              FillTemplateFields();
                              SetModified();
                            }));
}

// What the page asks for.

void MailWriteWindow::OnPageEvent(const std::string& text, const qx::JsQueryPtr& query) {
  // The first key found decides. A request with none of them goes to OnHugeFileEvent, and if that
  // does not take it either, the page gets a failure.
  const shared::Json request = shared::JsonRead(text);
  if (const shared::Json* caret = request.Find("getAtContact")) {
    query->Success();
    const int left = caret->Get("left", 0), top = caret->Get("top", 0);
    // The page gives a corner and a size, the rectangle wants edges: left 10 and width 2 make a
    // right edge of 12. A missing number counts as 0.
    ShowAtMatchWindow({left, top, left + caret->Get("width", 0), top + caret->Get("height", 0)});
  } else if (const shared::Json* picture = request.Find("takePicture")) {
    query->Success(model_->TakePicture(picture->Get("url", std::string())));
  } else if (request.Find("showDeleteTableWindow")) {
    ShowDeleteTableWindow(query);
  } else if (const shared::Json* content = request.Find("leave")) {
    view_->SetLeftContent(shared::JsonWrite(*content));
  } else if (!OnHugeFileEvent(request, query)) {
    query->Failure(-1, "There is no such service");
  }
}

void MailWriteWindow::ShowAtMatchWindow(const Rect& caret) {
  const Rect place = view_->PageToScreen(caret);
  CreateAtMatchWindow(
      GetHandle(), {place.left, place.top}, rows_->GetNamesByAddress(),
      ToWeakCallback([this](const qx::MatchContactResult& contact) {
        // With an address the contact becomes a mention, with a name alone it becomes plain text,
        // and with neither the page just gets the focus back.
        if (!contact.Email.empty()) return AddAtMentions({{contact.Name, contact.Email}});
        contact.Name.empty() ? view_->SetEditFocus() : view_->InserText(contact.Name);
      }),
      ToWeakCallback([this](const qx::GroupSearch::Groups::value_type& group) {
        std::vector<entity::MailAddress> members;
        for (const auto& [name, address] : cache::GetContactsCache()->GetGroupContacts(group->Uid, true)) {
          members.emplace_back(name, address);
        }
        AddAtMentions(members);
      }));
}

// Whoever is mentioned gets the mail.
void MailWriteWindow::AddAtMentions(const std::vector<entity::MailAddress>& people) {
  const auto present = rows_->GetNamesByAddress();
  std::vector<entity::MailAddress> added;
  for (const entity::MailAddress& person : people) {
    view_->InserAts(person.name, person.mail);
    // Everybody is marked in the text, but only those who are not among the receivers yet are
    // added, and they go to To.
    const bool is_there = std::ranges::any_of(
        present, [&](const auto& one) { return platform::EqualsIgnoringCase(one.first, person.mail); });
    if (!is_there) added.push_back(person);
  }
  rows_->Add({.to = added});
  SetModified();
}

void MailWriteWindow::ShowDeleteTableWindow(const qx::JsQueryPtr& query) {
  // The window can close with or without a choice. The shared flag keeps the closing callback from
  // answering a query that the choice has answered already.
  const auto answered = std::make_shared<bool>(false);
  auto* const window = new DeleteTableWindow([query, answered](bool column) {
    *answered = true;
    query->Success(column ? R"({"type":1})" : R"({"type":0})");
  });
  window->SetClosedCallback(ToWeakCallback([this, query, answered] {
    if (!*answered) query->Failure(-1, "The user keeps both");
    view_->SetFocusInTable();
  }));
  window->CreateOver(GetHandle()) ? window->ShowAsModal() : query->Failure(-1, "There is no window");
}

}  // namespace ui
