/*
 * Saves, closes and orders the longer tasks of the window. Saving, sending and switching the
 * account are steps requested from steps_ and carried out by RunStep, one at a time; each reports
 * its end through EndStep unless the window closes instead. Both kinds of saving read the page
 * with GetMailContent, refresh the mail and then store the draft. modified_, discard_ and
 * handing_over_ together decide whether closing has to ask.
 */
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "shared/paths.h"
#include "ui/base/window_size_config.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/msgbox/msg_box.h"

namespace ui {

// Every branch has to reach EndStep sooner or later, also on failure, or the step stays current
// and blocks those after it.
void MailWriteWindow::RunStep(WriteSteps::Step step) {
  switch (step) {
    case WriteSteps::kAutoSave:
      return AutoSaveMail();
    case WriteSteps::kManualSave:
      return ManualSaveMail();
    case WriteSteps::kSwitchAccount:
      return SwitchAccount();
    case WriteSteps::kSend:
      return StartSendMail();
    default:
      return EndStep();
  }
}

void MailWriteWindow::EndStep() {
  // What was read for sending lacks marks of the editor, without which a lost page must not come back.
  if (steps_.current() == WriteSteps::kSend && modified_) snapshots_.DidChange();
  steps_.Finish();
  // If another step has taken over, the snapshots and the page have to wait until that one is done
  // too.
  if (steps_.current() != WriteSteps::kNone) return;
  snapshots_.GoOn();
  BringPageBack();
}

void MailWriteWindow::GetMailContent(bool to_send, std::function<void(bool ok)> next) {
  // An earlier request is dropped, so its late answer cannot be taken for the content asked for
  // now.
  content_request_.Cancel();
  // Noted at the moment of reading, as uploads may end before the answer comes; CheckHugeUploads
  // uses it.
  lacks_links_ = model_->IsUploading();
  view_->GetMailContent(to_send, content_request_.ToWeakCallback([this, next](auto content) {
    if (!content) return next(false);
    speaks_of_attachment_ = content->speaks_of_attachment;
    lost_pictures_ = content->lost_pictures;
    caret_ = content->caret;
    // Comes last because it moves the content away, after the fields above have been read. The
    // model calls next when it is done.
    model_->SetContent(std::move(*content), ToWeakCallback(next));
  }));
}

void MailWriteWindow::AutoSaveMail() {
  // With no page or nothing to save this is no failure, so no error appears, but the step still
  // has to end.
  if (!edit_ready_ || !snapshots_.Begin()) return EndStep();
  GetMailContent(false, [this](bool ok) {
    if (!ok) return DidAutoSave(false);
    RefreshMail();
    model_->SaveDraft(true, ToWeakCallback([this](bool saved) { DidAutoSave(saved); }));
  });
}

void MailWriteWindow::DidAutoSave(bool saved) {
  snapshots_.DidSave(saved);
  if (!saved) FindControl<Label>("lab_save_error")->SetText(ExplainFailure("STRID_MAIL_WRITE_DRAFT_NOT_SAVED"));
  FindControl("lab_save_error")->SetVisible(!saved);
  EndStep();
}

// A full disk is the one reason about which the user can do something.
std::string MailWriteWindow::ExplainFailure(const char* usual) const {
  constexpr int64_t kLeast = 16 << 20;
  const int64_t free = platform::FreeBytes(shared::GetPath(shared::paths::DIR_DATA));
  // Attachments of 100 MB need 116 MB free, as 16 MB are kept as a margin. A negative number means
  // that the space is unknown and is not taken for a full disk.
  const bool is_full = free >= 0 && free < kLeast + model_->GetAttachmentTotal();
  return GetStringById(is_full ? "STRID_MAIL_WRITE_DISK_FULL" : usual);
}

void MailWriteWindow::ManualSaveMail() {
  // Text left in the rows becomes contacts first, so the draft does not miss recipients that were
  // only typed.
  rows_->ConvertTypedText();
  std::string problem;
  if (!CheckAttachValidity(&problem)) {
    ShowTipsBox(problem);
    AnswerSaving(false);
    return EndStep();
  }
  if (!edit_ready_) return DidManualSave(false);
  GetMailContent(false, [this](bool ok) {
    if (!ok) return DidManualSave(false);
    RefreshMail();
    model_->SaveDraft(false, ToWeakCallback([this](bool saved) { DidManualSave(saved); }));
  });
}

void MailWriteWindow::DidManualSave(bool saved) {
  if (!saved) {
    ShowTipsBox(ExplainFailure("STRID_MAIL_WRITE_SAVE_FAILED"));
    AnswerSaving(false);
    return EndStep();
  }
  // Nothing is left to save from here on, so HasUnsavedChanges turns false before the caller is
  // told. The window is closed last.
  discard_ = true;
  AnswerSaving(true);
  CloseWindow();
}

void MailWriteWindow::AnswerSaving(bool saved) {
  // The callback is taken out before it is called, so it runs at most once and may itself ask for
  // another saving.
  if (const auto done = std::exchange(saving_done_, {})) done(saved);
}

bool MailWriteWindow::HasUnsavedChanges() const {
  return modified_ && !discard_ && !handing_over_;
}

void MailWriteWindow::SaveDraftAndClose(std::function<void(bool saved)> done) {
  saving_done_ = std::move(done);
  if (handing_over_) return;  // it answers when the mail stands in the outbox
  if (!modified_) {
    AnswerSaving(true);
    return CloseWindow();
  }
  // A failure is explained by a tip in this window, so it is brought to the front first.
  ActivateWindow();
  steps_.Request(WriteSteps::kManualSave);
}

void MailWriteWindow::CloseWithoutSaving() {
  if (handing_over_) return;  // the user has sent it: what was his draft is in the outbox now
  discard_ = true;
  model_->CleanLocalDraft();
  CloseWindow();
}

// True keeps the window open, false lets it close.
bool MailWriteWindow::OnCloseRequest() {
  if (handing_over_) return true;
  const bool was_recovered = model_->source_mailbox() == entity::kLocalDrafts;
  // A mail recovered from the local drafts is asked about even if untouched, because it has not
  // been saved anywhere else by this window.
  if (discard_ || (!modified_ && !was_recovered)) {
    SaveWindowPos();
    return false;
  }
  ShowCloseSavePrompt();
  return true;
}

void MailWriteWindow::ShowCloseSavePrompt() {
  const entity::MailboxType mailbox = model_->source_mailbox();
  // Only a mail opened from a real draft gets the wording for drafts; one from the local drafts or
  // the outbox is asked about like a new one.
  const bool is_draft =
      model_->type() == MailWriteType::Edit && mailbox != entity::kLocalDrafts && mailbox != entity::kOutbox;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  std::string question = GetStringById(is_draft ? "STRID_MAIL_WRITE_DRAFTMAILSAVE" : "STRID_MAIL_WRITE_NEWMAILSAVE");
  if (FindControl("box_timed_mail")->IsVisible()) question += "\n" + GetStringById("STRID_MAIL_WRITE_IGNOR_TIMED_TIME");
  if (model_->IsUploading()) question += "\n" + GetStringById("STRID_HUGE_ATTACHMENT_NEED_RE_ADD");
  box->SetSubject(question);
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts(is_draft ? "STRID_MAIL_WRITE_SAVE_DRAFT" : "STRID_MAIL_WRITE_SAVE", "STRID_MAIL_WRITE_NOSAVE",
                      "STRID_CANCEL");
  // Any result but these two leaves the window open with the mail as it is.
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   if (result == MsgBox::kYes) steps_.Request(WriteSteps::kManualSave);
                   if (result == MsgBox::kNo) CloseWithoutSaving();
                 }));
}

void MailWriteWindow::CloseWindow() {
  // A percentage of -1 means that the taskbar shows no progress, so there is nothing to take off.
  if (transfer_percent_ >= 0) platform::SetTaskProgress(GetHandle(), -1);
  // The place is read from the live window, so this has to come before Destroy.
  SaveWindowPos();
  Destroy();
}

void MailWriteWindow::SaveWindowPos() {
  // A hidden window has no place worth remembering, and the stored one is kept.
  if (!GetHandle() || !platform::IsVisible(GetHandle())) return;
  ChangeWindowSizeConfig([&](config::WindowSizeConfigValue* sizes) {
    sizes->MailWriteWindowMaximize = platform::GetState(GetHandle()) == platform::WindowState::kMaximized;
    StorePlace(*this, &sizes->MailWriteWindowPos);
  });
}

}  // namespace ui
