#include <algorithm>

#include "engine/rules/aggregation_rules.h"
#include "engine/uplink/long_change.h"
#include "engine/uplink/sync_mail.h"
#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "ui/base/window_hooks.h"
#include "ui/folders/classification_moveto_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/mail_commands/aggregation.h"
#include "ui/mail_commands/mail_display_text.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_export/mail_attach_export_window.h"
#include "ui/mail_export/save_mails_as.h"
#include "ui/mail_write_window/compose.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/mail_windows.h"

namespace ui {
namespace {

using Handler = MailMenuHandler;

void Count(const std::string& event) {
  qx::Statistics::IncreaseCount(event);
}

// Whether the mails of this sender are advertising.
void AskAboutPromotion(platform::WindowId owner, const entity::MailMeta& mail, bool set) {
  const std::string format = GetStringById(set ? "STRID_PROMOTION_SET_PROMOTION" : "STRID_PROMOTION_REMOVE_PROMOTION");
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(format, GetMailCorrespondentText(mail), mail.Froms.mail));
  box->SetButtonTexts("STRID_OK", "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  box->ShowModal(owner, [account = mail.account_id, address = mail.Froms.mail, set](int result) {
    if (result != MsgBox::kYes) return;
    set ? qx::MarkPromotion(account, {address}) : qx::UnmarkPromotion(account, {address});
    Count(set ? "op_promotion_click_set_promotion" : "op_promotion_click_remove_promotion");
  });
}

void CountCommand(Handler::StatFrom from, bool several, const std::string& command) {
  const char* const list = several ? "op_maillist_menu_multi_" : "op_maillist_menu_";
  Count((from == Handler::kMailListMenu ? list : "op_readmail_") + command);
}

// The folder that was chosen from the menu. It may have any name, also that of a command.
bool IsMove(const std::string& command, const std::string& menu_id) {
  return menu_id == "move_to" && command != "move_to";
}

// "unread" and "flag" are for the newest mail of each row. "": it is none of these four; else the name of its event.
std::string RunMark(const std::string& command, const entity::MailMetas& mails, const entity::MailMetas& newest) {
  if (command == "read") return qx::SyncMail::MarkRead(mails), "mark_read";
  if (command == "unread") return qx::SyncMail::MarkUnread(newest), "mark_unread";
  if (command == "flag") return qx::SyncMail::MarkFlagged(newest), "mark_flag";
  if (command == "unflag") return qx::SyncMail::MarkUnflagged(mails), "mark_unflag";
  return "";
}

entity::MailMetas GetNewest(const entity::MailMetas& mails) {
  const entity::MailMetaPtr newest = GetLatestReceivedMail(mails);
  return newest ? entity::MailMetas{newest} : entity::MailMetas{};
}

// 1 reply, 2 reply to all, 3 forward; 0: it is none of them.
int GetWriteType(const std::string& command) {
  return command == "reply" ? 1 : command == "reply_all" ? 2 : command == "forward" ? 3 : 0;
}

bool Answer(const entity::MailMetaPtr& mail, const std::string& command) {
  const int type = GetWriteType(command);
  if (type != 0) AnswerMail(mail->key(), static_cast<MailWriteType>(type));
  return type != 0;
}

bool Export(platform::WindowId owner, const entity::MailMetas& mails, Handler::StatFrom from,
            const std::string& command) {
  constexpr const char* kEvents[] = {"", "op_mail_list_menu_export_count", "op_toolbar_menu_export_count",
                                     "op_mail_viewer_menu_export_count"};
  if (command == "export_mail_as_attch") return ExportMailsAsAttachment(mails.front()->account_id, mails), true;
  if (command != "export_mail") return false;
  Count(kEvents[from]);
  shared::PostTaskToMain([mails, owner] { SaveMailsAs(mails, owner); });  // the menu is gone by then
  return true;
}

bool TogglePhoto(const std::string& command) {
  if (command != "show_mail_photo" && command != "hide_mail_photo") return false;
  Handler::ToggleMailPhoto();
  return true;
}

void MoveAllOfSender(platform::WindowId owner, const entity::MailMeta& mail, Handler::StatFrom from, bool several) {
  const char* const list = several ? "op_move_all_maillist_menu_multi" : "op_move_all_maillist_menu";
  Count(from == Handler::kMailListMenu ? list : "op_move_all_readmail");
  ShowMoveSenderWindow(owner, mail.account_id, mail.Froms.mail);
}

}  // namespace

RowPart MailMenuHandler::GetMeantPart(const std::string& command, const std::string& menu_id) {
  constexpr std::string_view kOfFolder[] = {"delete", "delete_ex", "set_as_spam_mail", "not_spam_mail",
                                            "set_promotion"};
  const bool is_here = IsMove(command, menu_id) || std::ranges::count(kOfFolder, command) > 0;
  return is_here ? RowPart::kHere : RowPart::kAll;
}

MailMenuHandler::RowMails::RowMails(const MailModel& model, const MailInfo& row)
    : all(model.GetMetas(row.GetMailIds())), here(model.GetMetas(row.GetMailIds(RowPart::kHere))) {}

const entity::MailMetas& MailMenuHandler::RowMails::GetMeant(const std::string& command,
                                                             const std::string& menu_id) const {
  return GetMeantPart(command, menu_id) == RowPart::kHere ? here : all;
}

bool MailMenuHandler::MarkRows(const MailInfos& rows, StatFrom from, const std::string& command,
                               const std::string& menu_id, const std::shared_ptr<const WholeList>& whole) {
  struct Mark {
    std::string_view command;
    const char* event;
    entity::SyncType type;
    bool newest_only;
  };
  constexpr Mark kMarks[] = {{"read", "mark_read", entity::kReadMail, false},
                             {"unread", "mark_unread", entity::kUnreadMail, true},
                             {"flag", "mark_flag", entity::kStarMail, true},
                             {"unflag", "mark_unflag", entity::kUnstarMail, false}};
  const auto* const mark = std::ranges::find(kMarks, std::string_view(command), &Mark::command);
  if (mark == std::end(kMarks) || IsMove(command, menu_id)) return false;
  CountCommand(from, rows.size() > 1, mark->event);
  if (whole) {
    const auto select = [whole, newest_only = mark->newest_only] {
      return newest_only ? whole->GetNewestIds() : whole->GetMailIds(RowPart::kAll);
    };
    qx::LongChange(whole->mailbox().account_id, mark->type, "", select, whole->GetMailboxes()).Run();
    return true;
  }
  const auto look_up = [rows = std::make_shared<const MailInfos>(rows), newest_only = mark->newest_only](size_t begin,
                                                                                                         size_t end) {
    entity::MailMetas mails;
    for (; begin < end; ++begin) {
      entity::MailMetas members;
      for (const cache::MailId& id : (*rows)[begin]->GetMailIds()) {
        if (entity::MailMetaPtr mail = cache::FindCachedMail(id)) members.push_back(std::move(mail));
      }
      if (newest_only) members = GetNewest(members);
      mails.insert(mails.end(), members.begin(), members.end());
    }
    return mails;
  };
  qx::SyncMail::Mark(mark->type, {rows.size(), look_up});
  return true;
}

bool MailMenuHandler::OnMenuSingleCallback(platform::WindowId owner, const entity::MailMetaPtr& mail, StatFrom from,
                                           const std::string& command, const std::string& menu_id) {
  const int64_t account = mail->account_id;
  if (IsMove(command, menu_id)) {
    MoveMails(command, {mail}, from);
  } else if (Answer(mail, command)) {
    CountCommand(from, false, command);
  } else if (Export(owner, {mail}, from, command)) {
    return true;
  } else if (const std::string mark = RunMark(command, {mail}, {mail}); !mark.empty()) {
    CountCommand(from, false, mark);
  } else if (command == "edit") {
    EditMail(mail->key());
  } else if (command == "delete") {
    DeleteMails(from, {mail});
  } else if (command == "delete_ex") {
    CountCommand(from, false, command);
    ConfirmDeleteForever(owner, {mail});
  } else if (command == "set_as_spam_mail" || command == "not_spam_mail") {
    return MarkSpam({mail}, entity::TraitsOf(mail->account_kind).learns_spam, command == "set_as_spam_mail");
  } else if (command == "set_promotion" || command == "remove_promotion") {
    AskAboutPromotion(owner, *mail, command == "set_promotion");
  } else if (command == "reedit") {
    ReEditMail(mail->key());
  } else if (command == "translate") {
    ShowMailTranslationWindow(mail, false);
  } else if (command == "look_x_correspondence") {
    const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
    GetWindowHooks().show_correspondences(FormatAddressDisplayName(meta ? meta->email : "", true, mail->Froms),
                                          {mail->Froms.mail});
  } else if (command == "move_all") {
    MoveAllOfSender(owner, *mail, from, false);
  } else if (command == "move_k_mail") {
    ShowMoveSubjectWindow(owner, account, mail->Subject, from);
  } else if (command == "aggregation_x_mail") {
    AggregateMailsOfContact(owner, account, mail->Froms.mail, GetMailCorrespondentText(*mail), from);
  } else if (command == "aggregation_k_mail") {
    ShowAggregationSubjectWindow(owner, account, mail->Subject, from);
  } else {
    if (command == "hide_mail_photo") Count("op_portrait_mail_list_hide_photo");
    return TogglePhoto(command);
  }
  return true;
}

bool MailMenuHandler::OnMenuMultiCallback(platform::WindowId owner, const SelectionItems& items,
                                          const entity::Mailbox& shown, StatFrom from, const std::string& command,
                                          const std::string& menu_id) {
  entity::MailMetas mails, newest;
  std::set<std::string> senders;
  for (const SelectionItem& item : items) {
    mails.insert(mails.end(), item.mails.begin(), item.mails.end());
    for (const entity::MailMetaPtr& mail : GetNewest(item.mails)) newest.push_back(mail);
    if (item.type == kPromotionCollection) continue;
    for (const entity::MailMetaPtr& mail : item.mails) senders.insert(mail->Froms.mail);
  }
  if (mails.empty()) return true;
  const bool several = mails.size() > 1;
  if (IsMove(command, menu_id)) {
    MoveMails(command, mails, from);
  } else if (command == "delete") {
    DeleteMails(from, mails);
  } else if (command == "delete_ex") {
    CountCommand(from, false, command);
    ConfirmDeleteForever(owner, mails);
  } else if (const std::string mark = RunMark(command, mails, newest); !mark.empty()) {
    CountCommand(from, several, mark);
  } else if (command == "set_as_spam_mail" || command == "not_spam_mail") {
    return MarkSpam(mails, entity::TraitsOf(shown.account_kind).learns_spam, command == "set_as_spam_mail");
  } else if (command == "move_all") {
    MoveAllOfSender(owner, *mails.front(), from, several);
  } else if (command == "set_promotion") {
    qx::MarkPromotion(mails.front()->account_id, senders);
  } else {
    return Export(owner, mails, from, command);
  }
  return true;
}

bool MailMenuHandler::OnXMenuCallback(platform::WindowId owner, CollectionKind kind, const std::string& rule_key,
                                      const entity::MailMetas& mails, StatFrom from, const std::string& command,
                                      const std::string& menu_id) {
  if (mails.empty()) return false;
  const int64_t account = mails.front()->account_id;
  const std::string trash = cache::GetMailboxByType(account, entity::kDeletedItems).Id;
  if (IsMove(command, menu_id)) {
    Count("op_session_menu_move");
    MoveMails(command, mails, from);
  } else if (command == "delete") {
    DeleteMails(from, mails);
  } else if (command == "delete_all") {
    if (trash.empty()) return true;
    if (rule_key.empty()) Count("op_session_menu_delete_all");
    ConfirmDeleteAll(owner, mails, trash, rule_key.empty() ? kDeleteConversation : kDeleteAggregation);
  } else if (command == "delete_ex") {
    Count("op_maillist_menu_delete_ex");
    ConfirmDeleteForever(owner, mails);
  } else if (Answer(mails.front(), command)) {
    Count("op_session_menu_" + command);
  } else if (command == "move_all") {
    ShowMoveSenderWindow(owner, account, mails.front()->Froms.mail);
  } else if (command == "move_k_mail") {
    const qx::MailManageRule rule = qx::GetMailManageRule(account, rule_key);
    const bool by_subject = rule.Type == qx::MailManageRule::kSubject;
    ShowMoveSubjectWindow(owner, account, by_subject ? rule.Value : mails.front()->Subject, from);
  } else if (command == "aggregation_k_mail") {
    ShowAggregationSubjectWindow(owner, account, mails.front()->Subject, from);
  } else if (command == "un_aggregation") {
    if (kind != kConversation) {
      Count(kind == kContactRule ? "op_unaggregation_contact" : "op_unaggregation_subject");
    }
    qx::RemoveAggregationRule(account, rule_key);
  } else {
    return Export(owner, mails, from, command) || !RunMark(command, mails, GetNewest(mails)).empty() ||
           TogglePhoto(command);
  }
  return true;
}

bool MailMenuHandler::OnPromotionMenuCallback(platform::WindowId owner, const entity::MailMetas& mails,
                                              const std::string& command, const std::string& menu_id) {
  if (mails.empty()) return false;
  if (IsMove(command, menu_id)) {
    MoveMails(command, mails, kMailListMenu);
  } else if (command == "delete_all") {
    Count("op_promotion_menu_delete_all");
    const std::string trash = cache::GetMailboxByType(mails.front()->account_id, entity::kDeletedItems).Id;
    if (!trash.empty()) ConfirmDeleteAll(owner, mails, trash, kDeletePromotion);
  } else if (command == "delete_ex") {
    Count("op_maillist_menu_delete_ex");
    ConfirmDeleteForever(owner, mails);
  } else {
    return Export(owner, mails, kMailListMenu, command) || !RunMark(command, mails, GetNewest(mails)).empty();
  }
  return true;
}

}  // namespace ui
