#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/lock/shortcut_notification_delegate.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_read_window/mail_read_types.h"
#include "ui/mail_write_window/mail_write_type.h"
#include "ui/menu/menu_item.h"

namespace ui {

class Box;
class Control;
class MailController;
class MailList;
class MailReadView;

// What is selected in the list, and what of it is read. Records are looked up when they are asked for: they say what
// holds now, and a selection of a hundred thousand mails costs little until something is done with it.
struct MailSelection {
  bool IsValid() const { return first() != nullptr; }
  // The mail that a command for one mail means. Null: nothing is selected.
  entity::MailMetaPtr first() const;
  // That the user answers or passes on: the open one, as with the keys. A newer one of its conversation may be his own
  // word on an invitation, or have come while he was reading.
  entity::MailMetaPtr answered() const { return shown || type == kSeveralRows ? shown : first(); }
  // Which mails the others mean.
  entity::MailMetas GetMeant(RowPart part) const { return single ? entity::MailMetas{single} : mails(part); }
  entity::MailMetas mails(RowPart part = RowPart::kAll) const;  // of all selected rows
  entity::MailMetas GetNewestMails(size_t rows) const;          // of the newest of them, these last
  bool IsConversation() const { return type == kMailRow && count > 1; }

  entity::MailMetaPtr single;  // the only one, or that which the user has opened among several
  entity::MailMetaPtr shown;   // that is open, whoever has opened it
  std::shared_ptr<const MailModel> model;
  MailInfos rows;
  size_t count = 0;       // of their mails; 0: of a whole list that is still being read
  bool is_whole = false;  // with what is not listed yet
  MailCollectionType type = kMailRow;
  std::string key;  // of the rule that gathers the row
};

// For the read view: of several rows it shows only the newest ones, and how many there are.
MailReadViewData GetReadViewData(const MailSelection& selection);

// The buttons above what is read, and the menus behind them: all that can be done with the mails that are selected in a
// list. Buttons for which the bar has no room go into the menu of the last one. UI thread.
//
//   mail_tool_bar.cpp            the selection, and which buttons it gets
//   mail_tool_bar_commands.cpp   what they do
//   mail_tool_bar_menus.cpp      the menus behind them
class MailToolBar final {
 public:
  // The bar is that of main_window/mail_tool_bar.xml.
  MailToolBar(Box* bar, MailList* list, std::shared_ptr<MailController> controller);
  void SetReadView(MailReadView* view) { read_view_ = view; }  // null before there is one

  const MailSelection& selection() const { return selection_; }
  void Forget() { selection_ = {}; }                            // the list is another one
  void ReadSelection();                                         // of the list; the buttons stay
  void Update();                                                // likewise, with the buttons
  void OnMailShown(const entity::MailKey& mail, bool by_user);  // one of those that are selected
  void OnMailIsForeign(const entity::MailKey& mail);            // that is read: its translation is offered
  void OnMailsChanged(const entity::MailMetas& mails);
  void DeleteSelection();
  void DeleteByKey();  // in the list it means the rows, whatever is open of them
  bool RunShortcut(
      int shortcut);  // answers the mail that is read, or takes the last operation back. False: no such key

 private:
  enum ToolButton { kRead, kResend, kRewrite, kReply, kReplyAll, kForward, kDelete, kMove, kTranslate, kMore, kNoTool };
  using ToolButtons = std::set<ToolButton>;
  enum DeleteLabel { kDeleteIntoTrash, kDeleteForEver, kDeleteAll };
  void SetButtons(ToolButtons buttons, DeleteLabel label);
  void ShowSingleMail(const entity::MailMetaPtr& mail);
  void ShowSeveralMails();
  void ShowCollection();
  void DeleteRows();
  void ShowShortcutTips();
  std::vector<ToolButton> GetOrder() const;  // in the bar
  void Layout();
  void ShowTranslationDot();
  Control* GetButton(ToolButton button) const;

  bool OnClicked(const std::string& name);
  void AnswerMail(MailWriteType type);
  void ShowMoveMenu();
  void ShowMoreMenu();
  void WithFacts(std::function<void(const MailFacts& facts)> then);
  void ShowMoreMenu(const MailFacts& facts);
  void AddOverflowItems(const MailFacts& facts, MenuItems* items) const;
  void AddMoveItems(const MailFacts& facts, MenuItems* items) const;
  void ShowToolMenu(MenuItems items, ToolButton button);
  void OnMenuChoice(const MailMenuHandler::Command& command);
  MailMenuHandler::CollectionKind GetCollectionKind() const;

  Box* const bar_;
  MailList* const list_;
  const std::shared_ptr<MailController> controller_;
  MailReadView* read_view_ = nullptr;
  MailSelection selection_;
  ToolButtons wanted_, overflow_;
  platform::Timer layout_, reset_;
  RowFactsReader button_facts_, menu_facts_;
  win::ShortcutNotificationDelegate shortcut_events_;
  platform::WeakBinder weak_;
};

// Goes on with a draft or with a mail that could not be sent; a sent one is written again as a new mail.
void ReWriteMail(const entity::MailMeta& mail);

// Sends a mail again that could not be sent. While it is being edited its window comes to the front instead.
void ResendMail(const entity::MailKey& mail);

}  // namespace ui
