#pragma once

// mail_page.h, mail_controller.h, mail_list.h, mail_folder_tree_view.h and mail_folder_node.h list their files. The
// page ties together a folder tree and a list, each a view with a controller and a model. MailController decides what
// is listed; each of its steps has a flag, and a new list cancels them all, so that late answers never reach it.
// MailModel makes the rows and keeps them sorted: a change touches only its own rows, whatever their number. The list
// has a place for every row of the store (UnlistedRows), so that the scroll bar spans them all, and lists what comes
// into view; an index is that of a listed row, a place counts the others, too. Who selects all means the whole folder,
// or all that was found: SelectRest brings the other pages into the selection. Who does something with it before they
// are there still means all: WholeList knows the ids, and RunOnSelection is the way for every command on several rows.
//
// MailPageSearch is the search box with its proposals and the panel that stands in for the folder tree
// (SearchClassify); mail_controller_search.cpp fills the list, first from the index, then from the servers. What is
// searched for, and in which folder of the results, is the condition of the search cache. A server that did not answer
// is told apart from one that found nothing (ServerSearchState). While the index is still learning mails, an empty list
// says that it is loading, and the search is repeated.
//
// What the user does to mails goes through MailMenuHandler, also from other windows. Which mails a command for rows
// means is one question, MailMenuHandler::GetMeantPart: deleting, moving and attaching takes what lies in the shown
// folder and has passed its filter, and never the rest of a conversation. Deleting, moving and marking as spam are in
// the store at once, and can be taken back for five seconds (MailOperationScheduler); until then the uplink passes them
// over (engine/uplink/revocable_move.h). Changes of many mails are made in parts (engine/uplink/changes_in_parts.h),
// and those of very many are noted in the store first (engine/uplink/long_change.h), so that a client that ends on the
// way goes on after the next start; who reads the store and has to see them, or removes what they leave, goes through
// RunBehind. The buttons above a mail and their menus are MailToolBar. A menu offers only what there is a window for:
// IsAvailable in mail_menu_items.cpp says so in one place.

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/lock/shortcut_notification_delegate.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "ui/base/tab_pages.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_page_columns.h"
#include "ui/mail_page/mail_tool_bar.h"
#include "ui/mail_page/read_view_tips.h"

namespace ui {

class GuideView;
class LoadingState;
class MailFolderController;
class MailFolderTreeView;
class MailList;
class MailPageSearch;
class MailReadView;
class RichEdit;
class SendingState;
class UndoTipsBar;

// The mail tab of the main window: folders, list, text. It makes what fills the three columns, ties them together, and
// hears for them what happens in the client. UI thread.
//
//   mail_page.cpp           its making, and what it hears
//   mail_page_tab.cpp       what the main window asks of it
//   mail_page_layout.cpp    widths of the columns, bars and filters
//   mail_page_receive.cpp   fetching mail, and the marks of mails that are being sent
//   mail_page_reading.cpp   a folder is opened, a mail is read, an operation can be undone
//   mail_page_search.cpp    searching
class MailPage final : public MailTabPage {
 public:
  MailPage();
  ~MailPage() override;

  const std::shared_ptr<MailController>& GetMailController() const { return controller_; }
  MailList* GetMailList() const { return list_; }
  MailFolderTreeView* GetFolderTreeView() const { return tree_; }
  const MailSelection& GetSelection() const { return tool_bar_->selection(); }

  // Commands.
  void WriteMail();
  void ReceiveAll(bool cloud_sync);
  void ReceiveAccount(int64_t account);
  void ShowMailbox(const entity::Mailbox& mailbox);
  void SetFilter(MailListKey::Filter filter, bool force);

  // For the main window.
  void OnEnter() override;
  void OnLeave() override;
  void TakeFocus() override;
  void InitReadView(const PageViewParams& params) override;
  int64_t GetCurrentAccountId() const override;
  entity::Mailbox GetCurrentMailbox() const override;
  entity::MailMetaPtr GetShownMail() const override { return GetSelection().shown; }
  entity::MailMetaPtr GetAnsweredMail() override;
  void SelectMailbox(int64_t account, const std::string& mailbox, int64_t mail) override;
  void SelectMailboxes(const entity::Mailboxes& mailboxes) override;
  entity::Mailboxes GetTreeMailboxes() const override;
  std::string GetTreeState() const override;
  ListState GetListState() const override;
  void LoadingTop() override;
  void LoadingMore() override;
  void RefreshCurrentMailbox() override;
  void RefreshMailbox(const entity::Mailbox& mailbox) override;
  void FetchAllAccounts() override { ReceiveAll(true); }
  void OnMailsListed(int64_t account, const std::string& mailbox, const std::vector<int64_t>& mails) override;
  void ShowNewMailTips(const entity::MailMetas& mails) override;
  void SetConversationMode(bool on) override;
  void ReloadList();  // mails have come into the store that nobody has listed
  void ReloadReadView() override;
  void Clear() override;
  void OnSendingStarted() override;
  void DeleteSelectedMails() override;
  void MarkAllRead() override;
  void Undo() override;
  void ShowFindBar() override;
  void FocusSearch() override;
  bool IsSearchFocused() const override;
  bool HandleKey(const platform::KeyEvent& event) override;
  bool ClosePopups() override;
  void KeepFiles(const std::vector<std::string>& paths, bool as_attachments) override;
  ColumnWidths GetColumnWidths() const override;
  void OnWidthChanged(int pixels) override;
  void SetMaximizedLayout(bool maximized) override;
  void OnPointerAt(Point position, bool on_frame) override;

 private:
  // Its making, in this order.
  void DoInit() override;
  void InitControls();
  void InitMailList();
  void InitFolderTree();
  void InitSearch();
  void InitColumnWidths();
  void InitNotifications();
  void ShowShortcutTips();
  template <class T>
  T* Find(const char* name) const {
    return static_cast<T*>(FindSubControl(name));
  }

  // What it hears.
  void OnListCommand(const std::string& command, const std::string& value);
  void RefreshInPlace(const std::function<void(MailModel* model)>& regroup);
  void AskToEmpty(const entity::Mailbox& mailbox);
  bool ShowsMailbox(int64_t account, const std::string& mailbox) const;

  // Layout.
  enum Column { kFolderColumn, kListColumn };
  void ResizeColumn(Column column, int width);
  bool OnSplitter(Column column, const EventArgs& args);
  bool CanFilter() const;
  void ShowSelectBox(bool show);
  void ShowFilterMenu();
  void ShowUnreadControls(int count);
  bool OnBarClicked(const std::string& name);

  // Reading.
  void OnMailboxClicked(const entity::Mailbox& mailbox);
  void MakeReadView();
  void UpdateReadPane();
  void UpdateGuide();
  void OnReadMailCallback(const MailController::OpenRequest& request);
  void UpdateReadTips();

  // Receiving and sending.
  using Barrier = std::shared_ptr<void>;
  Barrier BeginReceive();  // the marks turn until the last one lets go of it. Null: they do already
  void DoListAccountAllMails(int64_t account, const Barrier& barrier, bool cloud_sync);
  void OnListFailed(const entity::AccountKey& account, const shared::ErrorPtr& error, bool cloud_sync,
                    const std::shared_ptr<bool>& told);
  void LetPlaneFly(Point from);
  void BeginSending();
  void OnSendProgress(int64_t done, int64_t total, int64_t percent);
  void OnSendFinished(const std::vector<qx::SendMailResult>& results);

  std::shared_ptr<MailController> controller_;
  std::shared_ptr<MailFolderController> folder_controller_;
  MailList* list_ = nullptr;
  MailFolderTreeView* tree_ = nullptr;
  MailReadView* read_view_ = nullptr;          // null until a mail is about to be read
  GuideView* guide_ = nullptr;                 // likewise; in its place while none is chosen
  std::optional<PageViewParams> view_params_;  // none until the page is painted
  int64_t last_shown_ms_ = 0;                  // when a mail was last chosen
  std::optional<MailPageColumns> columns_;
  Box *left_ = nullptr, *middle_ = nullptr, *right_ = nullptr;
  ColumnWidths wished_;                        // by the user; a small window has less
  std::array<LoadingState*, 2> refreshing_{};  // in each layout of the columns one
  std::array<SendingState*, 2> sending_{};
  RichEdit* search_ = nullptr;
  std::unique_ptr<MailPageSearch> searching_;

  std::unique_ptr<MailToolBar> tool_bar_;
  std::unique_ptr<UndoTipsBar> undo_tips_;
  ReadViewTips read_tips_;
  platform::WeakBinder send_error_query_;
  MailListKey::Filter filter_ = MailListKey::kAll;
  bool dragging_splitter_ = false;

  struct KeptFiles {
    std::vector<std::string> paths;
    bool as_attachments = false;
  };
  std::vector<KeptFiles> kept_files_;  // until an account is selected

  platform::Timer focus_timer_, guide_timer_;
  notify::MailNotificationDelegate mail_events_;
  notify::MailImportNotificationDelegate import_events_;
  notify::SendNotificationDelegate send_events_;
  win::ShortcutNotificationDelegate shortcut_events_;
  platform::WeakBinder weak_;
};

}  // namespace ui
