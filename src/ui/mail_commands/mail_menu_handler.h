#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "platform/window/events.h"
#include "ui/framework/geometry.h"
#include "ui/mail_commands/mail_facts.h"
#include "ui/mail_commands/mail_model.h"
#include "ui/mail_commands/whole_list.h"
#include "ui/menu/menu_item.h"

namespace ui {

class Control;
class MenuEx;

// The menus of mails, and their commands. Each menu offers exactly what is possible for its mails. An owner is the
// window that questions lie over. UI thread.
//
//   mail_menu_items.cpp           one item, and those with a sender's name
//   mail_menus.cpp                whole menus
//   mail_menu_commands.cpp        what a chosen item does
//   mail_menu_operations.cpp      deleting, moving, marking, after a question or none
class MailMenuHandler {
 public:
  // Who shows a menu: it chooses what is counted.
  enum StatFrom : int { kMailListMenu = 1, kToolbarMenu, kReadWindowMenu };

  struct SelectionItem {
    MailCollectionType type = kMailRow;
    entity::MailMetas mails;
  };
  using SelectionItems = std::vector<SelectionItem>;

  // The items of the menus.
  enum ItemKind : int {
    kReply = 0,
    kReplyAll,
    kForward,
    kEdit,
    kReedit,
    kDelete,
    kDeleteEx,
    kRead,
    kUnread,
    kFlag,
    kUnflag,
    kMailRecall,
    kResend = 14,
    kRewrite,
    kTranslate,
    kPrint,
    kPrintPreview,
    kSelectEncoding,
    kSetPromotion,
    kRemovePromotion,
    kSetAsSpam,
    kNotSpam,
    kDeleteAll,
    kShowMailPhoto,
    kHideMailPhoto,
    kAggregateSubject = 28,
    kUnaggregate,
    kMoveSubject,
    kSeparator,
    kExportMail,
    kExportAsAttachment,
    kMoveTo,
    // Those that name the sender.
    kMoveAllOfSender,
    kAggregateSender,
    kLookCorrespondence
  };
  struct Command {
    Command(ItemKind chosen, std::string from_sub_menu = "") : kind(chosen), value(std::move(from_sub_menu)) {}

    ItemKind kind;
    std::string value;  // kMoveTo: the folder's id; kSelectEncoding: the name of the charset's item
  };
  using CommandCallback = std::function<void(const Command& command)>;

  // What a command for rows means of their mails: whoever asks for records of a selection asks this first.
  static RowPart GetMeantPart(ItemKind command);
  // Of one row, while its menu is open.
  struct RowMails {
    RowMails(const MailModel& model, const MailInfo& row);
    const entity::MailMetas& GetMeant(ItemKind command) const;
    entity::MailMetas all, here;
  };

  enum CollectionKind : int { kConversation = 0, kContactRule, kSubjectRule };

  // Menus. Nothing is shown when there is nothing to offer.
  static void ShowMailListMenu(platform::WindowId owner, Point screen, const entity::MailMetaPtr& mail,
                               bool with_promotion, StatFrom from, bool with_rules);
  // The callback gets every choice.
  static void ShowMultiMenu(Point screen, const MailFacts& mails, bool several_mailboxes, const entity::Mailbox& shown,
                            CommandCallback callback);
  static void ShowPromotionMenu(platform::WindowId owner, const RowMails& mails, const entity::Mailbox& shown);
  static void ShowCollectionMenu(platform::WindowId owner, const RowMails& mails, const entity::Mailbox& shown,
                                 StatFrom from, CollectionKind kind, const std::string& rule_key);
  // The items of the first two.
  static MenuItems BuildMailListMenu(const entity::MailMetaPtr& mail, bool with_promotion, bool with_rules);
  static MenuItems BuildMultiMenu(const MailFacts& mails, bool several_mailboxes, const entity::Mailbox& shown);
  static bool CanMoveAllOfSender(const MailFacts& mails);  // found ones
  // Of the mail that is read. The callback gets every choice, and hands on what it does not do itself.
  enum PromotionState : int { kNoPromotion = 0, kCanSetPromotion, kCanRemovePromotion };
  static void ShowSingleMailMenu(platform::WindowId owner, Point screen, const entity::MailMetaPtr& mail,
                                 PromotionState promotion, CommandCallback callback);
  static PromotionState GetPromotionState(const entity::MailMetaPtr& mail);  // in an inbox that gathers advertising
  static bool GathersPromotions(const entity::Mailbox& mailbox);

  // Commands, for the mails that they mean. False: it is none of these, and the caller's own.
  static bool OnMenuSingleCallback(platform::WindowId owner, const entity::MailMetaPtr& mail, StatFrom from,
                                   const Command& command);
  static bool OnMenuMultiCallback(platform::WindowId owner, const SelectionItems& items, const entity::Mailbox& shown,
                                  StatFrom from, const Command& command);
  static bool OnXMenuCallback(platform::WindowId owner, CollectionKind kind, const std::string& rule_key,
                              const entity::MailMetas& mails, StatFrom from, const Command& command);
  static bool OnPromotionMenuCallback(platform::WindowId owner, const entity::MailMetas& mails, const Command& command);

  // kRead, kUnread, kFlag and kUnflag for any number of rows. whole: what besides them is selected. False: it is none
  // of these.
  static bool MarkRows(const MailInfos& rows, StatFrom from, ItemKind command,
                       const std::shared_ptr<const WholeList>& whole = nullptr);

  // What commands do. Whatever cannot be undone is asked about.
  // From the trash and from spam for ever, after a question.
  static void DeleteMails(platform::WindowId owner, StatFrom from, const entity::MailMetas& mails);
  static bool IsDeletedForEver(const entity::Mailbox& mailbox);  // what is deleted there
  // All rows of a long list, without a look at each mail.
  struct ChosenList {
    entity::Mailbox mailbox;
    std::shared_ptr<const MailModel::Rows> rows;
    std::shared_ptr<const WholeList> whole;  // with what was not listed yet; null: the rows are all
  };
  static void MoveList(StatFrom from, ChosenList list, const std::string& target, bool is_delete);
  static void MoveMails(const std::string& target, const entity::MailMetas& mails, StatFrom from);
  static void ConfirmDeleteForever(platform::WindowId owner, const entity::MailMetas& mails);
  static void AskForEver(platform::WindowId owner, size_t count, std::function<void()> run);  // count 0: all of a list
  enum DeleteAllKind : int { kDeleteConversation = 1, kDeleteAggregation, kDeletePromotion };
  static void ConfirmDeleteAll(platform::WindowId owner, const entity::MailMetas& mails, DeleteAllKind kind);
  static bool MarkSpam(const entity::MailMetas& mails, bool webmail, bool spam);  // false: no mails
  static void ToggleMailPhoto();

  // Items, for other menus.
  static MenuItemAttribute BuildMenuItem(ItemKind kind);
  static std::string GetName(ItemKind kind);  // of its control, and of the events that count it
  // For the callback of a menu with them.
  static std::function<void(const std::string& name, const std::string& id)> ToMenuCallback(CommandCallback callback);
  static void AddItem(MenuItems* items, ItemKind kind);     // a separator never begins a menu, nor follows another
  static void RemoveItem(MenuItems* items, ItemKind kind);  // its button is there
  // What a tool bar has no buttons for, of the one mail that is read.
  static void AddToolItems(MenuItems* items, const entity::MailMetaPtr& mail, bool delete_has_button);
  static void AddSenderItem(MenuItems* items, const entity::MailMetaPtr& mail, ItemKind kind);
  static void AddMoveAllItem(MenuItems* items, const entity::Mailbox& shown, const entity::MailMetaPtr& mail);
  // For SetShowCallback of a menu with such items: a long name is shortened, not the sentence around it.
  static void DecorateSenderItems(MenuEx* menu);
};

}  // namespace ui
