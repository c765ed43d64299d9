/*
 * Carries out what the bar's buttons, the shortcuts and the delete key ask for, working on
 * selection_ as it was last read from the list. Clicks reach OnClicked by the button's name and
 * keys reach RunShortcut or DeleteByKey; both ways end in the same methods for answering and
 * deleting. Deleting one mail goes straight to the controller, while whole rows take the way
 * through DeleteRows. The two free functions for mails that were not sent serve the menus as well.
 */
#include <algorithm>

#include "engine/lock/shortcut_manager.h"
#include "engine/uplink/sync_mail.h"
#include "engine/usage/statistics.h"
#include "model/lookup/mailbox_cache_util.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/box.h"
#include "ui/framework/window.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_tool_bar.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/sending/main_window_sending.h"
#include "ui/sending/send_mail_error_window.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/mail_windows.h"

namespace ui {
namespace {

void Count(const std::string& event) {
  qx::Statistics::IncreaseCount(event);
}

}  // namespace

bool MailToolBar::OnClicked(const std::string& name) {
  // The list ends its move before selection_ is looked at; RunShortcut and DeleteByKey keep the
  // same order.
  list_->EndMove();
  const entity::MailMetaPtr mail = selection_.first();
  if (!mail) return true;
  const bool promotion = selection_.type == kPromotionCollection;
  if (name == "bb_read") {
    if (promotion) Count("op_promotion_toolbar_button_mark_read");
    qx::SyncMail::MarkRead(selection_.GetMeant(RowPart::kAll));
  } else if (name == "bb_resend") {
    ResendMail(mail->key());
  } else if (name == "bb_rewrite") {
    ReWriteMail(*mail);
  } else if (name == "bb_reply" || name == "bb_reply_all" || name == "bb_forward") {
    AnswerMail(name == "bb_reply"       ? MailWriteType::Reply
               : name == "bb_reply_all" ? MailWriteType::ReplyAll
                                        : MailWriteType::Forward);
  } else if (name == "bb_delete") {
    DeleteSelection();
  } else if (name == "bb_move") {
    // Only the usage count differs here, the menu is the same. Several rows with no mail opened
    // among them match none of the three cases and are not counted.
    if (promotion) {
      Count("op_promotion_toolbar_button_move");
    } else if (selection_.single) {
      Count("op_session_toolbar_button_move_one");
    } else if (selection_.IsConversation()) {
      Count("op_session_toolbar_move");
    }
    ShowMoveMenu();
  } else if (name == "bb_translate") {
    Count("op_mail_trans_toolbar_clicked_count");
    ShowMailTranslationWindow(mail, false);
  } else if (name == "btn_more") {
    ShowMoreMenu();
  }
  return true;
}

void MailToolBar::AnswerMail(MailWriteType type) {
  // The enum's number is the index, so this order must follow MailWriteType: the code takes Reply
  // as 1, ReplyAll as 2 and Forward as 3.
  constexpr const char* kNames[] = {"", "reply", "reply_all", "forward"};
  // This can be null although first() is not: several rows are selected and none of their mails is
  // open.
  const entity::MailMetaPtr mail = selection_.answered();
  if (!mail) return;
  const std::string name = kNames[static_cast<int>(type)];
  // A reply to a single mail counts as op_session_toolbar_button_reply_one, to a conversation as
  // op_session_toolbar_reply, and otherwise as op_readmail_reply.
  if (selection_.single && selection_.type == kMailRow) {
    Count("op_session_toolbar_button_" + name + "_one");
  } else {
    Count((selection_.IsConversation() ? "op_session_toolbar_" : "op_readmail_") + name);
  }
  // The namespace is needed: without it the name would mean this method, which hides the free
  // function.
  ui::AnswerMail(mail->key(), type);
}

bool MailToolBar::RunShortcut(int shortcut) {
  constexpr std::tuple<int, ToolButton, MailWriteType> kAnswers[] = {
      {qx::kShortcutReply, kReply, MailWriteType::Reply},
      {qx::kShortcutReplyAll, kReplyAll, MailWriteType::ReplyAll},
      {qx::kShortcutForward, kForward, MailWriteType::Forward}};
  for (const auto& [known, button, type] : kAnswers) {
    if (shortcut != known) continue;
    list_->EndMove();
    // A key whose button this selection does not get is not used up: the loop runs out and the
    // result is false.
    if (!wanted_.contains(button)) continue;
    AnswerMail(type);
    return true;
  }
  if (shortcut == qx::kShortcutUndo) UndoByKey(bar_->GetWindow()->GetHandle());
  return shortcut == qx::kShortcutUndo;
}

// Its text may have changed since the window that tells of its failure was opened.
void ReWriteMail(const entity::MailMeta& mail) {
  // The type of the folder decides, not the state of the mail: only what lies in a sent folder
  // becomes a new mail.
  if (cache::GetMailboxById(mail.account_id, mail.Mailbox).Type == entity::kSent) return void(ReEditMail(mail.key()));
  auto* const failure = WindowsManager::GetInstance()->FindWindow<SendMailErrorWindow>(
      FormatAccountMailId(mail.account_id, mail.LocalId));
  if (failure) failure->Close(0);
  EditMail(mail.key());
}

void ResendMail(const entity::MailKey& mail) {
  const std::string editor = MakeMailWriteWindowId(mail.account_id, mail.mail_id, MailWriteType::Edit);
  if (WindowsManager::GetInstance()->FindWindow<MailWriteWindow>(editor)) return void(EditMail(mail));
  SendMailWithoutWindow(mail.account_id, mail.mail_id, "");
}

void MailToolBar::DeleteByKey() {
  list_->EndMove();
  // With one mail of a conversation open, the key deletes the whole row while the list has the
  // focus, and just the open mail otherwise.
  list_->IsFocused() ? DeleteRows() : DeleteSelection();
}

void MailToolBar::DeleteSelection() {
  if (!selection_.IsValid()) return;
  if (!selection_.single) return DeleteRows();
  if (selection_.type == kPromotionCollection) Count("op_promotion_toolbar_button_delete_one");
  if (selection_.type == kMailRow) Count("op_session_toolbar_button_delete_one");
  controller_->DeleteMails({selection_.single});
}

// Advertising is gathered without the user's doing: he may not know how much that row holds.
void MailToolBar::DeleteRows() {
  // While the controller is busy with the selection, a further request to delete rows is dropped
  // without a word.
  if (!selection_.IsValid() || controller_->IsSelectionBusy()) return;
  const WindowId owner = bar_->GetWindow()->GetHandle();
  if (selection_.type == kPromotionCollection) {
    Count("op_promotion_toolbar_delete_all");
    return MailMenuHandler::ConfirmDeleteAll(owner, selection_.mails(RowPart::kHere),
                                             MailMenuHandler::kDeletePromotion);
  }
  Count(selection_.IsConversation() ? "op_session_toolbar_delete_all" : "op_readmail_delete");
  // No mails are passed on: the controller works on the list's own selection, so that many rows
  // need not be looked up here.
  controller_->RunOnSelection(owner, MailMenuHandler::kMailListMenu, MailMenuHandler::kDelete);
}

}  // namespace ui
