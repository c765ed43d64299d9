/*
 * Runs the window in which a mail is written, from its start to the return of a lost page. Each
 * Start method prepares the model and ends in DidLoadMail, which fills the header, shows the
 * window and creates the editor; SetEditReady then opens the page and hands it what was waiting.
 * When the renderer is lost, the page is made again from what it left behind or from the last
 * content read, and after repeated losses as text. If its account is removed, a changed mail moves
 * to another one.
 */
#include "ui/mail_write_window/mail_write_window.h"

#include "engine/cloud/cloud_login.h"
#include "engine/contacts/address_books.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/pages/js_ui_module.h"
#include "engine/pages/long_text.h"
#include "engine/sending/schedule_mail_checker.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "ui/base/clipboard_util.h"
#include "ui/base/sys_setting.h"
#include "ui/base/window_size_config.h"
#include "ui/editor/popups/toolbar_buttons.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/mail_write_window/external_mail_holder.h"
#include "ui/mail_write_window/js_ui_writer_module.h"
#include "ui/mail_write_window/mail_write_view_controller.h"
#include "ui/mail_write_window/meeting_panel.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/photo_helper.h"

namespace ui {

namespace {

constexpr int64_t kForgottenMs = 120'000;  // a page that was lost by chance; on a busy machine one hangs for long

// Whom the user writes to now, he may have added on his other computer.
void SyncContacts() {
  if (!qx::HasCloudLogin()) return;
  for (const int64_t account : cache::GetAccountIds()) qx::SyncContactService::SyncAccount(account);
  qx::SyncContactService::SyncAccount(qx::kLocalBook);
}

}  // namespace

MailWriteWindow::MailWriteWindow()
    : model_(std::make_shared<MailWriteController>()),
      steps_([this](WriteSteps::Step step) { RunStep(step); }),
      snapshots_([this] { steps_.Request(WriteSteps::kAutoSave); }) {
  account_events_.OnAccountRemoved = [this](const entity::AccountMeta& account) { OnAccountDeleted(account.id); };
  // A changed mail whose account no longer exists found no other account when its own was removed.
  // The first one added now takes it over.
  account_events_.OnAccountAdded = [this](const entity::AccountMeta&) {
    if (modified_ && !cache::GetAccountMeta(model_->account().id)) LeaveAccount();
  };
}

// Whoever still waits for a save is told that it failed. A mail_id of 0 means that nothing was
// suspended; otherwise the scheduled mail would stay held back after the window is gone.
MailWriteWindow::~MailWriteWindow() {
  AnswerSaving(false);
  if (suspended_.mail_id != 0) {
    qx::ScheduleMailChecker::GetInstance()->Resume(suspended_.account_id, suspended_.mail_id);
  }
}

void MailWriteWindow::InitWindow() {
  InitHead({});
  portrait_ = std::make_unique<PhotoHelper>(FindControl("icon_avatar"), 2, "../public/portrait/default32x32.svg");
  auto* const root = static_cast<Box*>(GetRoot());
  root->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) { return OnClick(args); });
  root->AttachBubbledEvent(kEventTextChange, [this](const EventArgs& args) { return OnTextChange(args); });
  for (const char* rows : {"box_contact_edits", "box_show_one_rcpt"}) {
    FindControl<Box>(rows)->AttachBubbledEvent(kEventSetFocus, [this](const EventArgs&) {
      FoldMeetingPanel();
      return true;
    });
  }
  SetAcceptsDrops(true);
  root->AttachEvent(kEventDrop, [this](const EventArgs& args) {
    std::vector<std::string> files;
    const auto* const data = reinterpret_cast<const platform::OfferedData*>(args.lparam);
    if (data && GetDroppedFiles(*data, &files)) AddAttachments(files);
    return true;
  });
  FindControl("box_options")->AttachResize([this](const EventArgs&) {
    FitOptions();
    return true;
  });
  // Each handler is attached twice, once for ticking and once for unticking, and on, captured by
  // value, tells the two apart.
  for (const EventType type : {kEventSelect, kEventUnSelect}) {
    const bool on = type == kEventSelect;
    FindControl("checkbox_read_receipt")->AttachEvent(type, [this](const EventArgs&) {
      SetModified();
      return true;
    });
    FindControl("checkbox_timed_mail")->AttachEvent(type, [this, on](const EventArgs&) {
      FindControl("box_timed_mail")->SetVisible(on);
      // timed_panel_ is made in DidLoadMail, so this box must not be ticked by code that runs
      // earlier.
      if (on) timed_panel_->ResetIfUntouched();
      // Showing or hiding the time changes the room the options need without a resize of their
      // box, so the fitting is asked for here as well.
      FitOptions();
      SetModified();
      return true;
    });
    for (const char* box : {"checkbox_add_contact", "checkbox_mail_template"}) {
      FindControl(box)->AttachEvent(type, [this, on, box](const EventArgs&) {
        ToggleSidePanel(box, on);
        return true;
      });
    }
  }
  sender_name_.OnSenderNameChanged = [this](int64_t account, const std::string& address, const std::string&) {
    OnSenderNameChanged(account, address);
  };
  // The model is shared with the page's writer module and may outlive this window, hence the weak
  // callbacks.
  model_->SetHugeLogin(ToWeakCallback(
      [this](int64_t account, VelmarkCheck::Callback done) { velmark_check_.Run(account, std::move(done)); }));
  model_->SetTransferCallback(ToWeakCallback([this] { ShowTransfer(); }));
  shortcut_events_.OnShortcutsChanged = [this] { ShowShortcutTips(); };
  ShowShortcutTips();
  SetTextId("STRID_MAIL_WRITE_NEWMAIL");
}

void MailWriteWindow::Start(entity::AccountKey account, const std::vector<entity::MailAddress>& recipients) {
  model_->Init(account);
  // Set before DidLoadMail, which puts the recipients into the header.
  preset_recipients_ = recipients;
  DidLoadMail(true);
}

void MailWriteWindow::StartWithMail(entity::AccountKey account, const entity::Mail& mail) {
  model_->InitWithMail(account, mail);
  DidLoadMail(true);
  // The text came from outside and the user has typed nothing, but it counts as his work: an
  // unmodified mail is closed without a question when its account is removed.
  modified_ = text_modified_ = true;
}

void MailWriteWindow::StartWithAttachments(entity::AccountKey account, const std::vector<int64_t>& stored) {
  // The files are that account's, and so is the mail.
  FindControl("ctl_arrow")->SetVisible(false);
  FindControl("btnbox_sender")->SetMouseEnabled(false);
  FindControl("btnbox_sender")->SetNoFocus();
  model_->InitWithAttachments(account, stored, ToWeakCallback([this](bool loaded) {
                                // When the files could not be loaded the mail stays unmodified,
                                // and DidLoadMail goes on to the error message.
                                modified_ = loaded;
                                subject_follows_files_ = true;
                                DidLoadMail(loaded);
                              }));
}

void MailWriteWindow::StartWithStoredMail(entity::AccountKey account, int64_t mail, MailWriteType type) {
  external_ = ExternalMailRegistry::GetInstance()->Find({account.id, mail});
  model_->Load(account, mail, type, ToWeakCallback([this](bool loaded) { DidLoadMail(loaded); }));
}

void MailWriteWindow::DidLoadMail(bool loaded) {
  // No view_ exists yet at this point, so the failing branch of SetEditReady must do without it.
  if (!loaded) return SetEditReady(false);
  {
    // The braces end the life of change before the window is placed and shown, so it covers only
    // the filling of the header.
    const ProgramChange change(this);
    timed_panel_ = new RegularMailPanel(model_->account().id);
    FindControl<Box>("box_timed_mail")->Add(timed_panel_);
    LoadSenderAddress();
    FillHeader(preset_recipients_);
    InitSidePanel();
    ShowFirstUseTips();
  }
  PlaceBesideOthers(this);  // now: of several that are loaded at once the first ones are seen
  const config::WindowSizeConfigValue sizes = GetWindowSizeConfig();
  ShowWindow(true, sizes.MailWriteWindowMaximize ? platform::Show::kMaximized : platform::Show::kNormal);
  CreateEditorView();
  SetInitialFocus();
  SyncContacts();
}

void MailWriteWindow::CreateEditorView() {
  const auto page = std::make_shared<qx::JsUIModule>();
  page->SetEditTextChangedCallback(ToWeakCallback([this] {
    // The page also reports changes that the program made, and expected_reports_ counts those
    // still to come. With 2 expected, the first two reports are swallowed and the third marks the
    // text as modified.
    if (expected_reports_ > 0) {
      --expected_reports_;
    } else {
      text_modified_ = true;
      SetModified();
      FoldMeetingPanel();
    }
  }));
  page->SetAttachmentRemovedCallback(
      ToWeakCallback([this](const std::vector<std::string>& ids) { OnAttachmentsRemoved(ids); }));
  page->SetWriteMailEventCallback(
      ToWeakCallback([this](const std::string& request, const qx::JsQueryPtr& query) { OnPageEvent(request, query); }));
  page->RegisterModule(std::make_shared<JsUIWriterModule>(this, model_));

  const entity::MailPtr& source = model_->source();
  // Only a mail that is stored and belongs to a server can have parts missing here; any other
  // source is used as it is.
  const bool fetch = source && source->meta->LocalId != 0 && source->meta->BelongsToServer();
  entity::MailPtr mail = source;
  // A new mail that starts with files has no source. The page gets a copy of the mail being
  // written, or it would not show them.
  if (!mail && !model_->HasNoAttachment()) mail = std::make_shared<entity::Mail>(model_->mail());
  view_ = new MailWriteView;
  const auto controller = std::make_shared<MailWriteViewController>(
      view_, MailWriteViewModel{.type = model_->type(),
                                .mail = mail,
                                .fetch = fetch,
                                .english = model_->UseEnglishPrefix(),
                                .template_html = template_ ? template_->content : "",
                                .fields = GetTemplateFields()});
  controller->SetFetchedCallback(ToWeakCallback([this](const entity::MailPtr& whole) {
    model_->TakeFetchedMail(*whole);
    const ProgramChange change(this);
    // From Edit on a type goes on with an existing mail, which may carry a meeting. It is looked
    // for now that the mail is whole, unless the window has one already.
    if (model_->type() >= MailWriteType::Edit && !HasMeeting()) LoadMeeting();
    WriteWholeText(whole);
  }));
  // Without a fetch the fetched callback does not run, so the whole text is written from the
  // source here.
  if (source && !fetch) WriteWholeText(source);
  controller->SetLoadedCallback(ToWeakCallback([this](bool ready) { SetEditReady(ready); }));
  // The controller gets its callbacks first and is handed over before the editor is shown, because
  // the creation of the browser starts it.
  view_->SetController(controller);
  ShowEditor(view_, page);
}

// The page quotes only the beginning of a long text.
void MailWriteWindow::WriteWholeText(const entity::MailPtr& forwarded) {
  if (model_->type() != MailWriteType::Forward) return;
  // The file may be finished before or after the page. If the page is not ready, the path waits in
  // whole_text_ until SetEditReady adds it.
  qx::WriteLongText(forwarded, ToWeakCallback([this](const std::string& path) {
                      whole_text_ = path;
                      if (edit_ready_) AddWholeText();
                    }));
}

void MailWriteWindow::AddWholeText() {
  if (whole_text_.empty()) return;
  const ProgramChange change(this);
  // The path is taken out as it is used: SetEditReady runs again after each return of the page and
  // would otherwise attach the file a second time.
  AddAttachments({std::exchange(whole_text_, {})});
}

void MailWriteWindow::SetEditReady(bool ready) {
  edit_ready_ = ready;
  UpdateSendButton();
  if (!ready) {
    // Nothing is written yet, or it is saved: the next start opens it again.
    discard_ = true;
    ShowWindow(false);
    auto* const box = new MsgBox;
    box->SetTitleById("STRID_TIPS");
    box->SetSubjectById("STRID_MAIL_WRITE_LOAD_MAIL_ERROR");
    box->SetButtonTexts("STRID_OK", "", "");
    box->Show(ToWeakCallback([this](int) { CloseWindow(); }));
    return;
  }
  // The working page is treated as a lost one, so that the way through RestorePage makes it again
  // without the layout.
  if (model_->HasHarmfulLayout()) {  // so the page has its text, which must not take its place
    edit_ready_ = false;
    page_lost_ = true;
    return BringPageBack();
  }
  view_->EnableSpellingChk(GetSysSettingConfig().EnableSpellCheck);
  // Runs after each load. A page that was made anew does not know the files that are still on
  // their way or the huge ones that were added, so it is told again.
  if (const auto files = model_->GetFilesOnTheirWay(); !files.empty()) view_->InsertExtendAttachment(files);
  if (const auto files = model_->GetAddedHugeFiles(); !files.empty()) view_->InsertHugeAttachment(files);
  // Files that were added before the page could take them; the list is emptied first, so a later
  // return of the page does not add them twice.
  for (const auto& [kind, paths] : std::exchange(waiting_files_, {})) AddFiles(paths, kind);
  AddWholeText();
  view_->PlaceCaret();
  // Somebody already typing a subject or a recipient keeps the keys.
  if (!subject_->IsFocused() && !rows_->HasFocus()) view_->SetEditFocus();
}

// A step that waits for the page gets no answer from it, and ends by itself. Then the page comes back: until its end a
// step may still move the mail's files.
void MailWriteWindow::OnRendererGone() {
  LOG(ERROR) << "The page of a mail being written was lost";
  edit_ready_ = false;
  UpdateSendButton();
  page_lost_ = true;
  const int64_t now = platform::TicksMs();
  // Only losses that follow each other closely add up. Gaps of 60 and 90 seconds make the third
  // loss count 3, while one that comes 121 seconds after the last counts as 1 again.
  if (now - std::exchange(lost_ms_, now) > kForgottenMs) losses_ = 0;
  ++losses_;
  if (steps_.current() == WriteSteps::kNone) BringPageBack();
}

void MailWriteWindow::BringPageBack() {
  if (!page_lost_ || std::exchange(page_returns_, true)) return;  // one that is lost again comes back with the first
  // One that was loaded again has handed over what it held.
  std::optional<EditorContent> left = view_->TakeLeftContent();
  if (!left) return RestorePage();
  caret_ = left->caret;
  // What the page left is saved as a draft before the page is made again. Each branch ends in
  // RestorePage, even if the content is refused or the draft not saved; otherwise page_returns_
  // would stay set and block every later return.
  model_->SetContent(std::move(*left), ToWeakCallback([this](bool ok) {
                       if (!ok) return RestorePage();
                       RefreshMail();
                       model_->SaveDraft(true, ToWeakCallback([this](bool) { RestorePage(); }));
                     }));
}

// A layout that stops each page must not come back for ever.
void MailWriteWindow::RestorePage() {
  constexpr int kMostReturns = 2;
  // The first and second loss bring the page back as it was, the third one as text. A harmful
  // layout skips the count.
  if (losses_ <= kMostReturns && !model_->HasHarmfulLayout()) return DoRestorePage(false);
  losses_ = 0;
  RefreshMail();
  model_->LeaveLayout(ToWeakCallback([this](bool own) {
    // The page comes back whatever the answer is. Only when own is true does the mail count as
    // changed and the user hear of it.
    DoRestorePage(true);
    if (!own) return;
    SetModified();
    ShowTipsBox(GetStringById("STRID_MAIL_WRITE_AS_TEXT"));
  }));
}

void MailWriteWindow::DoRestorePage(bool as_text) {
  page_lost_ = page_returns_ = false;
  // The lost page will not send the reports it still owed. A count left over would swallow the
  // user's first changes in the new page.
  expected_reports_ = 0;
  view_->GetController()->Reload(model_->GoBackToLastRead(), caret_, as_text);
}

// What was written goes on with another account, whatever it was to be; if need be with one that is added later.
void MailWriteWindow::OnAccountDeleted(int64_t account) {
  if (account != model_->account().id) return;
  LOG(INFO) << "The account of a mail being written was removed";
  const bool was_recovered = model_->source_mailbox() == entity::kLocalDrafts;
  // An untouched mail goes with its account, except one from the local drafts, which holds
  // recovered work.
  if (!modified_ && !was_recovered) return CloseWindow();
  // Also needed for later: if there is no other account now, the handler for added accounts looks
  // at modified_.
  modified_ = true;
  model_->HoldFiles();
  LeaveAccount();
  ShowTipsBox(GetStringById("STRID_MAIL_WRITE_ACCOUNT_REMOVED"));
}

// Moves the mail to the first account that is not its own. With no such account nothing changes,
// and the model keeps the id of the removed one, by which the handler for added accounts
// recognises a mail still waiting.
void MailWriteWindow::LeaveAccount() {
  for (const entity::AccountKey& other : cache::GetAccountKeys()) {
    // The list may still hold the account that is just being removed.
    if (other.id == model_->account().id) continue;
    model_->LeaveAccount(other);
    LoadSenderAddress();
    FollowAccount();
    snapshots_.DidChange();
    return;
  }
}

}  // namespace ui
