/*
 * Carries out what the user picks in the menus of mails, conversations, aggregations and promotion
 * collections. Each callback switches on the kind of command and hands the work to the engine, a
 * window or a helper; what it has no case for goes to RunMark and Export, whose answers tell
 * whether the command was known. The result true means that the command was dealt with. MarkRows
 * does the four marks from rows instead, looking the mails up in slices, or for a wholly selected
 * list. GetMeantPart decides which mails of a row a command is for.
 */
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
#include "ui/mail_commands/mail_recall_helper.h"
#include "ui/mail_export/mail_attach_export_window.h"
#include "ui/mail_export/save_mails_as.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_subject.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/mail_windows.h"

namespace ui {
namespace {

using Handler = MailMenuHandler;

void Count(const std::string& event) {
  qx::Statistics::IncreaseCount(event);
}

// Its answers have that, too.
std::string GetCommonSubject(const entity::MailMeta& mail) {
  return std::string(StripSubjectPrefixes(mail.Subject));
}

// Whether the mails of this sender are advertising.
void AskAboutPromotion(platform::WindowId owner, const entity::MailMeta& mail, bool set) {
  const std::string format = GetStringById(set ? "STRID_PROMOTION_SET_PROMOTION" : "STRID_PROMOTION_REMOVE_PROMOTION");
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(format, GetMailCorrespondentText(mail), mail.Froms.mail));
  box->SetButtonTexts("STRID_OK", "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  // The callback keeps copies of account and address, so it does not depend on the mail that was
  // passed by reference.
  box->ShowModal(owner, [account = mail.account_id, address = mail.Froms.mail, set](int result) {
    // Any other answer changes nothing and is not counted.
    if (result != MsgBox::kYes) return;
    set ? qx::MarkPromotion(account, {address}) : qx::UnmarkPromotion(account, {address});
    Count(set ? "op_promotion_click_set_promotion" : "op_promotion_click_remove_promotion");
  });
}

void CountCommand(Handler::StatFrom from, bool several, const std::string& command) {
  // From the list, "mark_read" for several gives "op_maillist_menu_multi_mark_read"; from anywhere
  // else it is "op_readmail_mark_read", however many there are.
  const char* const list = several ? "op_maillist_menu_multi_" : "op_maillist_menu_";
  Count((from == Handler::kMailListMenu ? list : "op_readmail_") + command);
}

// "unread" and "flag" are for the newest mail of each row. "": it is none of these four; else the name of its event.
std::string RunMark(Handler::ItemKind command, const entity::MailMetas& mails, const entity::MailMetas& newest) {
  // Leaving nothing unread or starred takes every mail, while a single mail is enough to make a
  // row unread or starred.
  switch (command) {
    case Handler::kRead:
      // The comma operator marks the mails first; the text after it is what gets returned.
      return qx::SyncMail::MarkRead(mails), "mark_read";
    case Handler::kUnread:
      return qx::SyncMail::MarkUnread(newest), "mark_unread";
    case Handler::kFlag:
      return qx::SyncMail::MarkFlagged(newest), "mark_flag";
    case Handler::kUnflag:
      return qx::SyncMail::MarkUnflagged(mails), "mark_unflag";
    default:
      return "";
  }
}

entity::MailMetas GetNewest(const entity::MailMetas& mails) {
  const entity::MailMetaPtr newest = GetLatestReceivedMail(mails);
  // One mail or none, so callers can append the result without a check.
  return newest ? entity::MailMetas{newest} : entity::MailMetas{};
}

// Whatever is neither of the two replies counts as a forward, so call it for these three commands
// only.
MailWriteType GetWriteType(Handler::ItemKind command) {
  return command == Handler::kReply      ? MailWriteType::Reply
         : command == Handler::kReplyAll ? MailWriteType::ReplyAll
                                         : MailWriteType::Forward;
}

bool Export(platform::WindowId owner, const entity::MailMetas& mails, Handler::StatFrom from,
            Handler::ItemKind command) {
  // Indexed by the value of `from`: the order has to match StatFrom, and a new value there needs
  // an entry here.
  constexpr const char* kEvents[] = {"", "op_mail_list_menu_export_count", "op_toolbar_menu_export_count",
                                     "op_mail_viewer_menu_export_count"};
  // Takes the account of the first mail, so `mails` must not be empty; the callbacks see to that
  // before they get here.
  if (command == Handler::kExportAsAttachment) return ExportMailsAsAttachment(mails.front()->account_id, mails), true;
  if (command != Handler::kExportMail) return false;
  Count(kEvents[from]);
  shared::PostTaskToMain([mails, owner] { SaveMailsAs(mails, owner); });  // the menu is gone by then
  return true;
}

void MoveAllOfSender(platform::WindowId owner, const entity::MailMeta& mail, Handler::StatFrom from, bool several) {
  // `several` matters for the mail list only; elsewhere there is a single event.
  const char* const list = several ? "op_move_all_maillist_menu_multi" : "op_move_all_maillist_menu";
  Count(from == Handler::kMailListMenu ? list : "op_move_all_readmail");
  ShowMoveSenderWindow(owner, mail.account_id, mail.Froms.mail);
}

}  // namespace

RowPart MailMenuHandler::GetMeantPart(ItemKind command) {
  // Commands that are tied to a folder take the kHere part of a row, the rest all of it. So
  // kDelete means kHere but kDeleteAll the whole row, and kExportAsAttachment means kHere but
  // kExportMail the whole row. A new command that moves or removes mails has to be added here, or
  // it gets every member.
  constexpr ItemKind kOfFolder[] = {kMoveTo,  kDelete,       kDeleteEx,          kSetAsSpam,
                                    kNotSpam, kSetPromotion, kExportAsAttachment};
  return std::ranges::count(kOfFolder, command) > 0 ? RowPart::kHere : RowPart::kAll;
}

// Both parts are looked up at once, so that GetMeant can choose by command later without the
// model.
MailMenuHandler::RowMails::RowMails(const MailModel& model, const MailInfo& row)
    : all(model.GetMetas(row.GetMailIds())), here(model.GetMetas(row.GetMailIds(RowPart::kHere))) {}

const entity::MailMetas& MailMenuHandler::RowMails::GetMeant(ItemKind command) const {
  return GetMeantPart(command) == RowPart::kHere ? here : all;
}

// False says that the command is not one of the four marks and nothing was done, so the caller can
// go on with it. The mails need not be loaded beforehand.
bool MailMenuHandler::MarkRows(const MailInfos& rows, StatFrom from, ItemKind command,
                               const std::shared_ptr<const WholeList>& whole) {
  struct Mark {
    ItemKind command;
    const char* event;
    entity::SyncType type;
    bool newest_only;
  };
  // The same events and the same choice between all mails and the newest as in RunMark; a change
  // to one belongs in the other, too.
  constexpr Mark kMarks[] = {{kRead, "mark_read", entity::kReadMail, false},
                             {kUnread, "mark_unread", entity::kUnreadMail, true},
                             {kFlag, "mark_flag", entity::kStarMail, true},
                             {kUnflag, "mark_unflag", entity::kUnstarMail, false}};
  const auto* const mark = std::ranges::find(kMarks, command, &Mark::command);
  if (mark == std::end(kMarks)) return false;
  CountCommand(from, rows.size() > 1, mark->event);
  // When the whole list is selected, `rows` serve only to choose the event above; the mails come
  // from `whole`.
  if (whole) {
    // Holds the list by shared pointer and gathers the ids only when it is called.
    const auto select = [whole, newest_only = mark->newest_only] {
      return newest_only ? whole->GetNewestIds() : whole->GetMailIds(RowPart::kAll);
    };
    qx::LongChange(whole->mailbox().account_id, mark->type, "", select, whole->GetMailboxes()).Run();
    return true;
  }
  // Gives the mails of the rows from `begin` up to but without `end`. The rows are copied once
  // into a shared vector, so the function stays valid after this call and is cheap to copy. For
  // rows of 1, 4 and 2 cached mails, look_up(0, 2) returns 5 mails for "read" but one per row, 2
  // in all, for "unread".
  const auto look_up = [rows = std::make_shared<const MailInfos>(rows), newest_only = mark->newest_only](size_t begin,
                                                                                                         size_t end) {
    entity::MailMetas mails;
    for (; begin < end; ++begin) {
      entity::MailMetas members;
      for (const cache::MailId& id : (*rows)[begin]->GetMailIds()) {
        // Looked up at this moment, so mails that are no longer cached drop out, and the newest is
        // chosen among those left.
        if (entity::MailMetaPtr mail = cache::FindCachedMail(id)) members.push_back(std::move(mail));
      }
      if (newest_only) members = GetNewest(members);
      mails.insert(mails.end(), members.begin(), members.end());
    }
    return mails;
  };
  // Gets the number of rows, not of mails, since look_up counts in rows.
  qx::SyncMail::Mark(mark->type, {rows.size(), look_up});
  return true;
}

// For one mail. MarkSpam, the marks and Export answer for themselves; all other cases return true
// once the command is started, even if a window still asks the user.
bool MailMenuHandler::OnMenuSingleCallback(platform::WindowId owner, const entity::MailMetaPtr& mail, StatFrom from,
                                           const Command& command) {
  const int64_t account = mail->account_id;
  switch (command.kind) {
    case kMoveTo:
      MoveMails(command.value, {mail}, from);
      break;
    case kReply:
    case kReplyAll:
    case kForward:
      AnswerMail(mail->key(), GetWriteType(command.kind));
      CountCommand(from, false, GetName(command.kind));
      break;
    case kEdit:
      EditMail(mail->key());
      break;
    case kReedit:
      ReEditMail(mail->key());
      break;
    case kDelete:
      DeleteMails(owner, from, {mail});
      break;
    case kDeleteEx:
      // Counted at the click, before the user has confirmed anything.
      CountCommand(from, false, GetName(kDeleteEx));
      ConfirmDeleteForever(owner, {mail});
      break;
    case kSetAsSpam:
    case kNotSpam:
      // Whether the server side learns from it depends on the kind of the mail's own account.
      return MarkSpam({mail}, entity::TraitsOf(mail->account_kind).learns_spam, command.kind == kSetAsSpam);
    case kSetPromotion:
    case kRemovePromotion:
      AskAboutPromotion(owner, *mail, command.kind == kSetPromotion);
      break;
    case kMailRecall:
      MailRecallHelper::RecallMail(owner, mail);
      break;
    case kTranslate:
      ShowMailTranslationWindow(mail, false);
      break;
    case kLookCorrespondence: {
      const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
      // For a mail that the user wrote this is the first recipient, else the sender, so the window
      // shows the exchange with the other person.
      const entity::MailAddress person = GetCorrespondent(*mail);
      GetWindowHooks().show_correspondences(FormatAddressDisplayName(meta ? meta->email : "", true, person),
                                            {person.mail});
      break;
    }
    case kMoveAllOfSender:
      MoveAllOfSender(owner, *mail, from, false);
      break;
    case kMoveSubject:
      // Without reply prefixes, so that the subject fits the answers as well as the first mail.
      ShowMoveSubjectWindow(owner, account, GetCommonSubject(*mail), from);
      break;
    case kAggregateSender:
      AggregateMailsOfContact(owner, account, mail->Froms.mail, GetMailCorrespondentText(*mail), from);
      break;
    case kAggregateSubject:
      ShowAggregationSubjectWindow(owner, account, GetCommonSubject(*mail), from);
      break;
    case kHideMailPhoto:
      // Hiding is counted, showing is not; both then flip the same setting.
      Count("op_portrait_mail_list_hide_photo");
      [[fallthrough]];
    case kShowMailPhoto:
      ToggleMailPhoto();
      break;
    default: {
      // A single mail is its own newest, so it is passed for both lists.
      const std::string mark = RunMark(command.kind, {mail}, {mail});
      if (!mark.empty()) CountCommand(from, false, mark);
      return !mark.empty() || Export(owner, {mail}, from, command.kind);
    }
  }
  return true;
}

bool MailMenuHandler::OnMenuMultiCallback(platform::WindowId owner, const SelectionItems& items,
                                          const entity::Mailbox& shown, StatFrom from, const Command& command) {
  entity::MailMetas mails, newest;
  std::set<std::string> senders;
  for (const SelectionItem& item : items) {
    // Flattens the rows: two rows with 3 and 2 mails give 5 in `mails`, but only 2 in `newest`,
    // one for each row.
    mails.insert(mails.end(), item.mails.begin(), item.mails.end());
    for (const entity::MailMetaPtr& mail : GetNewest(item.mails)) newest.push_back(mail);
    // `senders` serves kSetPromotion alone; a promotion collection adds none to it, though its
    // mails take part in every other command.
    if (item.type == kPromotionCollection) continue;
    for (const entity::MailMetaPtr& mail : item.mails) senders.insert(mail->Froms.mail);
  }
  // Nothing selected counts as dealt with, unlike in the two callbacks below. The check also
  // protects the calls of front().
  if (mails.empty()) return true;
  // Counts mails, not rows: one conversation of three mails is already "several".
  const bool several = mails.size() > 1;
  switch (command.kind) {
    case kMoveTo:
      MoveMails(command.value, mails, from);
      break;
    case kDelete:
      DeleteMails(owner, from, mails);
      break;
    case kDeleteEx:
      CountCommand(from, false, GetName(kDeleteEx));
      ConfirmDeleteForever(owner, mails);
      break;
    case kSetAsSpam:
    case kNotSpam:
      return MarkSpam(mails, entity::TraitsOf(shown.account_kind).learns_spam, command.kind == kSetAsSpam);
    case kMoveAllOfSender:
      // Only the sender of the first mail is meant, whatever else is selected.
      MoveAllOfSender(owner, *mails.front(), from, several);
      break;
    case kSetPromotion:
      qx::MarkPromotion(mails.front()->account_id, senders);
      break;
    default: {
      const std::string mark = RunMark(command.kind, mails, newest);
      if (!mark.empty()) CountCommand(from, several, mark);
      return !mark.empty() || Export(owner, mails, from, command.kind);
    }
  }
  return true;
}

// For a row that stands for a group of mails. An empty `rule_key` means a conversation, else it
// names the aggregation rule that formed the group.
bool MailMenuHandler::OnXMenuCallback(platform::WindowId owner, CollectionKind kind, const std::string& rule_key,
                                      const entity::MailMetas& mails, StatFrom from, const Command& command) {
  if (mails.empty()) return false;
  const int64_t account = mails.front()->account_id;
  switch (command.kind) {
    case kMoveTo:
      Count("op_session_menu_move");
      MoveMails(command.value, mails, from);
      break;
    case kDelete:
      DeleteMails(owner, from, mails);
      break;
    case kDeleteAll:
      // Only conversations are counted here; the kind passed on below tells the two apart for the
      // question to the user.
      if (rule_key.empty()) Count("op_session_menu_delete_all");
      ConfirmDeleteAll(owner, mails, rule_key.empty() ? kDeleteConversation : kDeleteAggregation);
      break;
    case kDeleteEx:
      Count("op_maillist_menu_delete_ex");
      ConfirmDeleteForever(owner, mails);
      break;
    case kReply:
    case kReplyAll:
    case kForward:
      // Answers the first mail, so the order in which the caller passes them decides which one
      // that is.
      AnswerMail(mails.front()->key(), GetWriteType(command.kind));
      Count("op_session_menu_" + GetName(command.kind));
      break;
    case kMoveAllOfSender:
      ShowMoveSenderWindow(owner, account, mails.front()->Froms.mail);
      break;
    case kMoveSubject: {
      const qx::MailManageRule rule = qx::GetMailManageRule(account, rule_key);
      const bool by_subject = rule.Type == qx::MailManageRule::kSubject;
      // A group formed by subject uses the text of its rule, which holds for all its mails; other
      // groups fall back on the first mail's subject without prefixes.
      ShowMoveSubjectWindow(owner, account, by_subject ? rule.Value : GetCommonSubject(*mails.front()), from);
      break;
    }
    case kAggregateSubject:
      ShowAggregationSubjectWindow(owner, account, GetCommonSubject(*mails.front()), from);
      break;
    case kUnaggregate:
      // A conversation has no event of its own here; the other kinds count as contact or subject.
      if (kind != kConversation) {
        Count(kind == kContactRule ? "op_unaggregation_contact" : "op_unaggregation_subject");
      }
      qx::RemoveAggregationRule(account, rule_key);
      break;
    case kShowMailPhoto:
    case kHideMailPhoto:
      ToggleMailPhoto();
      break;
    default:
      // Export and RunMark know different commands, so their order does not matter. The event name
      // serves only as a sign that a mark was made; it is not counted here.
      return Export(owner, mails, from, command.kind) || !RunMark(command.kind, mails, GetNewest(mails)).empty();
  }
  return true;
}

// The collection is shown in the mail list only as far as counting goes: every step that takes an
// origin gets kMailListMenu.
bool MailMenuHandler::OnPromotionMenuCallback(platform::WindowId owner, const entity::MailMetas& mails,
                                              const Command& command) {
  if (mails.empty()) return false;
  switch (command.kind) {
    case kMoveTo:
      MoveMails(command.value, mails, kMailListMenu);
      break;
    case kDeleteAll:
      Count("op_promotion_menu_delete_all");
      ConfirmDeleteAll(owner, mails, kDeletePromotion);
      break;
    case kDeleteEx:
      Count("op_maillist_menu_delete_ex");
      ConfirmDeleteForever(owner, mails);
      break;
    default:
      // As for other groups, "unread" and "flag" touch just the newest mail of the whole
      // collection, "read" and "unflag" all of them.
      return Export(owner, mails, kMailListMenu, command.kind) ||
             !RunMark(command.kind, mails, GetNewest(mails)).empty();
  }
  return true;
}

}  // namespace ui
