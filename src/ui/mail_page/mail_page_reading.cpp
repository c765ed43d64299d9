/*
 * Leads from a chosen folder or mail to what the reading pane shows. A folder resets filter and
 * header and takes up files that were waiting for an account; a change of selection passes through
 * UpdateReadPane, which brings tool bar, tips, guide and read view into line. The read view is
 * made late and once, so the code must cope with read_view_ being null. Work that ends later is
 * bound to the page or to a query that can be invalidated, so a late answer does not act on
 * something gone.
 */
#include <algorithm>

#include "model/cache/pending_mail_set.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_property_provider.h"
#include "ui/base/main_window_base.h"
#include "ui/base/sys_setting.h"
#include "ui/folders/move_to_menu.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_page/mail_page.h"
#include "ui/mail_page/mail_page_search.h"
#include "ui/mail_read_window/guide_view.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/mail_write_window/compose.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

// What the arrow keys lead to: of each row the mail that would be open.
entity::MailMetas GetNeighbours(const MailSelection& selection) {
  const entity::MailMetaPtr shown = selection.first();
  // A mail that is no longer in the model gives -1, and then there are no neighbours.
  const int index = selection.model && shown ? selection.model->IndexOf(shown->key()) : -1;
  entity::MailMetas mails;
  if (index < 0) return mails;
  // The next row comes before the previous one. From row 0 these are 1 and -1, and -1 is turned
  // into no row without asking the model.
  for (const int beside : {index + 1, index - 1}) {
    const MailInfoPtr row = beside < 0 ? nullptr : selection.model->GetRow(beside);
    if (!row || row->type != kMailRow) continue;
    if (const entity::MailMetaPtr mail = selection.model->GetMeta(row->GetMailIds().front())) mails.push_back(mail);
  }
  return mails;
}

}  // namespace

// Folders.

void MailPage::OnMailboxClicked(const entity::Mailbox& mailbox) {
  const MailListKey& key = controller_->GetListKey();
  if (key.mode == MailListKey::kSearch) return;
  if (columns_->IsExpanded() && !GetSysSettingConfig().FixedThreeColumn) {
    // Put off by a timer of 0 ms, so that the column is not hidden while its own click is still
    // being handled.
    focus_timer_.Start(0, [this] { columns_->CollapseFolderColumn(); });
  }
  // The rest is for a second click on the folder already shown: it drops the filter or, without
  // one, scrolls to the top.
  if (!ShowsMailbox(mailbox.account_id, mailbox.Id)) return;
  if (key.filter != MailListKey::kAll) {
    ShowMailbox(mailbox);
  } else if (list_->GetScrollPos().height > 0) {
    list_->SetScrollPosY(0);
  }
}

void MailPage::ShowMailbox(const entity::Mailbox& mailbox) {
  // If the controller does not take the new list, filter, header and waiting files stay as they
  // are.
  if (mailbox.Id.empty() || !controller_->ShowList({.mailbox = mailbox})) return;
  if (searching_ && search_->GetTextLength() > 0) searching_->Leave();  // the folder was not chosen in the tree
  tool_bar_->Forget();
  // Set before ShowSelectBox, which picks the buttons by it.
  filter_ = MailListKey::kAll;
  ShowSelectBox(true);
  columns_->ShowAccountHeader({.mailbox = mailbox});
  const bool may_remind = mailbox.Type != entity::kInbox && cache::CanRemind(mailbox);
  if (may_remind && !GetSysSettingConfig().NeverShowRemindTip &&
      (IsMailboxUsedByFilterRule(mailbox) || qx::MailboxUtil::IsRemindEnabled(mailbox))) {
    if (MainWindowBase* window = GetMainWindow()) window->ShowBottomTip(true);
  }
  qx::MailboxUtil::GetMailboxUnreads(mailbox);
  // The exchange empties kept_files_ before anything is opened, so a call that comes back here
  // does not open the same files twice. They are opened with the account of this mailbox.
  for (const KeptFiles& kept : std::exchange(kept_files_, {})) {
    if (kept.as_attachments) {
      WriteMailWithFiles(mailbox.account_id, kept.paths);
    } else {
      for (const std::string& path : kept.paths) OpenMailFile(mailbox.account_id, path);
    }
  }
}

// The folder that was clicked, whichever the list shows.
void MailPage::AskToEmpty(const entity::Mailbox& mailbox) {
  const bool spam = mailbox.Type == entity::kSpam;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(spam ? "STRID_MAIN_MSGBOX_CLEAN_SPAM" : "STRID_MAIN_MSGBOX_CLEAN_DELETED");
  box->SetButtonTexts("STRID_OK", "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  box->CloseOnAccountEvent(mailbox.account_id);
  // The mailbox is captured by value, because the list may show another one when the answer comes.
  box->ShowModal(GetWindow()->GetHandle(), weak_.Bind([this, mailbox](int result) {
    if (result == MsgBox::kYes) controller_->EmptyMailbox(mailbox);
  }));
}

// Mails.

void MailPage::InitReadView(const PageViewParams& params) {
  // Must be stored first: MakeReadView does nothing without it.
  view_params_ = params;
  // The first page that the graphics card draws brings a new window of the desktop, where a click just then is lost.
  if (config::GetAppBool("EnableGPU")) MakeReadView();
  UpdateReadPane();
}

// The browser engine takes more memory than all the rest: it comes when a mail is read, or about to be.
void MailPage::MakeReadView() {
  // Can be called at each change of selection; only the first call after InitReadView makes the
  // view.
  if (read_view_ || !view_params_) return;
  read_view_ = new MailReadView;
  Find<Box>("cef_browser_box")->Add(read_view_);
  read_view_->Start(
      {.on_key = view_params_->on_key,
       .on_mail_selected =
           weak_.Bind([this](const entity::MailKey& mail, bool by_user) { tool_bar_->OnMailShown(mail, by_user); }),
       .on_mail_is_foreign = weak_.Bind([this](const entity::MailKey& mail) { tool_bar_->OnMailIsForeign(mail); })});
  // The view may be made before a mail is selected, and then it has to start hidden.
  read_view_->SetVisible(GetSelection().IsValid());
  tool_bar_->SetReadView(read_view_);
  // The window may have been maximized before there was a view to lay out, so its present state is
  // applied now.
  SetMaximizedLayout(platform::GetState(GetWindow()->GetHandle()) == platform::WindowState::kMaximized);
}

void MailPage::ReloadReadView() {
  if (read_view_) read_view_->Refresh();
}

void MailPage::ShowFindBar() {
  if (read_view_ && GetSelection().IsValid()) read_view_->ShowFindBar();
}

// Brings the pane into line with the selection. Tool bar and tips are updated even without a read
// view; the view is made here as soon as a selection is valid.
void MailPage::UpdateReadPane() {
  tool_bar_->ReadSelection();
  UpdateReadTips();
  const MailSelection& selection = GetSelection();
  FindSubControl("box_choose")->SetVisible(!selection.IsValid());  // below "box_empty"
  if (selection.count == 1 && selection.IsValid()) tool_bar_->OnMailShown(selection.first()->key(), true);
  UpdateGuide();
  if (selection.IsValid()) MakeReadView();
  // Still null if nothing was ever selected or InitReadView has not been called.
  if (!read_view_) return;
  read_view_->SetVisible(selection.IsValid());
  if (!selection.IsValid()) return read_view_->Clear();
  if (MainWindowBase* const window = GetMainWindow()) window->RetestProxy();
  // Of several changes in a row the last one counts; a single click need not wait for others.
  constexpr int64_t kRowMs = 50;
  const int64_t now = platform::TicksMs();
  read_view_->ShowMail({.fixed_set = !controller_->IsConversationMode(),
                        .show_at_once = now - std::exchange(last_shown_ms_, now) > kRowMs,
                        .is_chosen = !list_->IsTakenByOthers(),
                        .account_id = selection.first()->account_id,
                        .mailbox_id = controller_->GetListKey().mailbox.Id,
                        .data = GetReadViewData(selection)});
  // With several rows selected there is no single place from which the arrow keys would go on.
  if (selection.rows.size() == 1) read_view_->PrepareMails(GetNeighbours(selection));
}

// Whoever goes on to choose a mail, or only passes through a folder, does not see it. Nor does it start the browser
// engine.
void MailPage::UpdateGuide() {
  constexpr int64_t kPauseMs = 500;
  // An empty list gets no guide, since there is nothing to choose from.
  const bool wanted = !GetSelection().IsValid() && controller_->GetModel()->GetCount() > 0;
  if (!wanted && guide_) guide_->SetVisible(false);
  // Hiding is immediate and showing waits, so a pending timer must be stopped as soon as the guide
  // is not wanted.
  if (!wanted || !read_view_ || (guide_ && guide_->IsVisible())) return guide_timer_.Stop();
  guide_timer_.Start(kPauseMs, [this] {
    if (!guide_) {
      guide_ = new GuideView;
      Find<Box>("cef_browser_box")->Add(guide_);
      // view_params_ is set here: the timer starts only when read_view_ exists, and that is made
      // only with the parameters present.
      guide_->Start(view_params_->on_key);
    }
    guide_->ShowGuidePage();
  });
}

// Why the mail is not like others.
void MailPage::UpdateReadTips() {
  // The answer about the mail shown before may still be on its way, and its tip would otherwise
  // appear above this one.
  send_error_query_.Invalidate();
  read_tips_.Hide();
  const MailSelection& selection = GetSelection();
  // Null unless exactly one mail is selected, which rules out the tips below that concern a single
  // mail.
  const entity::MailMetaPtr mail = selection.count == 1 ? selection.first() : nullptr;
  if (selection.type == kPromotionCollection && GetSysSettingConfig().ShowPromotionTip) {
    read_tips_.ShowPromotionTip();
  } else if (mail && qx::PendingMailSet::GetInstance()->Contains(mail->key()) &&
             qx::MailboxUtil::GetMailboxType(mail->account_id, mail->Mailbox) == entity::kDrafts) {
    read_tips_.ShowDraftTip();
  } else if (mail && qx::MailboxUtil::GetMailboxType(mail->account_id, mail->Mailbox) == entity::kOutbox) {
    shared::PostTaskForResult(
        shared::QX_DB,
        [key = mail->key()] {
          std::string reason;
          storage::MailPropertyProvider* const provider = storage::GetMailPropertyProvider(key.account_id);
          if (provider) provider->GetSendError(key.mail_id, &reason);
          return reason;
        },
        send_error_query_.Bind([this](const std::string& reason) { read_tips_.ShowSendErrorTip(reason); }));
  }
}

// Opens what was asked for in a window. A single draft or outbox mail is taken up for writing, a
// collection opens as a session of all its mails, and the rest as a mail or conversation. Mails
// that have left the model meanwhile are not opened.
void MailPage::OnReadMailCallback(const MailController::OpenRequest& request) {
  const entity::MailMetas mails = controller_->GetModel()->GetMetas(request.mails);
  if (mails.empty()) return;
  const int type = cache::GetMailboxById(mails.front()->account_id, mails.front()->Mailbox).Type;
  if (mails.size() == 1 && (type == entity::kDrafts || type == entity::kOutbox)) {
    ReWriteMail(*mails.front());
  } else if (request.type == kPromotionCollection || request.type == kRuleCollection) {
    // request.type is passed on as the session type without conversion, so the values of both
    // enums must agree.
    static_assert(int{kPromotionCollection} == kPromotionSession && int{kRuleCollection} == kRuleSession);
    ShowMailReadWindow({.session_type = request.type, .key = request.key, .mails = mails}, false, false);
  } else {
    // The newest may be the user's own answer, which belongs to no conversation where it lies.
    const auto received = std::ranges::find_if(mails, [](const entity::MailMetaPtr& mail) {
      return qx::MailboxUtil::GetMailboxType(mail->account_id, mail->Mailbox) != entity::kSent;
    });
    // With a sent mail first and a received one second, the second is opened as a conversation. If
    // all were sent, the first one is taken.
    ShowMailReadWindow(received != mails.end() ? *received : mails.front(), mails.size() > 1, false);
  }
}

}  // namespace ui
