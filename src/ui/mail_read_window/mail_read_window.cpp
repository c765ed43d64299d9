/*
 * Shows one mail or a conversation in a separate window and runs its toolbar, menus and keys. The
 * mails asked for are kept in data_, while the controller's model holds what is shown now; the
 * tools work on the model, and data_ serves to recognise mails that an undo brings back.
 * InitWindow builds the view first and then loads and shows the mails, since showing needs the
 * view. Afterwards the page reports the selected mail, which decides what the buttons mean, and an
 * operation on mails elsewhere takes them out of the window or puts them back.
 */
#include "ui/mail_read_window/mail_read_window.h"

#include <algorithm>

#include "engine/fetching/external_mail_service.h"
#include "engine/listing/mail_util.h"
#include "engine/lock/shortcut_manager.h"
#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "ui/base/sys_setting.h"
#include "ui/base/window_hooks.h"
#include "ui/base/window_size_config.h"
#include "ui/folders/move_to_menu.h"
#include "ui/framework/box.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/mail_write_window/compose.h"
#include "ui/menu/menu_ex.h"
#include "ui/toast/error_tips.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/mail_windows.h"

namespace ui {
namespace {

// Only the caption of the delete button depends on this.
bool IsThrownAway(int mailbox_type) {
  return mailbox_type == entity::kDeletedItems || mailbox_type == entity::kSpam ||
         mailbox_type == entity::kAdvertisements;
}

}  // namespace

// The data must hold at least one mail, which ShowMailReadWindow sees to. The parameter is moved
// into data_ first, as members are initialised in the order of their declaration, so the other
// members must read data_ and not the parameter.
MailReadWindow::MailReadWindow(MailReadViewData data, bool whole_conversation, bool external)
    : data_(std::move(data)),
      mailbox_(data_.mails.front()->Mailbox),
      whole_conversation_(whole_conversation),
      external_(external ? ExternalMailRegistry::GetInstance()->Hold(data_.mails.front()->key()) : nullptr) {
  // Makes the observer for either direction: false takes the operation's mails out of the window,
  // for pending and deleted ones, and true brings them back after an undo.
  const auto change = [this](bool shown) {
    return [this, shown](MailOperation& operation) {
      const auto held = [&](const entity::MailMetaPtr& mail) { return operation.Holds(mail->key()); };
      if (shown) {
        // Asks data_ and not the model, because the mails in question have already been taken out
        // of the model.
        if (std::ranges::any_of(data_.mails, held)) TakeBack(operation.mails());
        return;
      }
      // The ids are gathered first and removed in one call, so the loop does not run over a list
      // that is changing.
      std::map<int64_t, std::set<int64_t>> ids;
      for (const entity::MailMetaPtr& mail : view_->GetController()->model().mails()) {
        if (held(mail)) ids[mail->account_id].insert(mail->LocalId);
      }
      view_->GetController()->RemoveShownMails(ids, true);
    };
  };
  MailOperationScheduler::GetInstance()->AddObserver(
      this, {.pending = change(false), .undone = change(true), .deleted = change(false)});
}

MailReadWindow::~MailReadWindow() {
  // The observer's functions hold a plain pointer to this window, so they must be gone before it
  // is.
  MailOperationScheduler::GetInstance()->RemoveObserver(this);
}

// Requests with the same id share one window. For account 7 a promotion list gives "7+promotion",
// a rule list with key "abc" gives "7+abc", and a conversation gives "7+" and its id. What has
// neither key nor conversation id falls back to an id of its first mail alone.
std::string MailReadWindow::MakeWindowId(const MailReadViewData& data) {
  const entity::MailMeta& first = *data.mails.front();
  const std::string account = std::to_string(first.account_id) + '+';
  const std::string conversation = qx::MailUtil::GetConversationId(first);
  if (data.session_type == kPromotionSession) return account + "promotion";
  if (data.session_type == kRuleSession && !data.key.empty()) return account + data.key;
  if (data.session_type == kConversationSession && !conversation.empty()) return account + conversation;
  return FormatMailWindowId(first);
}

void MailReadWindow::InitWindow() {
  platform::SetTitle(GetHandle(), MailReadViewHelper::MakeReadViewTitle(data_));
  CloseOnAccountEvent(data_.mails.front()->account_id);
  for (const char* name :
       {"bb_rewrite", "bb_reply", "bb_reply_all", "bb_forward", "bb_delete", "bb_move", "bb_translate", "bb_more"}) {
    FindControl(name)->AttachClick(
        [this, name = std::string(name)](const EventArgs&) { return OnToolbarClicked(name); });
  }
  shortcut_events_.OnShortcutsChanged = [this] { ShowShortcutTips(); };
  ShowShortcutTips();
  InitFrame(GetWindowSizeConfig().MailReadWindowPos);
  // The view must exist before LoadConversation, which may call ShowMails at once.
  InitView();
  LoadConversation();
}

void MailReadWindow::InitView() {
  view_ = new MailReadView;
  FindControl<Box>("cef_browser_box")->Add(view_);
  view_->Start({.external = external_ != nullptr,
                .on_key = ToWeakCallback([this](const platform::KeyEvent& event) { return OnShortcut(event); }),
                .on_mail_selected = ToWeakCallback([this](const entity::MailKey& mail, bool) {
                  // An empty key arrives here when all mails are folded; IsForAll relies on that.
                  selected_ = mail;
                  UpdateToolbar();
                }),
                .on_emptied = ToWeakCallback([this] { CloseChecker(); }),
                .on_mail_is_foreign = ToWeakCallback([this](const entity::MailKey&) { UpdateToolbar(); })});
  view_->SetFocus();  // the keys scroll
}

// Reads the rest of the conversation only if the caller wants it, the setting groups mails, the
// mail has a conversation id and it lies in the inbox or a user's folder. Otherwise the given
// mails are shown without a detour through the store.
void MailReadWindow::LoadConversation() {
  const entity::MailMetaPtr first = data_.mails.front();
  const int type = qx::MailboxUtil::GetMailboxType(first->account_id, first->Mailbox);
  const std::string conversation = qx::MailUtil::GetConversationId(*first);
  const bool loads = whole_conversation_ && GetSysSettingConfig().ApplySession && !conversation.empty() &&
                     (type == entity::kInbox || type == entity::kUserFolder);
  if (!loads) return ShowMails();
  storage::MailUtil::LoadSessionMails(
      first->account_id, conversation, ToWeakCallback([this, first](const entity::MailMetas& mails) {
        const entity::MailMetas own = qx::MailUtil::FilterConversationMails(first->account_id, first->Mailbox, mails);
        // If the filter leaves nothing, the mail that was opened is still there to show.
        if (!own.empty()) data_.mails = own;
        ShowMails();
      }));
}

// Mails with a pending operation are left out of the view but stay in data_, where an undo can
// find them. If all are pending, the window goes.
void MailReadWindow::ShowMails() {
  const entity::MailMetas mails = MailOperationScheduler::GetInstance()->FilterPendingMails(data_.mails);
  if (mails.empty()) return CloseChecker();
  view_->ShowMail({.show_at_once = true,
                   .account_id = mails.front()->account_id,
                   .mailbox_id = mailbox_,
                   .data = {.session_type = data_.session_type, .key = data_.key, .mails = mails}});
  // Read from the model and not from the local list, because the model keeps the newest first.
  // ShowMail must have filled it by now.
  selected_ = view_->GetController()->model().mails().front()->key();  // which the page opens
  UpdateToolbar();
}

// Those of this window. What has come or gone otherwise since it was opened stays so.
void MailReadWindow::TakeBack(const entity::MailMetas& undone) {
  // Compares keys and not pointers, since the same mail can come as another record.
  const auto holds = [](const entity::MailMetas& mails, const entity::MailMetaPtr& mail) {
    return std::ranges::any_of(mails, [&](const entity::MailMetaPtr& other) { return other->key() == mail->key(); });
  };
  // Starts from what is shown now, so that mails which came or went meanwhile are respected. If A
  // is left of A and B, an undo of B gives A and B again, while an undone mail that data_ does not
  // know is passed over.
  entity::MailMetas mails = view_->GetController()->model().mails();
  const size_t count = mails.size();
  for (const entity::MailMetaPtr& mail : undone) {
    if (holds(data_.mails, mail) && !holds(mails, mail)) mails.push_back(mail);
  }
  // Without a new mail the page is not loaded again, and the reader keeps the place.
  if (mails.size() == count) return;
  data_.mails = std::move(mails);
  ShowMails();
}

// The view drops mails that have gone.
void MailReadWindow::CloseChecker() {
  // The model is looked at when the timer fires and not now, so mails that are shown again in
  // between keep the window open.
  close_timer_.Start(1, [this] {
    if (view_->GetController()->model().empty()) Close(1);
  });
}

// The tools. With all mails folded they are for all of them.

bool MailReadWindow::IsForAll() const {
  // Three mails and no selection give true. A single mail gives false even without a selection, so
  // its tools stay those of one mail.
  return selected_ == entity::MailKey() && view_->GetController()->model().mails().size() > 1;
}

// The selected mail wins. With none selected it is the newest one in the folder the window was
// opened from, so that a later answer of the user in another folder does not decide what the tools
// do. Only if none lies there is it the newest of all.
entity::MailMetaPtr MailReadWindow::GetMail() const {
  const MailReadViewModel& model = view_->GetController()->model();
  const entity::MailMetaPtr selected = model.FindMail(selected_);
  if (selected || model.empty()) return selected;
  const auto is_here = [this](const entity::MailMetaPtr& mail) { return mail->Mailbox == mailbox_; };
  const auto here = std::ranges::find_if(model.mails(), is_here);
  return here != model.mails().end() ? *here : model.mails().front();
}

void MailReadWindow::UpdateToolbar() {
  const entity::MailMetaPtr mail = GetMail();
  // With no mail left the buttons stay as they are.
  if (!mail) return;
  const int type = qx::MailboxUtil::GetMailboxType(mail->account_id, mail->Mailbox);
  // Drafts and mails in the outbox have not gone out yet, so there is nothing to answer. Sent
  // mails do not count as own here: they can be both rewritten and answered.
  const bool own = type == entity::kDrafts || type == entity::kOutbox, can_answer = !own;
  bool reply = false, reply_all = false;
  CheckReplyAllAvailable(*mail, &reply, &reply_all);
  // Visibility is more than looks: the keys for answering and deleting and the "more" menu ask
  // these buttons whether a command applies. A mail opened from a file lies in no folder, hence no
  // rewriting, deleting or moving.
  const std::pair<const char*, bool> buttons[] = {
      {"bb_rewrite", !external_ && !IsForAll() && (own || type == entity::kSent)},
      {"bb_reply", can_answer},
      {"bb_reply_all", can_answer && reply_all},
      {"bb_forward", can_answer},
      {"bb_delete", !external_},
      {"bb_move", !external_ && !own && !GetMoveTargetMailboxes(mail->account_id).empty()},
      {"bb_translate", can_answer && !IsForAll() && view_->GetController()->IsForeign(mail->key())},
      {"bb_more", !own && !IsForAll()}};
  for (const auto& [name, visible] : buttons) FindControl(name)->SetVisible(visible);
  FindControl<Button>("bb_delete")
      ->SetTextId(IsForAll()           ? "STRID_MAIL_DELETE_ALL"
                  : IsThrownAway(type) ? "STRID_MAIL_DELETE_EX"
                                       : "STRID_MAIL_DELETE");
}

void MailReadWindow::ShowShortcutTips() {
  constexpr std::tuple<const char*, const char*, int> kTips[] = {
      {"bb_reply", "TIPID_MAIL_REPLY", qx::kShortcutReply},
      {"bb_reply_all", "TIPID_MAIL_REPLY_ALL", qx::kShortcutReplyAll},
      {"bb_forward", "TIPID_MAIL_FORWARD", qx::kShortcutForward}};
  for (const auto& [name, text_id, shortcut] : kTips) {
    const std::string keys = qx::ShortcutManager::GetInstance()->GetHotkeyText(shortcut);
    // The brackets appear only if a key is set: with "Ctrl+R" the tip ends in "（Ctrl+R）", without
    // one it is the bare text.
    FindControl(name)->SetToolTipText(GetStringById(text_id) + (keys.empty() ? "" : "（" + keys + "）"));
  }
}

bool MailReadWindow::OnToolbarClicked(const std::string& name) {
  const entity::MailMetaPtr mail = GetMail();
  if (!mail) return true;
  if (name == "bb_rewrite") {
    // The folder decides how the editor opens: a sent mail through ReEditMail, a draft or a mail
    // in the outbox through EditMail.
    const bool was_sent = qx::MailboxUtil::GetMailboxType(mail->account_id, mail->Mailbox) == entity::kSent;
    was_sent ? ReEditMail(mail->key()) : EditMail(mail->key());
    Close(1);
  } else if (name == "bb_reply" || name == "bb_reply_all" || name == "bb_forward") {
    AnswerMail(name == "bb_reply"       ? MailWriteType::Reply
               : name == "bb_reply_all" ? MailWriteType::ReplyAll
                                        : MailWriteType::Forward);
  } else if (name == "bb_delete") {
    DeleteMails();
  } else if (name == "bb_move") {
    ShowMoveMenu();
  } else if (name == "bb_translate") {
    qx::Statistics::IncreaseCount("op_mail_trans_toolbar_clicked_count");
    ShowMailTranslationWindow(mail, external_ != nullptr);
  } else if (name == "bb_more") {
    ShowMoreMenu();
  }
  return true;
}

// The answer takes the place of this window.
void MailReadWindow::AnswerMail(MailWriteType type) {
  // Indexed by the value of the type, so Reply, ReplyAll and Forward must be 1, 2 and 3; the empty
  // first entry stands for the value 0.
  constexpr const char* kEvents[] = {"", "op_readmail_reply", "op_readmail_reply_all", "op_readmail_forward"};
  const entity::MailMetaPtr mail = GetMail();
  if (!mail) return;
  qx::Statistics::IncreaseCount(kEvents[static_cast<int>(type)]);
  // The qualifier picks the free function; without it the name would mean this method.
  ui::AnswerMail(mail->key(), type);
  Close(1);
}

void MailReadWindow::DeleteMails() {
  qx::Statistics::IncreaseCount("op_readmail_delete");
  const entity::MailMetaPtr mail = GetMail();
  // One mail is deleted directly through the menu handler. With all folded, every shown mail is
  // handed over, and the kind of list tells the handler which confirmation is meant.
  if (!IsForAll()) return MailMenuHandler::DeleteMails(GetHandle(), MailMenuHandler::kReadWindowMenu, {mail});
  MailMenuHandler::ConfirmDeleteAll(GetHandle(), view_->GetController()->model().mails(),
                                    data_.session_type == kPromotionSession ? MailMenuHandler::kDeletePromotion
                                    : data_.session_type == kRuleSession    ? MailMenuHandler::kDeleteAggregation
                                                                            : MailMenuHandler::kDeleteConversation);
}

void MailReadWindow::ShowMenu(const MenuItems& items, const char* button) {
  auto* const menu = new MenuEx;
  if (!menu->Show(items, GetMenuPlace(button))) return;
  // The mail is fixed when the menu opens, so a selection that changes meanwhile does not redirect
  // a command for one mail. Whether the command is for all is asked only when it is chosen.
  const auto run = [this, mail = GetMail()](const MailMenuHandler::Command& command) {
    if (IsForAll()) {
      // Those that lie elsewhere, such as the user's own answers, stay there.
      entity::MailMetas mails = view_->GetController()->model().mails();
      std::erase_if(mails, [&](const entity::MailMetaPtr& other) { return other->Mailbox != mail->Mailbox; });
      MailMenuHandler::OnMenuMultiCallback(GetHandle(), {{kMailRow, mails}},
                                           cache::GetMailboxById(mail->account_id, mail->Mailbox),
                                           MailMenuHandler::kReadWindowMenu, command);
    } else if (!MailMenuHandler::OnMenuSingleCallback(GetHandle(), mail, MailMenuHandler::kReadWindowMenu, command)) {
      // What the handler does not take is a command for the page itself.
      view_->GetController()->RunPageCommand(mail, command);
    }
  };
  // The weak callback keeps a late choice from reaching a window that is gone.
  menu->SetCallback(MailMenuHandler::ToMenuCallback(ToWeakCallback(run)));
  menu->SetShowCallback(MailMenuHandler::DecorateSenderItems);
  menu->AdjustPosition();
}

void MailReadWindow::ShowMoveMenu() {
  // Not checked for null: OnToolbarClicked opens this menu only when there is a mail.
  const entity::MailMetaPtr mail = GetMail();
  const bool sent = qx::MailboxUtil::GetMailboxType(mail->account_id, mail->Mailbox) == entity::kSent;
  MenuItems items;
  AddMoveToMenuItem(GetMoveTargetMailboxes(mail->account_id), &items, mail->Mailbox);
  // Moving all mails of a sender needs one sender who is not the user, and an account without
  // rules of its own.
  if (!sent && !IsForAll() && !entity::TraitsOf(mail->account_kind).has_own_rules) {
    MailMenuHandler::AddSenderItem(&items, mail, MailMenuHandler::kMoveAllOfSender);
  }
  ShowMenu(items, "bb_move");
}

void MailReadWindow::ShowMoreMenu() {
  const entity::MailMetaPtr mail = GetMail();
  // The commands below are for mails in folders, so a mail from a file gets the controller's menu
  // instead.
  if (external_) return view_->GetController()->ShowMailMenu(mail, GetMenuPlace("bb_more"));
  MenuItems items;
  MailMenuHandler::AddItem(&items, MailMenuHandler::kExportAsAttachment);
  MailMenuHandler::AddToolItems(&items, mail, true);
  // Translation is offered in one place at a time: a visible button takes it out of the menu.
  if (FindControl("bb_translate")->IsVisible()) MailMenuHandler::RemoveItem(&items, MailMenuHandler::kTranslate);
  ShowMenu(items, "bb_more");
}

Point MailReadWindow::GetMenuPlace(const char* button) const {
  const Rect place = FindControl(button)->GetPos();
  // Just below the button, on its left edge: a button with left 40 and bottom 30 gives the window
  // point 40, 32, which is then turned into screen coordinates.
  return platform::ToScreen(GetHandle(), {place.left, place.bottom + 2});
}

// Keys.

bool MailReadWindow::RunShortcut(int shortcut) {
  constexpr std::tuple<int, const char*, MailWriteType> kAnswers[] = {
      {qx::kShortcutReply, "bb_reply", MailWriteType::Reply},
      {qx::kShortcutReplyAll, "bb_reply_all", MailWriteType::ReplyAll},
      {qx::kShortcutForward, "bb_forward", MailWriteType::Forward}};
  for (const auto& [known, button, type] : kAnswers) {
    // A hidden button disables its key as well. The loop then runs out and the key is reported as
    // not handled.
    if (shortcut != known || !FindControl(button)->IsVisible()) continue;
    AnswerMail(type);
    return true;
  }
  // The undo key counts as handled whether or not there was something to undo.
  if (shortcut == qx::kShortcutUndo) UndoByKey(GetHandle());
  return shortcut == qx::kShortcutUndo;
}

bool MailReadWindow::DeleteByKey() {
  if (!FindControl("bb_delete")->IsVisible()) return false;
  DeleteMails();
  return true;
}

void MailReadWindow::OnClose() {
  // State and place are read from the window handle, so this comes before the base class closes
  // the window.
  ChangeWindowSizeConfig([this](config::WindowSizeConfigValue* sizes) {
    sizes->MailReadWindowMaximize = platform::GetState(GetHandle()) == platform::WindowState::kMaximized;
    StorePlace(*this, &sizes->MailReadWindowPos);
  });
  WindowEx::OnClose();
}

WindowEx* ShowMailReadWindow(MailReadViewData data, bool whole_conversation, bool external) {
  if (data.mails.empty()) return nullptr;
  // The id is made before the lambda moves the data away. The lambda holds references to the
  // parameters, so it may run only during this call.
  const std::string id = MailReadWindow::MakeWindowId(data);
  return ShowWindowOnce("MailReadWindow", id, GetWindowSizeConfig().MailReadWindowMaximize,
                        [&] { return new MailReadWindow(std::move(data), whole_conversation, external); });
}

WindowEx* ShowMailReadWindow(const entity::MailMetaPtr& mail, bool whole_conversation, bool external) {
  if (!mail) return nullptr;
  return ShowMailReadWindow({.session_type = kConversationSession, .mails = {mail}}, whole_conversation, external);
}

void OpenMailFile(int64_t account, const std::string& path) {
  const auto read = [path](int64_t reader) {
    // A file gives a single mail with no folder around it, hence no conversation and external set.
    qx::ParseExternalMail(reader, path, [](const entity::MailPtr& mail) {
      if (!mail) return ShowErrorTips(false, "STRID_MAIN_FILE_UNREADABLE");
      ShowMailReadWindow(mail->meta, false, true);
    });
  };
  const auto& open_data_file = GetWindowHooks().open_data_file;
  // A hook, if there is one, gets the reading function and decides when and for which account it
  // runs; otherwise the given account reads at once.
  open_data_file ? open_data_file(account, path, read) : read(account);
}

}  // namespace ui
