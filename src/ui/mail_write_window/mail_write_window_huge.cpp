/*
 * Sends files as links from a separate upload service when they are too large for the mail itself.
 * Paths that the user agrees to send this way end in AddHugeFiles, or in SendHugeFilesBy when
 * another sender is needed first. The page asks for each upload through OnHugeFileEvent, and
 * DidUploadHugeFile answers it once that upload ends, tells the user about a failure or goes on
 * with a send that waited. auto_send_ marks such a waiting send: WaitForHugeUploads sets it, and a
 * failure or an edit drops it through CancelAutoSend.
 */
#include "engine/usage/statistics.h"
#include "entity/mail_json.h"
#include "model/cache/accounts.h"
#include "platform/files/files.h"
#include "platform/window/window.h"
#include "shared/json.h"
#include "shared/service_settings.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/mail_write_window/mail_size_limit.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/mail_write_window/netdisk_clean_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/webview/page_link.h"

namespace ui {

// What is too large for the account's mails can go as a link.
void MailWriteWindow::OfferHugeFiles(const std::vector<std::string>& paths) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_MAIL_WRITE_ATTACH_OUT_LIMITE_RORAV"),
                               GetSizeLimitInMegabytes(model_->account().id)));
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_MAIL_WRITE_TRANS_TO_CLOUD_ATTACH", "STRID_MAIL_WRITE_CONTINUE_ADD_ATTACH", "");
  // Either answer applies to the whole list, never to part of it, and any other result adds
  // nothing. The paths are captured by value, so the callback does not depend on the caller's
  // vector.
  box->ShowModal(GetHandle(), ToWeakCallback([this, paths](int result) {
                   if (result == MsgBox::kYes) AddHugeFiles(paths);
                   if (result == MsgBox::kNo) DoAddFiles(paths, kListedFile);
                 }));
}

// What the user has chosen to go as links.
void MailWriteWindow::AskForHugeFiles(const std::vector<std::string>& paths) {
  // An empty list and one that CheckFiles turns down both end here, before any question is asked.
  if (paths.empty() || !CheckFiles(paths)) return;
  if (qx::TakesHugeAttachments(model_->account().id)) return AddHugeFiles(paths);
  // The true rules out ordinary attaching as a second choice. The tip is only for the case that no
  // question could be shown; a question that the user declines gets none.
  if (!OfferHugeSender(paths, true)) ShowTipsBox(GetStringById("STRID_MAIL_WRITE_ATTACH_OUT_LIMITE4"));
}

// Proposes a sender whose account takes links. The result says whether the question was shown, not
// how it was answered, so a caller that gets false has to deal with the files itself. With
// must_be_links the second button cancels; without it, that button attaches the files the ordinary
// way.
bool MailWriteWindow::OfferHugeSender(const std::vector<std::string>& paths, bool must_be_links) {
  if (!qx::HasHugeAttachmentService() || model_->type() != MailWriteType::New || !model_->IsNewMail()) return false;
  const std::vector<cache::AccountInfoPtr> accounts = cache::GetAccounts();
  // The first fitting account in the order of GetAccounts is proposed. An empty address stands for
  // none, and the question is then about adding an account.
  const auto other =
      std::ranges::find_if(accounts, [](const auto& account) { return qx::TakesHugeAttachments(account->meta.id); });
  const std::string address = other == accounts.end() ? "" : (*other)->meta.email;
  // The row is must_be_links and the column is whether an address was found. If links are optional
  // and an account fits, that is [0][1], STRID_HUGE_ATTACHMENT_CHANGE_ACCOUNT.
  constexpr const char* kTexts[2][2] = {{"STRID_MAIL_WRITE_ATTACH_OUT_LIMITE1", "STRID_HUGE_ATTACHMENT_CHANGE_ACCOUNT"},
                                        {"STRID_MAIL_WRITE_ATTACH_OUT_LIMITE2", "STRID_MAIL_WRITE_ATTACH_OUT_LIMITE3"}};
  const std::string question = GetStringById(kTexts[must_be_links][!address.empty()]);
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  // Only the first row of texts is filled in with the size limit; the second row is shown as it
  // is.
  box->SetSubject(must_be_links ? question : FormatString(question, GetSizeLimitInMegabytes(model_->account().id)));
  box->SetIconType(MsgBox::kIconNone);
  box->SetButtonTexts(address.empty() ? "STRID_HUGE_ATTACHMENT_ADD_BRELLIN" : "STRID_HUGE_ATTACHMENT_CHANGE",
                      must_be_links ? "STRID_CANCEL" : "STRID_MAIL_WRITE_CONTINUE_ADD_ATTACH", "");
  box->ShowModal(GetHandle(), ToWeakCallback([=, this](int result) {
                   if (result == MsgBox::kNo && !must_be_links) return DoAddFiles(paths, kListedFile);
                   if (result != MsgBox::kYes) return;
                   if (!address.empty()) return SendHugeFilesBy(address, paths);
                   // The flag of the hook is ignored, because SendHugeFilesBy looks the address up
                   // itself and does nothing if it finds no account that takes links.
                   GetWindowHooks().add_account(GetHandle(), ToWeakCallback([=, this](bool, const std::string& added) {
                                                  SendHugeFilesBy(added, paths);
                                                }));
                 }));
  return true;
}

void MailWriteWindow::SendHugeFilesBy(const std::string& address, const std::vector<std::string>& paths) {
  const cache::AccountInfoPtr account = cache::FindAccountByEmail(address);
  if (!account || !qx::TakesHugeAttachments(account->meta.id)) return;
  // The files are put aside before the sender is changed, so they are in place whenever the change
  // gets to them.
  files_for_next_sender_ = paths;
  ChooseSender({account->meta.id, account->meta.email});
}

// Changing the sender costs the mail its huge files, so the step is requested only after a yes.
// Any other answer leaves files and sender as they are.
void MailWriteWindow::ConfirmLosingHugeFiles() {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_HUGE_ATTACHMENT_CHANGE_SENDER");
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_HUGE_ATTACHMENT_CHANGE", "STRID_CANCEL", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   if (result != MsgBox::kYes) return;
                   // The files have to go from both the model and the page, or one would still
                   // hold what the other has lost. This is done before the request, so that the
                   // switch finds a mail without them.
                   std::set<int64_t> ids;
                   for (const entity::MailAttachmentPtr& file : model_->GetAddedHugeFiles()) ids.insert(file->LocalId);
                   model_->RemoveAttachments(ids);
                   view_->RemoveAllHugeAttachment();
                   steps_.Request(WriteSteps::kSwitchAccount);
                 }));
}

void MailWriteWindow::AddHugeFiles(const std::vector<std::string>& paths) {
  MailWriteView::Attachments added;
  for (const std::string& path : paths) {
    // A null means that the model did not take this path; the others are still added.
    if (const entity::MailAttachmentPtr file = model_->AddHugeAttachment(path)) added.push_back(file);
  }
  // One tip stands for all refused files: with three paths and two added it appears once, and the
  // two stay.
  if (added.size() < paths.size()) ShowTipsBox(GetStringById("STRID_MAIL_WRITE_ATTACH_IS_NOT_ALLOW"));
  if (added.empty()) return;
  for (const entity::MailAttachmentPtr& file : added) qx::Statistics::CountAttachmentType(file->Name);
  // This has to come before the ProgramChange below, during which SetModified would do nothing. It
  // also ends a waiting send, as the mail is no longer the one that was to go.
  SetModified();
  if (edit_ready_) view_->InsertHugeAttachment(added);  // else it gets them when it is
  // A subject that came from file names may be replaced by a newer one, but one that the user
  // typed may not.
  const bool has_own_subject = !subject_->GetText().empty() && !subject_follows_files_;
  if (model_->type() != MailWriteType::New || has_own_subject) return;
  // Marks the new subject as the program's own change; otherwise OnTextChange would take it for
  // typing and reset subject_follows_files_.
  const ProgramChange change(this);
  subject_follows_files_ = true;
  subject_->SetText(model_->GetAttachmentSubject());
}

// Returns whether the request was one of those handled here. A malformed one also gives true,
// since it has been answered with a failure; after false the query is still unanswered.
bool MailWriteWindow::OnHugeFileEvent(const shared::Json& request, const qx::JsQueryPtr& query) {
  int64_t id = 0;
  if (const shared::Json* upload = request.Find("uploadHugeAttachment")) {
    if (!upload->Get("attach_id", &id)) return query->Failure(-1, " Parse value failed."), true;
    // The query travels with the callback, so the page gets no answer until the upload has ended,
    // well or badly.
    model_->UploadHugeFile(
        id, ToWeakCallback(
                [this, query](const entity::HugeMailAttachment& file, const qx::HugeAttachUploadResult& result,
                              const shared::ErrorPtr& error) { DidUploadHugeFile(file, result, error, query); }));
  } else if (const shared::Json* stopped = request.Find("stopUploadHugeAttachment")) {
    // Stopping succeeds for the page even if the id cannot be read; nothing is stopped then.
    if (stopped->Get("attach_id", &id)) model_->StopHugeUpload(id);
    query->Success();
  } else if (const shared::Json* asked = request.Find("getUploadAttachsProgress")) {
    std::vector<std::string> ids;
    if (!asked->Get("attachIds", &ids)) return query->Failure(-1, "Parse attach ids failed."), true;
    shared::Json list, answer;
    for (const std::string& text : ids) {
      // The id comes as text and is read as JSON, so "42" becomes the number 42. An unreadable or
      // unknown id is left out of the answer and does not spoil the rest.
      const auto progress = shared::Json(text).Read(&id) ? model_->GetHugeProgress(id) : std::nullopt;
      if (!progress) continue;
      shared::Json one;
      one.Set("attachmentId", text);
      one.Set("transformSize", std::to_string(progress->sent));
      one.Set("fileSize", std::to_string(progress->size));
      list.Add(std::move(one));
    }
    // The list stays null until something is added, so this fails only when not one of the ids had
    // any progress.
    if (list.IsNull()) return query->Failure(-1, "Get progress failed"), true;
    answer.Set("attachsProgress", std::move(list));
    query->Success(shared::JsonWrite(answer));
  } else if (request.Find("getEntireUploadAttachsProgress")) {
    const auto [current, total] = model_->GetTransfer();
    shared::Json answer;
    answer.Set("totalSize", std::to_string(total));
    answer.Set("currentSize", std::to_string(current));
    query->Success(shared::JsonWrite(answer));
  } else if (request.Find("cleanSpace")) {
    ShowCleaning();
    query->Success();
  } else {
    return false;
  }
  return true;
}

// The page is answered first on both paths, then the user is told. The early returns for a failure
// skip the end of the method, where a waiting send would go on.
void MailWriteWindow::DidUploadHugeFile(const entity::HugeMailAttachment& file,
                                        const qx::HugeAttachUploadResult& result, const shared::ErrorPtr& error,
                                        const qx::JsQueryPtr& query) {
  constexpr int kNoRoom = 5;  // the page then shows a line that offers to clear the space
  ShowTransfer();
  if (file.upload->uploaded) {
    shared::Json link;
    link.Set("hugeLink", file.HudgeAttachUrl);
    link.Set("fileId", file.upload->file_id);
    link.Set("hugeExpiredDate", std::to_string(file.HudgeAttachExpiredDate));
    // The page always gets the raw date, but a readable one only if the link has a date above
    // zero.
    if (file.HudgeAttachExpiredDate > 0) {
      link.Set("hugeExpiredClock", shared::FormatDateTime(file.HudgeAttachExpiredDate));
    }
    link.Set("fileSize", std::to_string(file.Size));
    query->Success(shared::JsonWrite(link));
    // Set by hand instead of through SetModified, which would cancel the very send that waits for
    // this upload.
    modified_ = true;
    snapshots_.DidChange();  // the draft has the link from now on
  } else {
    const auto size = static_cast<int64_t>(file.Size);
    const bool is_there = platform::PathExists(file.LocalPath);
    const bool is_enterprise = qx::GetVelmarkCore(model_->account().id);  // whose space is cleared on the web
    // With a capacity of 100 and 90 used, 10 are free: a size of 12 is too much, and so is exactly
    // 10. A file that reaches sizelimit is not blamed on the space, and a capacity of 0 never
    // counts as full.
    const bool is_full = result.capacity > 0 && size < result.sizelimit && size >= result.capacity - result.spaceused;
    const int code = error ? static_cast<int>(error->code) : -1;
    // kNoRoom replaces the real code only where cleaning can be offered here, so not for an
    // enterprise account nor for a file that has vanished.
    query->Failure(is_there && is_full && !is_enterprise ? kNoRoom : code, error ? error->description : "");
    // A missing file is checked before the space, since no cleaning would help it.
    if (!is_there) {
      CancelAutoSend();
      return ShowTipsBox(GetStringById("STRID_HUGE_ATTACHMENT_NOT_EXISTS"));
    }
    if (error && error->domain == VelmarkCheck::kErrorDomain) return CancelAutoSend();  // the user knows why
    if (is_full && is_enterprise) return ShowEnterpriseSpaceNotEnough();
    if (is_full) {
      // Kept for ShowCleaning, which may be opened later by a request from the page.
      space_ = result.capacity;
      free_space_ = result.capacity - result.spaceused;
      return OfferCleaning();
    }
  }
  // While other uploads run nothing is concluded; the last one to end gets past this line.
  if (model_->IsUploading()) return;
  // One failed file is enough to hold the mail back, even if the last upload went well.
  if (model_->CountFailedHugeAttachments() > 0) return OnUploadFailedNotice();
  platform::FlashWindow(GetHandle());
  if (!auto_send_) return;
  // The wait is over before the step is requested, so the send does not run with auto_send_ still
  // set.
  ShowAutoSend(false);
  steps_.Request(WriteSteps::kSend);
}

// The handle gives each write window a box of its own. Both notices about space use this id, so
// only one of them is open for a window at a time.
std::string MailWriteWindow::GetSpaceBoxId() const {
  return FormatString("HUGE_ATTACHMENT_SPACE_NOT_ENOUGH%lld", static_cast<long long>(GetHandle()));
}

void MailWriteWindow::ShowEnterpriseSpaceNotEnough() {
  CancelAutoSend();
  const std::string id = GetSpaceBoxId(), page = shared::GetServiceText("pages.enterprise_sign_in");
  // Several uploads may fail for the same reason; the later ones only bring the open box to the
  // front.
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<MsgBox>(id)) return open->ActivateWindow();
  ActivateWindow();
  auto* const box = new MsgBox;
  box->SetWindowId(id);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_ENTERPRISE_SPACE_NOT_ENOUGH");
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("", "", "STRID_CANCEL");
  if (!page.empty()) {
    // Takes the handle and the address by value and not the window object, so the link does not
    // rely on it.
    box->SetTextLink("STRID_LOGIN_ERROR_OPEN_WEB_MAIL", "", [owner = GetHandle(), page] { OpenPageLink(owner, page); });
  }
  box->ShowModal(GetHandle());
}

void MailWriteWindow::OfferCleaning() {
  CancelAutoSend();
  // If cleaning is already under way there is nothing to ask, and ShowCleaning passes on the
  // latest figures.
  if (WindowsManager::GetInstance()->FindWindow<NetdiskCleanWindow>(NetdiskCleanWindow::kName)) return ShowCleaning();
  const std::string id = GetSpaceBoxId();
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<MsgBox>(id)) return open->ActivateWindow();
  ActivateWindow();
  auto* const box = new MsgBox;
  box->SetWindowId(id);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_HUGE_ATTACHMENT_SPACE_NOT_ENOUGH");
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_HUGE_ATTACHMENT_CLEAN", "STRID_CANCEL", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   // Done for every answer, so that a user who declines also sees which files are
                   // concerned.
                   view_->LocateAtAttachmentArea();
                   if (result == MsgBox::kYes) ShowCleaning();
                 }));
}

void MailWriteWindow::ShowCleaning() {
  ShowNetdiskCleanWindow(model_->account().id, space_, free_space_, ToWeakCallback([this](int64_t free) {
                           free_space_ = free;
                           // The notice in the page goes only when the freed space is enough for
                           // the files that failed.
                           if (model_->HasRoomForFailed(free)) view_->ShowSpaceFull(false);
                         }));
}

void MailWriteWindow::ShowTransfer() {
  const auto [current, total] = model_->GetTransfer();
  // 30 of 120 gives 25. Without a running upload or a known total it is -1, which also takes the
  // progress off the taskbar.
  const int percent = model_->IsUploading() && total > 0 ? static_cast<int>(current * 100 / total) : -1;
  // The taskbar is touched only when the whole percentage has changed, however often this is
  // called.
  if (std::exchange(transfer_percent_, percent) != percent) platform::SetTaskProgress(GetHandle(), percent);
}

void MailWriteWindow::OnUploadFailedNotice() {
  CancelAutoSend();
  ShowTipsBox(GetStringById("STRID_HUGE_ATTACHMENT_UPLOAD_FAILDE"),
              ToWeakCallback([this] { view_->LocateAtAttachmentArea(); }));
}

// The mail as it was read may lack the link of a file that was on its way then.
bool MailWriteWindow::CheckHugeUploads() {
  const bool uploads = model_->IsUploading();
  // lacks_links_ was noted when the mail was read. If uploads ran then and have ended since, the
  // text at hand may still be without their links.
  if (!uploads && !lacks_links_) return true;
  if (!uploads) {
    // The running send is ended and a new one requested, so that the mail is read again, now with
    // the links.
    EndStep();
    steps_.Request(WriteSteps::kSend);
  } else if (GetMailWriteConfigs().SendMailAfterHugeAttachUploaded) {
    WaitForHugeUploads();
  } else {
    // The step ends before the question, so that other steps are not held up until the user
    // answers.
    EndStep();
    auto* const box = new MsgBox;
    box->SetTitleById("STRID_TIPS");
    box->SetSubjectById("STRID_HUGE_ATTACHMENT_UPLOADING");
    box->SetIconType(MsgBox::kIconNone);
    box->SetButtonTexts("STRID_HUGE_ATTACHMENT_YES", "STRID_HUGE_ATTACHMENT_CANCEL", "");
    box->SetCheckBox("STRID_HUGE_ATTACHMENT_NO_REMAIND_MORE", "",
                     [](bool checked) { GetMailWriteConfigs().SendMailAfterHugeAttachUploaded = checked; });
    box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                     if (result != MsgBox::kYes) return;
                     qx::Statistics::SetValue("op_confirm_auto_send", true);
                     WaitForHugeUploads();
                   }));
  }
  // In all three cases this attempt to send stops here; a later one is requested when the links
  // are there.
  return false;
}

void MailWriteWindow::WaitForHugeUploads() {
  // Called directly from CheckHugeUploads the send step is still running; after the question it
  // has already been ended.
  if (steps_.current() == WriteSteps::kSend) EndStep();
  // The uploads may have ended while the question was open. No upload would then be left to start
  // the send, so it is requested at once.
  if (!model_->IsUploading()) return steps_.Request(WriteSteps::kSend);
  ShowAutoSend(true);
  ShowWindow(true, platform::Show::kMinimized);
}

void MailWriteWindow::ShowAutoSend(bool waits) {
  // Set before UpdateSendButton, which reads it to keep the button disabled during the wait.
  auto_send_ = waits;
  FindControl("box_auto_send_tips")->SetVisible(waits);
  UpdateSendButton();
}

// Does nothing unless a send is waiting, so callers need not check. Only the send is called off;
// the uploads go on.
void MailWriteWindow::CancelAutoSend() {
  constexpr int64_t kShownMs = 1500;
  if (!auto_send_) return;
  ShowAutoSend(false);
  FindControl("box_cancel_auto_send_tips")->SetVisible(true);
  cancelled_tip_.Start(kShownMs, [this] { FindControl("box_cancel_auto_send_tips")->SetVisible(false); });
  qx::Statistics::SetValue("op_cancel_auto_send", true);
}

}  // namespace ui
