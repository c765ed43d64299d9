#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "platform/window/events.h"
#include "ui/framework/box.h"

// What the main window asks of the pages of its tabs. Each comes from its factory among the window hooks, and belongs
// to the window. A page leaves the right end of its top band to the window buttons. UI thread.
namespace ui {

enum MainTab : int { kTabNone, kTabMail, kTabContacts, kTabSettings, kTabCalendar, kTabCloud };

// For the web view of a page.
struct PageViewParams {
  uint32_t background = 0xFFFFFF;
  std::function<bool(const platform::KeyEvent&)> on_key;  // the window's shortcuts. True: the view does not get it
};

class TabPage : public Box {
 public:
  virtual void OnEnter() = 0;    // it has become visible
  virtual void OnLeave() = 0;    // it is hidden now: popups close, editing ends
  virtual void TakeFocus() = 0;  // the keys go where the user expects them
  virtual void OnCalendarsChanged() {}
};

class MailTabPage : public TabPage {
 public:
  // The browser engine is there: the read view may be made. The page is painted before that.
  virtual void InitReadView(const PageViewParams& params) = 0;

  // What is chosen.
  virtual int64_t GetCurrentAccountId() const = 0;  // 0: none, or all together
  virtual entity::Mailbox GetCurrentMailbox() const = 0;
  virtual entity::MailMetaPtr GetShownMail() const = 0;  // in the read view; null: none
  virtual entity::MailMetaPtr GetAnsweredMail() = 0;     // that is chosen, whatever still stands there

  // The folder tree.
  virtual void SelectMailbox(int64_t account, const std::string& mailbox, int64_t mail) = 0;  // mail 0: none
  virtual void SelectMailboxes(const entity::Mailboxes& mailboxes) = 0;
  virtual entity::Mailboxes GetTreeMailboxes() const = 0;  // of all accounts, from top to bottom
  virtual std::string GetTreeState() const = 0;            // which folders are open, as it is stored

  // The list.
  struct ListState {
    Rect rect;  // in the window
    int count = 0;
    bool at_top = true, at_end = true;
  };
  virtual ListState GetListState() const = 0;
  virtual void LoadingTop() = 0;  // the newest mails
  virtual void LoadingMore() = 0;
  virtual void RefreshCurrentMailbox() = 0;
  virtual void RefreshMailbox(const entity::Mailbox& mailbox) = 0;
  virtual void FetchAllAccounts() = 0;
  virtual void OnMailsListed(int64_t account, const std::string& mailbox, const std::vector<int64_t>& mails) = 0;
  virtual void ShowNewMailTips(const entity::MailMetas& mails) = 0;  // not in a search, and not under a filter
  virtual void SetConversationMode(bool on) = 0;
  virtual void ReloadReadView() = 0;
  virtual void Clear() = 0;  // no account is left

  // What the user does.
  virtual void OnSendingStarted() {}  // a page with SendingState marks starts them
  virtual void DeleteSelectedMails() = 0;
  virtual void MarkAllRead() = 0;
  virtual void Undo() = 0;
  virtual void ShowFindBar() = 0;
  virtual void FocusSearch() = 0;
  virtual bool IsSearchFocused() const = 0;
  virtual bool HandleKey(const platform::KeyEvent& event) = 0;  // true: taken
  virtual bool ClosePopups() = 0;                               // false: none was open
  // Files that came while no account was selected wait for one.
  virtual void KeepFiles(const std::vector<std::string>& paths, bool as_attachments) = 0;

  // The columns.
  struct ColumnWidths {
    int folders = 0, list = 0;  // at 96 DPI
  };
  virtual ColumnWidths GetColumnWidths() const = 0;
  virtual void OnWidthChanged(int pixels) = 0;  // of the window, by so many
  virtual void SetMaximizedLayout(bool maximized) = 0;
  // For the folder column that comes out under the pointer. `on_frame`: no leaving is told from there.
  virtual void OnPointerAt(Point position, bool on_frame) = 0;
};

class ContactsTabPage : public TabPage {
 public:
  virtual void EndEditing() = 0;
  virtual bool LeaveField() { return false; }  // a search or a field that is typed into; false: there was none
  virtual void Relayout() = 0;
  virtual void NewContact() = 0;
  virtual void DeleteSelectedContacts() = 0;
};

}  // namespace ui
