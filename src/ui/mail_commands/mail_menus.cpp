/*
 * Assembles the context menus for mails and connects the chosen command with the mails it applies
 * to. The kind of folder decides first: drafts and the outbox get a short list, other folders the
 * full one, trimmed by account traits, settings and the state of the mails. Small helpers append
 * groups of items to a MenuItems list, so the order of the calls is the order on screen. Finished
 * lists go through ShowMenu, which cuts separators off the end and attaches the callback.
 * AddToolItems is different: it appends to a list that its caller owns and shows nothing itself.
 */
#include <algorithm>

#include "engine/people/promotion_filter.h"
#include "entity/account_traits.h"
#include "model/cache/pending_mail_set.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/window/screen.h"
#include "ui/base/sys_setting.h"
#include "ui/folders/move_to_menu.h"
#include "ui/mail_commands/encoding_menu.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/menu/menu_ex.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using Handler = MailMenuHandler;

// Where rules gather and sort mail.
bool TakesRules(const entity::Mailbox& mailbox) {
  // MailModel::RulesApply names the same five types; if the two drift apart, the menu offers rules
  // by which the list does not gather.
  constexpr int kTypes[] = {entity::kInbox, entity::kSpam, entity::kAdvertisements, entity::kSubscriptions,
                            entity::kUserFolder};
  return std::ranges::count(kTypes, mailbox.Type) > 0;
}

// Deleting from there is for ever.
bool IsThrownAway(const entity::Mailbox& mailbox) {
  return mailbox.Type == entity::kDeletedItems || mailbox.Type == entity::kAdvertisements ||
         mailbox.Type == entity::kSpam;
}

// True for account kinds whose traits say has_own_rules; the menus then leave out the items that
// move mails by sender or subject.
bool HasOwnServerRules(const entity::Mailbox& mailbox) {
  return entity::TraitsOf(mailbox.account_kind).has_own_rules;
}

// Each pair offers one direction. A mix counts as unread but as starred: of three mails with two
// read and one starred, the menu gets kRead and kUnflag.
void AddStateItems(bool all_read, bool any_starred, MenuItems* items) {
  Handler::AddItem(items, Handler::kSeparator);
  Handler::AddItem(items, all_read ? Handler::kUnread : Handler::kRead);
  Handler::AddItem(items, any_starred ? Handler::kUnflag : Handler::kFlag);
  Handler::AddItem(items, Handler::kSeparator);
}

// Works out both flags from the records themselves; selections that already carry them in
// MailFacts call the other overload.
void AddStateItems(const entity::MailMetas& mails, MenuItems* items) {
  AddStateItems(AreAllMailsRead(mails), HasStarredMail(mails), items);
}

void AddPhotoItem(MenuItems* items) {
  Handler::AddItem(items, GetSysSettingConfig().ShowMailPhoto ? Handler::kHideMailPhoto : Handler::kShowMailPhoto);
  Handler::AddItem(items, Handler::kSeparator);
}

// The folder alone decides, not the mail: kNoSpamCommand adds nothing, otherwise exactly one of
// the two opposite items appears.
void AddSpamItem(const entity::Mailbox& mailbox, MenuItems* items) {
  const SpamCommand spam = GetSpamCommandState(mailbox);
  if (spam != kNoSpamCommand) Handler::AddItem(items, spam == kMarkAsSpam ? Handler::kSetAsSpam : Handler::kNotSpam);
}

void AddPromotionItem(Handler::PromotionState state, MenuItems* items) {
  if (state == Handler::kNoPromotion) return;
  Handler::AddItem(items, state == Handler::kCanSetPromotion ? Handler::kSetPromotion : Handler::kRemovePromotion);
}

// In folders where deleting is final, kDelete is left out and kDeleteEx stands alone, so the user
// is not shown two items for one outcome.
void AddDeletion(const entity::Mailbox& mailbox, MenuItems* items) {
  if (!IsThrownAway(mailbox)) Handler::AddItem(items, Handler::kDelete);
  Handler::AddItem(items, Handler::kDeleteEx);
}

void AddTextItems(const entity::MailMetaPtr& mail, const entity::Mailbox& mailbox, MenuItems* items) {
  for (const auto kind :
       {Handler::kSeparator, Handler::kTranslate, Handler::kExportMail, Handler::kPrint, Handler::kPrintPreview}) {
    Handler::AddItem(items, kind);
  }
  // Accounts with converts_texts get no choice of encoding, so this has to stay the last group of
  // the function.
  if (entity::TraitsOf(mailbox.account_kind).converts_texts) return;
  items->push_back(Handler::BuildMenuItem(Handler::kSelectEncoding));
  // Fills the item just pushed; anything appended between these two lines would receive the
  // submenu instead.
  items->back().sub_menu = BuildEncodingMenu(*mail);
}

// The id in present is the folder the mails lie in now; it is empty when they come from several
// folders.
void AddMoveTo(int64_t account, const std::string& present, MenuItems* items) {
  AddMoveToMenuItem(GetMoveTargetMailboxes(account), items, present);
}

// Optional groups may add nothing after a separator, so a whole run of them can stand at the end.
// A list of separators alone becomes empty.
MenuItems WithoutLastSeparator(MenuItems items) {
  while (!items.empty() && items.back().separator) items.pop_back();
  return items;
}

void ShowMenu(const MenuItems& items, Point screen, Handler::CommandCallback callback) {
  // Some callers pass lists that are already trimmed, others do not; trimming twice changes
  // nothing, and an empty result means that no menu opens.
  const MenuItems rows = WithoutLastSeparator(items);
  if (rows.empty()) return;
  auto* const menu = new MenuEx;
  // The callbacks are attached after Show has succeeded; when it fails, the command callback is
  // dropped without being called.
  if (!menu->Show(rows, screen)) return;
  menu->SetCallback(Handler::ToMenuCallback(std::move(callback)));
  menu->SetShowCallback(Handler::DecorateSenderItems);
  menu->AdjustPosition();
}

}  // namespace

// The folder and setting part of MailModel::PromotionsApply. The list's mode and filter are not
// looked at here, so a filtered list can still offer the promotion items.
bool MailMenuHandler::GathersPromotions(const entity::Mailbox& mailbox) {
  return mailbox.Type == entity::kInbox && GetSysSettingConfig().AggregationPromotion;
}

// Looks at the folder the mail lies in, not the one on display, and asks the filter only if that
// folder gathers promotions.
Handler::PromotionState MailMenuHandler::GetPromotionState(const entity::MailMetaPtr& mail) {
  const entity::Mailbox mailbox = cache::GetMailboxById(mail->account_id, mail->Mailbox);
  if (!GathersPromotions(mailbox)) return kNoPromotion;
  return qx::PromotionFilter::GetInstance()->CheckMail(mail) ? kCanRemovePromotion : kCanSetPromotion;
}

// One mail of a list.

MenuItems MailMenuHandler::BuildMailListMenu(const entity::MailMetaPtr& mail, bool with_promotion, bool with_rules) {
  MenuItems items;
  const entity::Mailbox mailbox = cache::GetMailboxById(mail->account_id, mail->Mailbox);
  // A folder the cache does not know gives an empty menu, which ShowMenu then does not open.
  if (mailbox.Id.empty()) return items;
  if (mailbox.Type == entity::kDrafts) {
    // A draft in the pending set gets no items at all, so it can be neither edited nor deleted
    // from the list meanwhile.
    if (qx::PendingMailSet::GetInstance()->Contains(mail->key())) return items;
    for (const ItemKind kind : {kEdit, kSeparator, kDelete, kDeleteEx, kExportMail}) AddItem(&items, kind);
  } else if (mailbox.Type == entity::kOutbox) {
    AddItem(&items, kDeleteEx);
  } else {
    if (mailbox.Type == entity::kSent) AddItem(&items, kReedit);
    for (const ItemKind kind : {kSeparator, kReply, kReplyAll, kForward, kExportAsAttachment}) AddItem(&items, kind);
    AddItem(&items, kSeparator);
    if (with_rules && TakesRules(mailbox)) {
      AddSenderItem(&items, mail, kAggregateSender);
      AddItem(&items, kAggregateSubject);
      AddItem(&items, kSeparator);
    }
    // Moving by subject needs both conditions: with_rules from the caller and an account without
    // rules of its own. Moving by sender needs only the second.
    if (!HasOwnServerRules(mailbox)) {
      AddMoveAllItem(&items, mailbox, mail);
      if (with_rules) AddItem(&items, kMoveSubject);
    }
    AddMoveTo(mail->account_id, mail->Mailbox, &items);
    AddItem(&items, kSeparator);
    AddSenderItem(&items, mail, kLookCorrespondence);
    AddStateItems({mail}, &items);
    if (mailbox.Type == entity::kSent) AddItem(&items, kMailRecall);
    AddItem(&items, kSeparator);
    AddPhotoItem(&items);
    AddPromotionItem(with_promotion ? GetPromotionState(mail) : kNoPromotion, &items);
    AddSpamItem(mailbox, &items);
    AddDeletion(mailbox, &items);
    AddItem(&items, kExportMail);
  }
  return WithoutLastSeparator(items);
}

void MailMenuHandler::ShowMailListMenu(platform::WindowId owner, Point screen, const entity::MailMetaPtr& mail,
                                       bool with_promotion, StatFrom from, bool with_rules) {
  // The lambda copies the mail pointer because the command arrives after this function has
  // returned; a reference would dangle by then.
  ShowMenu(BuildMailListMenu(mail, with_promotion, with_rules), screen,
           [=](const Command& command) { OnMenuSingleCallback(owner, mail, from, command); });
}

// Several rows.

namespace {

// From several folders, perhaps of several accounts.
void AddMixedItems(const MailFacts& mails, MenuItems* items) {
  // As soon as with_own is set, only the two deletions remain, since the other commands are
  // offered for the selection as a whole.
  if (!mails.with_own) {
    Handler::AddItem(items, Handler::kExportAsAttachment);
    if (mails.one_account) {
      // Moving needs a single account, because the targets are that account's folders. With
      // several folders there is no present one to name, hence the empty id.
      AddMoveTo(mails.first->account_id, mails.one_mailbox ? mails.first->Mailbox : "", items);
      if (Handler::CanMoveAllOfSender(mails)) {
        Handler::AddSenderItem(items, mails.first, Handler::kMoveAllOfSender);
      }
    }
    AddStateItems(mails.all_read, mails.any_starred, items);
  }
  Handler::AddItem(items, Handler::kDelete);
  Handler::AddItem(items, Handler::kDeleteEx);
  if (!mails.with_own) Handler::AddItem(items, Handler::kExportMail);
}

void AddMailboxItems(const MailFacts& mails, const entity::Mailbox& shown, MenuItems* items) {
  // Drafts get kDelete, kDeleteEx and kExportMail; the outbox gets the last two. Nothing below
  // applies to either.
  if (shown.Type == entity::kDrafts || shown.Type == entity::kOutbox) {
    if (shown.Type == entity::kDrafts) Handler::AddItem(items, Handler::kDelete);
    Handler::AddItem(items, Handler::kDeleteEx);
    return Handler::AddItem(items, Handler::kExportMail);
  }
  Handler::AddItem(items, Handler::kExportAsAttachment);
  AddMoveTo(shown.account_id, shown.Id, items);
  if (mails.same_sender) Handler::AddMoveAllItem(items, shown, mails.first);
  AddStateItems(mails.all_read, mails.any_starred, items);
  // Offered by folder and setting alone; the promotion state of the single mails is not checked
  // for a selection.
  if (Handler::GathersPromotions(shown)) Handler::AddItem(items, Handler::kSetPromotion);
  AddSpamItem(shown, items);
  AddDeletion(shown, items);
  Handler::AddItem(items, Handler::kExportMail);
}

}  // namespace

// Needs mails.first to be set, which BuildMultiMenu makes sure of. Sent mail rules the command out
// only if the whole selection lies in that one folder; a mix of sent and inbox mails from one
// sender still passes.
bool MailMenuHandler::CanMoveAllOfSender(const MailFacts& mails) {
  const bool all_sent =
      mails.one_mailbox && cache::GetMailboxById(mails.first->account_id, mails.first->Mailbox).Type == entity::kSent;
  return mails.same_sender && !entity::TraitsOf(mails.first->account_kind).has_own_rules && !all_sent;
}

// An empty selection has no first mail and yields no rows. The folder in shown matters only when
// several_mailboxes is false.
MenuItems MailMenuHandler::BuildMultiMenu(const MailFacts& mails, bool several_mailboxes,
                                          const entity::Mailbox& shown) {
  MenuItems rows;
  if (!mails.first) return rows;
  several_mailboxes ? AddMixedItems(mails, &rows) : AddMailboxItems(mails, shown, &rows);
  return WithoutLastSeparator(rows);
}

void MailMenuHandler::ShowMultiMenu(Point screen, const MailFacts& mails, bool several_mailboxes,
                                    const entity::Mailbox& shown, CommandCallback callback) {
  ShowMenu(BuildMultiMenu(mails, several_mailboxes, shown), screen, std::move(callback));
}

// One row with several mails.

void MailMenuHandler::ShowPromotionMenu(platform::WindowId owner, const RowMails& mails, const entity::Mailbox& shown) {
  if (mails.all.empty()) return;
  MenuItems items;
  AddMoveTo(shown.account_id, shown.Id, &items);
  AddStateItems(mails.all, &items);
  for (const ItemKind kind : {kDeleteAll, kDeleteEx, kExportMail}) AddItem(&items, kind);
  // GetMeant is asked when a command arrives, not now, because the mails meant depend on the
  // command. It works on the lambda's own copy of the row's mails.
  ShowMenu(items, platform::GetCursorPosition(),
           [=](const Command& command) { OnPromotionMenuCallback(owner, mails.GetMeant(command.kind), command); });
}

void MailMenuHandler::ShowCollectionMenu(platform::WindowId owner, const RowMails& mails, const entity::Mailbox& shown,
                                         StatFrom from, CollectionKind kind, const std::string& rule_key) {
  if (mails.all.empty()) return;
  MenuItems items;
  for (const ItemKind item : {kReply, kReplyAll, kForward, kExportAsAttachment, kSeparator}) AddItem(&items, item);
  // A row without a rule key was not gathered by a rule, so it is offered one; a row with a key is
  // offered its removal.
  AddItem(&items, rule_key.empty() ? kAggregateSubject : kUnaggregate);
  AddItem(&items, kSeparator);
  if (!HasOwnServerRules(shown)) {
    if (kind == kContactRule) {
      // The front mail stands for the whole row here; the check for an empty row above keeps
      // front() valid.
      AddSenderItem(&items, mails.all.front(), kMoveAllOfSender);
    } else {
      AddItem(&items, kMoveSubject);
    }
  }
  AddMoveTo(shown.account_id, shown.Id, &items);
  AddStateItems(mails.all, &items);
  AddPhotoItem(&items);
  for (const ItemKind item : {kDeleteAll, kDeleteEx, kExportMail}) AddItem(&items, item);
  ShowMenu(items, platform::GetCursorPosition(), [=](const Command& command) {
    OnXMenuCallback(owner, kind, rule_key, mails.GetMeant(command.kind), from, command);
  });
}

// The mail that is read.

void MailMenuHandler::ShowSingleMailMenu(platform::WindowId, Point screen, const entity::MailMetaPtr& mail,
                                         PromotionState promotion, CommandCallback callback) {
  const entity::Mailbox mailbox = cache::GetMailboxById(mail->account_id, mail->Mailbox);
  if (mailbox.Id.empty()) return;
  MenuItems items;
  if (mailbox.Type == entity::kDrafts) {
    // Unlike in the list, a pending draft still gets a menu: the editing and deleting items are
    // missing, but the text items below are added.
    if (!qx::PendingMailSet::GetInstance()->Contains(mail->key())) {
      for (const ItemKind kind : {kEdit, kSeparator, kDelete, kDeleteEx}) AddItem(&items, kind);
    }
  } else if (mailbox.Type == entity::kOutbox) {
    AddItem(&items, kDeleteEx);
  } else {
    bool reply = false, reply_all = false;
    CheckReplyAllAvailable(*mail, &reply, &reply_all);
    if (mailbox.Type == entity::kSent) AddItem(&items, kReedit);
    AddItem(&items, kSeparator);
    if (!reply_all) {
      AddItem(&items, kReplyAll);
    } else if (reply) {
      AddItem(&items, kReply);
    }
    for (const ItemKind kind : {kForward, kExportAsAttachment, kSeparator}) AddItem(&items, kind);
    if (TakesRules(mailbox)) {
      AddSenderItem(&items, mail, kAggregateSender);
      AddItem(&items, kAggregateSubject);
      AddItem(&items, kSeparator);
    }
    if (!HasOwnServerRules(mailbox)) {
      AddMoveAllItem(&items, mailbox, mail);
      AddItem(&items, kMoveSubject);
    }
    AddMoveTo(mail->account_id, mail->Mailbox, &items);
    AddStateItems({mail}, &items);
    if (mailbox.Type == entity::kSent) AddItem(&items, kMailRecall);
    AddItem(&items, kSeparator);
    // The state comes from the caller here, whereas the list menu and AddToolItems look it up
    // themselves.
    AddPromotionItem(promotion, &items);
    AddSpamItem(mailbox, &items);
    AddDeletion(mailbox, &items);
  }
  AddTextItems(mail, mailbox, &items);
  ShowMenu(items, screen, std::move(callback));
}

// With delete_has_button the plain deletion is left to the button. An inbox mail then gets
// kDeleteEx instead of both items, and a spam mail gets no deletion item instead of kDeleteEx.
void MailMenuHandler::AddToolItems(MenuItems* items, const entity::MailMetaPtr& mail, bool delete_has_button) {
  const entity::Mailbox mailbox = cache::GetMailboxById(mail->account_id, mail->Mailbox);
  AddStateItems({mail}, items);
  if (mailbox.Type == entity::kSent) AddItem(items, kMailRecall);
  AddItem(items, kSeparator);
  AddPromotionItem(GetPromotionState(mail), items);
  AddSpamItem(mailbox, items);
  if (!delete_has_button) {
    AddDeletion(mailbox, items);
  } else if (!IsThrownAway(mailbox)) {
    AddItem(items, kDeleteEx);
  }
  AddTextItems(mail, mailbox, items);
}

}  // namespace ui
