/*
 * Builds the menus that open below the move button and the last button, and carries out what is
 * chosen in them. WithFacts first gathers what the selected mails have in common; from that,
 * selection_, wanted_ and overflow_ the items are put together, and ShowToolMenu opens them. The
 * choice comes back to OnMenuChoice, which looks at selection_ anew and so acts on what is
 * selected at that moment. wanted_ and overflow_ must match the bar as it is laid out, or commands
 * would be missing or appear twice.
 */
#include <algorithm>

#include "engine/rules/aggregation_rules.h"
#include "entity/account_traits.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/window/screen.h"
#include "ui/base/sys_setting.h"
#include "ui/folders/move_to_menu.h"
#include "ui/framework/window.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_tool_bar.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/menu/menu_ex.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using Handler = MailMenuHandler;

// Folders in which gathering mails by sender or subject is offered. Drafts, the outbox and sent
// mails are among those left out.
bool TakesRules(const entity::Mailbox& mailbox) {
  constexpr int kTypes[] = {entity::kInbox, entity::kSpam, entity::kAdvertisements, entity::kSubscriptions,
                            entity::kUserFolder};
  return std::ranges::count(kTypes, mailbox.Type) > 0;
}

}  // namespace

// A rule of any type but sender and subject is treated like a conversation, as is a row that no
// rule gathers. The rule is looked up in the account of the list, not in that of a mail.
MailMenuHandler::CollectionKind MailToolBar::GetCollectionKind() const {
  if (selection_.type != kRuleCollection) return Handler::kConversation;
  const int type = qx::GetMailManageRule(controller_->GetListKey().mailbox.account_id, selection_.key).Type;
  return type == qx::MailManageRule::kSender    ? Handler::kContactRule
         : type == qx::MailManageRule::kSubject ? Handler::kSubjectRule
                                                : Handler::kConversation;
}

// What the menus say depends on all selected mails, which may be very many.
void MailToolBar::WithFacts(std::function<void(const MailFacts& facts)> then) {
  // Only several rows with no opened mail go through the reader. In the other cases the mails are
  // looked up right here, and the callback has run before this method returns.
  if (selection_.type == kSeveralRows && !selection_.single) {
    return menu_facts_.Read(selection_.model, selection_.rows, controller_->GetWholeSelection(), std::move(then));
  }
  then(FindMailFacts(selection_.GetMeant(RowPart::kAll), controller_->GetListKey().mode == MailListKey::kSearch));
}

// What puts mails elsewhere: into a folder now, or by a rule from now on.
void MailToolBar::AddMoveItems(const MailFacts& facts, MenuItems* items) const {
  const MailListKey& key = controller_->GetListKey();
  // Must not be null: both menus check facts.first before they come here. The mail's account also
  // decides which folders are offered below.
  const entity::MailMetaPtr& mail = facts.first;
  const bool has_rules = !entity::TraitsOf(mail->account_kind).has_own_rules;
  // A count of 0 stands for a whole list that is still being read, so it does not pass for one
  // mail.
  const bool one = selection_.single || selection_.count == 1;
  if (key.mode == MailListKey::kSearch) {
    // Folders belong to one account, so mails found in several accounts get no move items at all.
    if (!facts.one_account) return;
    if (Handler::CanMoveAllOfSender(facts)) Handler::AddSenderItem(items, mail, Handler::kMoveAllOfSender);
  } else if (selection_.type == kRuleCollection && !selection_.single) {
    Handler::AddItem(items, Handler::kUnaggregate);
    Handler::AddItem(items, Handler::kSeparator);
    if (has_rules && GetCollectionKind() == Handler::kContactRule) {
      Handler::AddSenderItem(items, mail, Handler::kMoveAllOfSender);
    } else if (has_rules) {
      Handler::AddItem(items, Handler::kMoveSubject);
    }
  } else if (selection_.type == kSeveralRows) {
    if (facts.same_sender) Handler::AddMoveAllItem(items, key.mailbox, mail);
  } else if (selection_.type != kPromotionCollection || selection_.single) {
    if (TakesRules(key.mailbox)) {
      if (one) Handler::AddSenderItem(items, mail, Handler::kAggregateSender);
      Handler::AddItem(items, Handler::kAggregateSubject);
      Handler::AddItem(items, Handler::kSeparator);
    }
    if (has_rules && one) Handler::AddMoveAllItem(items, key.mailbox, mail);
    if (has_rules) Handler::AddItem(items, Handler::kMoveSubject);
  }
  const entity::Mailboxes targets = GetMoveTargetMailboxes(mail->account_id);
  if (targets.empty()) return;
  // The answers of a conversation lie elsewhere, and stay there.
  const bool is_shown = key.mode == MailListKey::kMailbox && !selection_.single;
  // For a conversation in a folder list the listed folder is passed. An opened mail passes its own
  // folder, which may be another one, and mails from different folders pass an empty id.
  AddMoveToMenuItem(targets, items, is_shown ? key.mailbox.Id : facts.one_mailbox ? mail->Mailbox : "");
}

void MailToolBar::ShowMoveMenu() {
  WithFacts([this](const MailFacts& facts) {
    MenuItems items;
    if (facts.first) AddMoveItems(facts, &items);
    // If the folders are the only item, they are shown at once instead of behind a submenu with
    // nothing beside it.
    const bool only_folders = items.size() == 1 && !items.front().sub_menu.empty();
    ShowToolMenu(only_folders ? items.front().sub_menu : items, kMove);
  });
}

// The buttons for which the bar has no room.
void MailToolBar::AddOverflowItems(const MailFacts& facts, MenuItems* items) const {
  constexpr std::pair<ToolButton, Handler::ItemKind> kItems[] = {
      {kRead, Handler::kRead},   {kResend, Handler::kResend},     {kRewrite, Handler::kRewrite},
      {kReply, Handler::kReply}, {kReplyAll, Handler::kReplyAll}, {kForward, Handler::kForward}};
  // The items follow the order of the table, whatever order the buttons have in the bar.
  for (const auto& [button, kind] : kItems) {
    if (overflow_.contains(button)) Handler::AddItem(items, kind);
  }
  if (!wanted_.contains(kMore)) {  // a draft, or what waits to be sent: nothing else is done with it here
    if (overflow_.contains(kDelete)) Handler::AddItem(items, Handler::kDelete);
    return;
  }
  Handler::AddItem(items, Handler::kExportAsAttachment);
  // With the move button in the bar its items are not repeated here.
  if (!overflow_.contains(kMove)) return;
  Handler::AddItem(items, Handler::kSeparator);
  AddMoveItems(facts, items);
}

void MailToolBar::ShowMoreMenu() {
  WithFacts([this](const MailFacts& facts) {
    if (facts.first) ShowMoreMenu(facts);
  });
}

void MailToolBar::ShowMoreMenu(const MailFacts& facts) {
  // The folder of the first mail, not the listed one, decides below whether the mails count as
  // thrown away. In a search there is no listed folder to ask.
  const entity::Mailbox mailbox = cache::GetMailboxById(facts.first->account_id, facts.first->Mailbox);
  const MailListKey& key = controller_->GetListKey();
  const bool one = selection_.single || selection_.count == 1, several_rows = selection_.type == kSeveralRows;
  MenuItems items;
  AddOverflowItems(facts, &items);
  if (!wanted_.contains(kMore)) return ShowToolMenu(items, kMore);
  if (one) {
    Handler::AddToolItems(&items, facts.first, !overflow_.contains(kDelete));
    // While its button is visible, translation would otherwise be offered twice.
    if (GetButton(kTranslate)->IsVisible()) Handler::RemoveItem(&items, Handler::kTranslate);
    return ShowToolMenu(items, kMore);
  }
  Handler::AddItem(&items, Handler::kSeparator);
  // If the read button had no room, AddOverflowItems has already added its item.
  if (!overflow_.contains(kRead)) {
    Handler::AddItem(&items, facts.all_read ? Handler::kUnread : Handler::kRead);
  }
  // One starred mail among five is enough for the item to take the stars away.
  Handler::AddItem(&items, facts.any_starred ? Handler::kUnflag : Handler::kFlag);
  Handler::AddItem(&items, Handler::kSeparator);
  if (several_rows && key.mode == MailListKey::kMailbox) {
    if (Handler::GathersPromotions(key.mailbox)) Handler::AddItem(&items, Handler::kSetPromotion);
    const SpamCommand spam = GetSpamCommandState(key.mailbox);
    if (spam == kMarkAsSpam) Handler::AddItem(&items, Handler::kSetAsSpam);
    if (spam == kMarkAsNotSpam) Handler::AddItem(&items, Handler::kNotSpam);
  }
  const bool thrown_away =
      mailbox.Type == entity::kDeletedItems || mailbox.Type == entity::kSpam || mailbox.Type == entity::kAdvertisements;
  const bool promotion = selection_.type == kPromotionCollection;
  // In the inbox, a conversation whose delete button had no room gets kDelete, kDeleteAll and
  // kDeleteEx. Among deleted mails, spam or advertisements only kDeleteEx is left of them, and
  // none if the button is in the bar.
  if (overflow_.contains(kDelete) && !thrown_away) {
    Handler::AddItem(&items, promotion ? Handler::kDeleteAll : Handler::kDelete);
  }
  if (!several_rows && !promotion && !thrown_away) Handler::AddItem(&items, Handler::kDeleteAll);
  if (overflow_.contains(kDelete) || !thrown_away) Handler::AddItem(&items, Handler::kDeleteEx);
  Handler::AddItem(&items, Handler::kExportMail);
  ShowToolMenu(items, kMore);
}

// The methods above add separators without knowing whether anything follows; those at the end are
// removed here. If nothing remains, no menu opens, which also covers a selection without a first
// mail.
void MailToolBar::ShowToolMenu(MenuItems items, ToolButton button) {
  while (!items.empty() && items.back().separator) items.pop_back();
  if (items.empty()) return;
  const Rect place = GetButton(button)->GetPos();
  auto* const menu = new MenuEx;
  if (!menu->Show(items, platform::ToScreen(bar_->GetWindow()->GetHandle(), {place.left, place.bottom + 2}))) {
    return;
  }
  // The menu stays open after this method has returned, so the callback is bound weakly: a choice
  // made when the bar is gone does not reach it.
  menu->SetCallback(
      Handler::ToMenuCallback(weak_.Bind([this](const Handler::Command& command) { OnMenuChoice(command); })));
  menu->SetShowCallback(Handler::DecorateSenderItems);
  menu->AdjustPosition();
}

void MailToolBar::OnMenuChoice(const Handler::Command& command) {
  using Answer = std::pair<Handler::ItemKind, MailWriteType>;
  constexpr Answer kAnswers[] = {{Handler::kReply, MailWriteType::Reply},
                                 {Handler::kReplyAll, MailWriteType::ReplyAll},
                                 {Handler::kForward, MailWriteType::Forward}};
  const WindowId owner = bar_->GetWindow()->GetHandle();
  // Looking up the mails of very many rows is left to the controller, so this has to come before
  // GetMeant.
  if (selection_.type == kSeveralRows && !selection_.single) {
    return controller_->RunOnSelection(owner, Handler::kToolbarMenu, command);
  }
  // The command decides which part of the row is meant; an opened mail is taken alone whatever the
  // part.
  const entity::MailMetas mails = selection_.GetMeant(Handler::GetMeantPart(command.kind));
  if (mails.empty()) return;
  if (command.kind == Handler::kResend) {
    ResendMail(mails.front()->key());
  } else if (command.kind == Handler::kRewrite) {
    ReWriteMail(*mails.front());
  } else if (selection_.single || selection_.count == 1) {
    const entity::MailMetaPtr& mail = mails.front();
    const bool done = Handler::OnMenuSingleCallback(owner, mail, Handler::kToolbarMenu, command);
    // What the common handler does not know is a matter of the displayed page, and is dropped if
    // there is no read view.
    if (!done && read_view_) read_view_->GetController()->RunPageCommand(mail, command);
  } else if (selection_.type == kPromotionCollection) {
    Handler::OnPromotionMenuCallback(owner, mails, command);
  } else if (const auto answer = std::ranges::find(kAnswers, command.kind, &Answer::first);
             answer != std::end(kAnswers)) {
    // This does not answer mails.front(): AnswerMail prefers the mail that is open.
    AnswerMail(answer->second);
  } else {
    Handler::OnXMenuCallback(owner, GetCollectionKind(), selection_.key, mails, Handler::kToolbarMenu, command);
  }
}

}  // namespace ui
