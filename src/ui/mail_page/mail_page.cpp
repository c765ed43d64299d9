/*
 * Builds the mail tab from its XML layout, makes the list, folder tree, tool bar, search and
 * column logic, and joins them with callbacks. The steps of DoInit depend on their order: the
 * widgets are looked up first, the folder tree is linked to a list that must exist, and search and
 * column widths use what the tree step has made. User actions then travel from the views through
 * these callbacks to the controllers, while client events come in through the delegates filled
 * last. Events that change how rows are grouped go through RefreshInPlace, which keeps selection
 * and scroll position.
 */
#include "ui/mail_page/mail_page.h"

#include <algorithm>
#include <charconv>
#include <map>

#include "engine/listing/mail_list_service.h"
#include "engine/lock/shortcut_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "platform/window/screen.h"
#include "ui/base/sys_setting.h"
#include "ui/base/window_size_config.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_page/list_tips.h"
#include "ui/mail_page/mail_folder_controller.h"
#include "ui/mail_page/mail_folder_tree_view.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_page/mail_page_search.h"
#include "ui/sending/sending_state.h"
#include "ui/utils/loading_state.h"

namespace ui {

MailPage::MailPage() {
  ReSetLayout(std::make_unique<HLayout>());
}

// Defined here because the header only forward-declares some types held by unique_ptr, and these
// must be complete where they are destroyed.
MailPage::~MailPage() = default;

void MailPage::DoInit() {
  // Find casts without checking, so the elements later looked up as LoadingState or SendingState
  // have to be made as exactly these classes here. Other element names get null.
  BuildBoxFromXmlCached(this, "main_window/mail_page.xml", [](const std::string& element) -> Control* {
    if (element == "LoadingState") return new LoadingState;
    return element == "SendingState" ? new SendingState : nullptr;
  });
  InitControls();
  InitMailList();
  InitFolderTree();
  GetWindow()->SetAcceptsDrops(true);  // mail files, by both
  InitSearch();
  InitColumnWidths();
  InitNotifications();
}

void MailPage::InitControls() {
  left_ = Find<Box>("mail_left");
  middle_ = Find<Box>("mail_middle");
  right_ = Find<Box>("mail_right");
  search_ = Find<RichEdit>("re_search_mail");
  undo_tips_ = std::make_unique<UndoTipsBar>(Find<Box>("mail_top_tips_box"));
  read_tips_.Init(Find<Box>("box_readview_tips"));
  // The order in both arrays matters: the calls below style index 0 and index 1 differently, and
  // only the first sending mark drives the taskbar progress.
  refreshing_ = {Find<LoadingState>("mf_refresh"), Find<LoadingState>("ml_refresh")};
  sending_ = {Find<SendingState>("mf_sending"), Find<SendingState>("ml_sending")};
  refreshing_[0]->SetStyle(LoadingState::kOnRail);
  refreshing_[0]->SetIconSet(true);
  refreshing_[1]->SetStyle(LoadingState::kGray);
  refreshing_[1]->SetIconSet(false);
  sending_[0]->SetSuccessImage(false);
  sending_[1]->SetSuccessImage(true);
  sending_[0]->EnableTaskbarProgress();
  for (SendingState* sending : sending_) {
    // Whichever mark finishes first clears both, so the one in the other column layout does not
    // keep showing a send that is over.
    sending->SetSuccessFinishedCallback([this] {
      for (SendingState* each : sending_) each->Clear();
    });
  }

  for (Box* bar : {Find<Box>("mailbox_bar"), Find<Box>("mail_list_top_view"), Find<Box>("mail_list_bar")}) {
    // Clicks bubble up from the buttons to their bar, so one handler serves all three bars and
    // tells buttons apart by the sender's name. Renaming a button in the XML therefore changes
    // what OnBarClicked receives.
    bar->AttachBubbledEvent(kEventClick,
                            [this](const EventArgs& args) { return OnBarClicked(args.sender->GetName()); });
  }
  const std::pair<const char*, Column> splitters[] = {{"split_mailbox", kFolderColumn}, {"split_cef", kListColumn}};
  for (const auto& [name, column] : splitters) {
    FindSubControl(name)->AttachAllEvents([this, column](const EventArgs& args) { return OnSplitter(column, args); });
  }
}

void MailPage::InitMailList() {
  list_ = new MailList;
  Box* const box = Find<Box>("mail_list_box");
  box->Add(list_);
  controller_ = std::make_shared<MailController>(list_, std::make_shared<MailModel>());
  controller_->SetTipsContainers(box, Find<Box>("box_empty"));
  controller_->SetOpenMailsCallback(
      [this](const MailController::OpenRequest& request) { OnReadMailCallback(request); });
  controller_->SetCommandCallback(
      [this](const std::string& command, const std::string& value) { OnListCommand(command, value); });
  tool_bar_ = std::make_unique<MailToolBar>(Find<Box>("mail_preview_bar"), list_, controller_);
  list_->SetController(controller_);
  // A changed selection only refreshes the buttons; the reading pane follows the separate event
  // below, when the selection is replaced.
  list_->SetOnSelectionChanged([this] { tool_bar_->Update(); });
  list_->SetOnSelectionReplaced([this] { UpdateReadPane(); });
  // The setting is read at each click, not stored here. The handler uses columns_, which is empty
  // until InitFolderTree has run.
  list_->SetOnItemClicked([this] {
    if (columns_->IsExpanded() && !GetSysSettingConfig().FixedThreeColumn) columns_->CollapseFolderColumn();
  });
  controller_->BindCallbacks();
  list_->Init();
  list_->BindNotifications();
  list_->AttachEvent(kEventScrollChange, [this](const EventArgs&) {
    // True once the bottom is reached: with a range of 1200, position 1200 loads more and 1199
    // does not. A list too short to scroll has 0 for both and counts as being at the bottom.
    if (list_->GetScrollPos().height >= list_->GetScrollRange().height) controller_->LoadingMore(true);
    controller_->MarkNewMailsSeen();
    return true;
  });
}

void MailPage::InitFolderTree() {
  tree_ = new MailFolderTreeView;
  Find<Box>("mail_folder_list_box")->Add(tree_);
  folder_controller_ = std::make_shared<MailFolderController>(tree_, std::make_shared<MailFolderModel>());
  folder_controller_->SetMailboxSelectedCallback([this](const entity::Mailbox& mailbox) { ShowMailbox(mailbox); });
  folder_controller_->SetMailboxClickedCallback([this](const entity::Mailbox& mailbox) { OnMailboxClicked(mailbox); });
  tree_->SetController(folder_controller_);
  tree_->SetFolderCommands(
      {.receive_account = [this](const entity::Mailbox& mailbox) { ReceiveAccount(mailbox.account_id); },
       .mark_all_read = [this](const entity::Mailbox& mailbox) { controller_->MarkAllRead(mailbox); },
       .empty = [this](const entity::Mailbox& mailbox) { AskToEmpty(mailbox); }});
  list_->SetFolderTree(tree_);
  tree_->SetMailList(list_);
  // The columns get a function instead of a value, so each time they ask they see the list key and
  // filter state of that moment.
  columns_.emplace(this, [this] {
    const MailListKey& key = controller_->GetListKey();
    return MailPageColumns::Selection{key.mode == MailListKey::kSearch, key.mailbox, CanFilter()};
  });
  // Comes last, so that the callbacks, the list and columns_ are in place for whatever the tree
  // triggers while it starts.
  tree_->Init();
}

void MailPage::InitSearch() {
  searching_ = std::make_unique<MailPageSearch>(
      this, tree_, controller_,
      MailPageSearch::Callbacks{.list_shown =
                                    [this] {
                                      // Search results replace the folder's list, so what belonged
                                      // to that list goes: the tool bar's mails and the filter,
                                      // which returns to kAll.
                                      tool_bar_->Forget();
                                      filter_ = MailListKey::kAll;
                                      ShowSelectBox(true);
                                      columns_->ShowAccountHeader({.is_search = true});
                                    },
                                .left = [this](const entity::Mailbox& mailbox) { ShowMailbox(mailbox); },
                                .focus_list =
                                    [this] {
                                      const WindowId window = GetWindow()->GetHandle();
                                      // Results may arrive while the user works in another window;
                                      // the list then leaves the focus alone.
                                      if (platform::GetActiveWindow() == window) list_->SetFocus();
                                    }});
}

void MailPage::InitColumnWidths() {
  const config::WindowSizeConfigValue sizes = GetWindowSizeConfig();
  constexpr int kFolders = 230, kList = 310;
  // A stored width of 0 or less means none was saved and gives the default; others are raised to a
  // minimum. For the folders, 0 gives 230, 150 gives 190 and 400 stays 400.
  wished_ = {sizes.MainWindowMailboxWidth > 0 ? std::max(sizes.MainWindowMailboxWidth, 190) : kFolders,
             sizes.MainWindowMailListWidth > 0 ? std::max(sizes.MainWindowMailListWidth, 220) : kList};
  left_->SetFixedWidth(wished_.folders);
  middle_->SetFixedWidth(wished_.list);
  right_->AttachResize([this](const EventArgs& args) {
    if (args.sender == right_) OnWidthChanged(0);  // a small window opens without a change of its width
    return true;
  });
  auto* const pin = Find<CheckBox>("ckb_pin");
  const bool fixed = GetSysSettingConfig().FixedThreeColumn;
  // Set before the handlers below are attached, so restoring the saved state cannot run them;
  // columns_ is therefore told directly.
  pin->Selected(fixed);
  columns_->SetFixedThreeColumn(fixed);
  for (const EventType type : {kEventSelect, kEventUnSelect}) {
    pin->AttachEvent(type, [this, type](const EventArgs&) {
      columns_->SetFixedThreeColumn(type == kEventSelect);
      return true;
    });
  }
}

// What it hears.

void MailPage::InitNotifications() {
  // Mails that nobody has shown yet are in no cache: they are taken from here.
  mail_events_.OnMailsUpdated = std::bind_front(&MailController::OnNewMails, controller_.get());
  mail_events_.OnMailMetaChanged = [this](const entity::MailMetaPtr& mail) { tool_bar_->OnMailsChanged({mail}); };
  mail_events_.OnMailMetasChanged = [this](const entity::MailMetas& mails) { tool_bar_->OnMailsChanged(mails); };
  // Matters only if exactly one row is selected and it holds this mail; with several selected,
  // nothing is updated.
  mail_events_.OnMailPending = [this](const entity::MailKey& mail) {
    const MailSelection& selection = GetSelection();
    const entity::MailMetaPtr selected = selection.count == 1 ? selection.first() : nullptr;
    if (!selected || selected->key() != mail) return;
    tool_bar_->Update();
    UpdateReadTips();
  };
  mail_events_.OnUnreadCountChanged = [this](const entity::Mailbox& mailbox, int count) {
    const bool own = mailbox.Type == entity::kDrafts || mailbox.Type == entity::kOutbox;
    if (!own && ShowsMailbox(mailbox.account_id, mailbox.Id)) ShowUnreadControls(count);
  };
  // Account 0 stands for every account. The lambda is local, so the handler that uses it below
  // captures a copy.
  const auto is_inbox_of = [this](int64_t account) {
    const MailListKey& key = controller_->GetListKey();
    return key.mode == MailListKey::kMailbox && key.mailbox.Type == entity::kInbox &&
           (account == 0 || key.mailbox.account_id == account);
  };
  // Unlike promotions, which concern only the inbox, rules regroup whichever folder of the account
  // is shown.
  mail_events_.OnMailManageRulesChanged = [this](int64_t account) {
    const MailListKey& key = controller_->GetListKey();
    if (key.mode == MailListKey::kMailbox && key.mailbox.account_id == account) {
      RefreshInPlace([](MailModel* model) { model->RegroupByRules(); });
    }
  };
  mail_events_.OnPromotionListChanged = [this, is_inbox_of](int64_t account) {
    const bool switched = account == 0;  // on or off: what was gathered is to be parted again
    if (is_inbox_of(account)) RefreshInPlace([=](MailModel* model) { model->RegroupPromotions(switched); });
  };
  // Only the mailbox is named here, not the new mails, so they have to be listed. A mailbox the
  // cache does not know comes back with an empty Id and is passed over.
  import_events_.OnMailUploaded = [](const entity::AccountMeta& account, const std::string& mailbox) {
    const entity::Mailbox found = cache::GetMailboxById(account.id, mailbox);
    if (!found.Id.empty()) qx::ListNewMails(found, {}, qx::kAllMails, 2, {});
  };
  import_events_.OnMailImported = [this](const entity::AccountMeta& account, const std::string& mailbox,
                                         const entity::MailMetas& mails) {
    qx::MailboxUtil::GetMailboxUnreads(cache::GetMailboxById(account.id, mailbox));
    controller_->OnNewMails(account.id, mails);
  };
  send_events_.OnSendProgress = [this](int64_t done, int64_t total, int64_t percent) {
    OnSendProgress(done, total, percent);
  };
  send_events_.OnSendReport = [this](const std::vector<qx::SendMailResult>& results) { OnSendFinished(results); };
  shortcut_events_.OnShortcutsChanged = [this] { ShowShortcutTips(); };
  // The event reports only later changes, so the first texts are set here.
  ShowShortcutTips();
}

void MailPage::ShowShortcutTips() {
  const auto make_text = [](const char* text_id, int shortcut) {
    // A shortcut without keys leaves the text bare; otherwise the keys follow in full-width
    // brackets, as in "Write（Ctrl+N）".
    const std::string keys = qx::ShortcutManager::GetInstance()->GetHotkeyText(shortcut);
    return GetStringById(text_id) + (keys.empty() ? "" : "（" + keys + "）");
  };
  FindSubControl("mf_write")->SetToolTipText(make_text("TOOLTIP_MAIN_WRITE", qx::kShortcutWriteMail));
  for (LoadingState* refresh : refreshing_) {
    refresh->SetTooltip(make_text("TOOLTIP_MAIN_RECEIVE", qx::kShortcutRecvMail));
  }
}

bool MailPage::ShowsMailbox(int64_t account, const std::string& mailbox) const {
  // During a search this is false even for the mailbox the key still names. The account is
  // compared as well, so an equal Id under another account does not match.
  const MailListKey& key = controller_->GetListKey();
  return key.mode == MailListKey::kMailbox && key.mailbox.account_id == account && key.mailbox.Id == mailbox;
}

void MailPage::OnListCommand(const std::string& command, const std::string& value) {
  if (command == "ShowSelect" || command == "HideSelect") {
    ShowSelectBox(command == "ShowSelect");
  } else if (command == "ListShown") {
    UpdateGuide();
  } else {
    int number = 0;
    // Text that is empty or does not start with a number leaves 0, as does one too large for an
    // int; "12" gives 12.
    std::from_chars(value.data(), value.data() + value.size(), number);
    if (command == "ActSearchUnread") ShowUnreadControls(number);
    if (command == "ShowSearchServer") searching_->SetServerSearchState(number);
    if (command == "ShowIndexing") searching_->ShowIndexing(number != 0);
  }
}

// The user goes on looking at the same mails.
void MailPage::RefreshInPlace(const std::function<void(MailModel* model)>& regroup) {
  MailModel* const model = controller_->GetModel().get();
  if (model->GetCount() == 0) return;
  // Selection and anchor are taken before regrouping, because the rows they refer to may be gone
  // afterwards.
  const MailInfos selected = list_->GetSelectedRows();
  const MailList::Anchor anchor = list_->GetScrollAnchor();
  // Starts as all mails inside collective rows; after regrouping, those without a plain row of
  // their own are removed. If a row held mails 1, 2 and 3 and only 3 is still collected, 1 and 2
  // remain.
  std::vector<cache::MailId> parted;
  for (const MailInfoPtr& row : model->GetRows()) {
    if (row->type != kMailRow) std::ranges::copy(row->GetMailIds(), std::back_inserter(parted));
  }
  regroup(model);
  std::erase_if(parted, [&](const cache::MailId& mail) {
    const MailInfoPtr row = model->FindRow(mail);
    return !row || row->type != kMailRow;
  });
  // The order counts: the selection is put on the new rows, the list is refreshed with them, and
  // only then can the anchor be found again.
  controller_->RestoreSelection(selected);
  list_->Refresh();
  list_->RestoreScrollAnchor(anchor);
  const MailInfos& rows = list_->GetSelectedRows();
  // One collective row was selected before and one row is now; if that is a plain mail, the pane
  // has to change. In other cases it is left as it is.
  const bool has_left = selected.size() == 1 && rows.size() == 1 && selected.front()->type != kMailRow;
  if (has_left && rows.front()->type == kMailRow) UpdateReadPane();  // it is no longer read as part of a collection
  // The user's answers to them lie in another folder, and were in no row.
  if (!parted.empty() && controller_->IsConversationMode()) controller_->MergeConversations(model->GetMetas(parted));
  // Regrouping can leave fewer rows than before, so the list may now need more mails.
  controller_->CheckLoadMore();
  if (!model->unlisted().empty()) controller_->CountRows();
}

}  // namespace ui
