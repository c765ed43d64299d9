/*
 * Chooses the buttons above the mail list for what is selected and fits them into the width of the
 * bar. Update reads the selection from the list, and one of the Show methods picks the buttons by
 * the kind of selection and the folder. They all hand over to SetButtons, which notes the wanted
 * buttons and has Layout run a moment later; Layout orders them and moves what does not fit into
 * the overflow. Two timers shape this: one empties the bar if no buttons are set in time, the
 * other gathers changes into one layout.
 */
#include "ui/mail_page/mail_tool_bar.h"

#include <algorithm>

#include "engine/lock/shortcut_manager.h"
#include "engine/usage/statistics.h"
#include "entity/send_state.h"
#include "model/cache/pending_mail_set.h"
#include "model/lookup/mailbox_cache_util.h"
#include "ui/base/sys_setting.h"
#include "ui/folders/move_to_menu.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

// GetButton uses a ToolButton as the index, so the names must stand in the order of that
// enumeration.
constexpr const char* kButtons[] = {"bb_read",    "bb_resend", "bb_rewrite", "bb_reply",     "bb_reply_all",
                                    "bb_forward", "bb_delete", "bb_move",    "bb_translate", "bb_more"};

// Deleting from there is for ever.
bool IsThrownAway(int type) {
  return type == entity::kDeletedItems || type == entity::kSpam || type == entity::kAdvertisements ||
         type == entity::kOutbox;
}

bool HasMoveTargets(int64_t account) {
  return !GetMoveTargetMailboxes(account).empty();
}

}  // namespace

MailToolBar::MailToolBar(Box* bar, MailList* list, std::shared_ptr<MailController> controller)
    : bar_(bar), list_(list), controller_(std::move(controller)) {
  bar_->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) { return OnClicked(args.sender->GetName()); });
  bar_->AttachResize([this](const EventArgs& args) {
    // Layout changes the children, so a resize counts just when it is the bar's own. The timer
    // lets the resize finish before anything is arranged.
    if (args.sender == bar_) layout_.Start(0, [this] { Layout(); });
    return true;
  });
  shortcut_events_.OnShortcutsChanged = [this] { ShowShortcutTips(); };
  ShowShortcutTips();
}

Control* MailToolBar::GetButton(ToolButton button) const {
  return bar_->FindSubControl(kButtons[button]);
}

void MailToolBar::ShowShortcutTips() {
  constexpr std::tuple<ToolButton, const char*, int> kTips[] = {
      {kReply, "TIPID_MAIL_REPLY", qx::kShortcutReply},
      {kReplyAll, "TIPID_MAIL_REPLY_ALL", qx::kShortcutReplyAll},
      {kForward, "TIPID_MAIL_FORWARD", qx::kShortcutForward}};
  for (const auto& [button, text_id, shortcut] : kTips) {
    const std::string keys = qx::ShortcutManager::GetInstance()->GetHotkeyText(shortcut);
    // The keys are put in brackets behind the text; a command without a shortcut shows the text
    // alone.
    GetButton(button)->SetToolTipText(GetStringById(text_id) + (keys.empty() ? "" : "（" + keys + "）"));
  }
}

// The selection.

entity::MailMetaPtr MailSelection::first() const {
  // A mail read on its own goes before the rows. Otherwise it is the first mail of the first row
  // that the model knows, and just if there is none are the mails of all rows fetched, which costs
  // more. The model is there whenever rows are, as ReadSelection sets both together.
  if (single || rows.empty()) return single;
  const std::vector<cache::MailId> ids = rows.front()->GetMailIds();
  const entity::MailMetas known = model->GetMetas(ids);
  if (!known.empty()) return known.front();
  const entity::MailMetas others = rows.size() > 1 ? mails() : entity::MailMetas();
  return others.empty() ? nullptr : others.front();
}

entity::MailMetas MailSelection::mails(RowPart part) const {
  std::vector<cache::MailId> ids;
  ids.reserve(rows.size());
  for (const MailInfoPtr& row : rows) row->AppendMailIds(&ids, part);
  // Before the first selection is read there may be no model; the result is empty then.
  return model ? model->GetMetas(ids) : entity::MailMetas();
}

entity::MailMetas MailSelection::GetNewestMails(size_t most) const {
  // The limit counts rows, not mails. Of 500 selected rows with a limit of 10, the 10 newest are
  // picked without sorting or copying the rest, but a conversation among them can add several
  // mails.
  MailInfos newest(std::min(most, rows.size()));
  std::ranges::partial_sort_copy(rows, newest,
                                 [](const MailInfoPtr& a, const MailInfoPtr& b) { return a->time > b->time; });
  std::vector<cache::MailId> ids;
  for (const MailInfoPtr& row : newest) row->AppendMailIds(&ids, RowPart::kHere);  // as they are counted
  entity::MailMetas mails = model ? model->GetMetas(ids) : entity::MailMetas();
  // The rows were picked with the newest first; the mails go out with the oldest first.
  std::ranges::stable_sort(mails, {}, &entity::MailMeta::ReceivedDate);
  return mails;
}

MailReadViewData GetReadViewData(const MailSelection& selection) {
  constexpr size_t kPile = 10;
  // The selection type is passed on below as the session type without conversion, so the values of
  // both enumerations have to agree.
  static_assert(int{kMailRow} == kConversationSession && int{kSeveralRows} == kSelectionSession);
  const bool several = selection.type == kSeveralRows;
  return {.session_type = selection.type,
          .key = selection.key,
          .mails = several ? selection.GetNewestMails(kPile) : selection.mails(),
          .selected = selection.count,
          .is_counted = selection.count > 0};
}

void MailToolBar::ReadSelection() {
  const MailInfos& rows = list_->GetSelectedRows();
  // Both are taken out before anything else, since a new selection drops them. They come back at
  // the end if a single row is selected and contains them; with several rows they stay empty.
  const entity::MailMetaPtr single = std::exchange(selection_.single, nullptr);
  const entity::MailMetaPtr shown = std::exchange(selection_.shown, nullptr);
  const std::shared_ptr<const WholeList> whole = controller_->GetWholeSelection();
  const bool same_rows = rows.size() > 1 && selection_.rows == rows;  // a copy of very many takes long
  // The same rows as before, and no whole list then or now: type and count still hold. If a whole
  // list has just been given up, they must be worked out again even for the same rows.
  if (same_rows && !whole && !selection_.is_whole) return;
  if (!same_rows) selection_ = {.model = controller_->GetModel(), .rows = rows};
  selection_.is_whole = whole != nullptr;
  // For a whole list the controller knows the number; the rows at hand are not counted.
  if (whole) {
    selection_.type = kSeveralRows;
    selection_.count = whole->CountHere();
    return;
  }
  selection_.count = 0;
  // A row without children counts as 1. A conversation of 5 mails, 3 of them here, counts 5 when
  // selected alone, but together with one plain mail the sum is 3 + 1 = 4.
  for (const MailInfoPtr& row : rows) {  // of several rows so many as deleting them would take
    selection_.count += !row->children     ? 1
                        : rows.size() == 1 ? row->children->size()
                                           : std::ranges::count(*row->children, true, &MailInfo::is_here);
  }
  if (rows.size() > 1) {
    selection_.type = kSeveralRows;
  } else if (!rows.empty()) {
    selection_.type = rows.front()->type;
    selection_.key = rows.front()->key;
    // What is read goes on being read while it belongs to the selection.
    if (single && rows.front()->Contains(single->key())) selection_.single = single;
    if (shown && rows.front()->Contains(shown->key())) selection_.shown = shown;
  }
}

// A bar without buttons stays a moment longer: mostly the next mail brings the same ones.
void MailToolBar::Update() {
  constexpr int64_t kResetMs = 200;
  // Facts still being read belong to the selection before and must not set its buttons now.
  button_facts_.Cancel();
  // Started before the buttons are chosen, because SetButtons stops it. Whatever returns without
  // setting any, such as an invalid selection, leaves it running, and the bar is emptied after 200
  // ms.
  reset_.Start(kResetMs, [this] { SetButtons({}, kDeleteIntoTrash); });
  ReadSelection();
  if (!selection_.IsValid()) return;
  // A mail read on its own inside a conversation gets the buttons of a single mail, too.
  if (selection_.count == 1 || selection_.single) {
    ShowSingleMail(selection_.first());
  } else if (selection_.type == kSeveralRows) {
    ShowSeveralMails();
  } else if (selection_.type == kPromotionCollection) {
    ToolButtons buttons{kDelete, kMove, kMore};
    if (!AreAllMailsRead(selection_.mails())) buttons.insert(kRead);
    SetButtons(buttons, kDeleteAll);
  } else {
    ShowCollection();
  }
}

void MailToolBar::OnMailShown(const entity::MailKey& mail, bool by_user) {
  selection_.shown = controller_->GetModel()->GetMeta(mail);
  // A mail that the view shows by itself within a conversation does not narrow the buttons to that
  // mail; one the user has picked does. If the model does not know the mail, Update decides by the
  // selection.
  selection_.single = by_user || selection_.count == 1 ? selection_.shown : nullptr;
  selection_.single ? ShowSingleMail(selection_.single) : Update();
}

void MailToolBar::OnMailIsForeign(const entity::MailKey& mail) {
  // Without a mail read on its own, one counts just if it is the whole selection. News about
  // another mail than the one being read must not change the buttons.
  const entity::MailMetaPtr read = selection_.single || selection_.count != 1 ? selection_.single : selection_.first();
  if (!read || read->key() != mail) return;
  qx::Statistics::IncreaseCount("stat_show_mail_trans_button_count");
  ShowSingleMail(read);
}

void MailToolBar::OnMailsChanged(const entity::MailMetas& mails) {
  if (selection_.shown) {
    const auto changed = std::ranges::find(mails, selection_.shown->key(), &entity::MailMeta::key);
    // The new object replaces the old one, which would go on showing the state before the change.
    if (changed != mails.end()) selection_.shown = *changed;
  }
  if (selection_.single) {
    const auto changed = std::ranges::find(mails, selection_.single->key(), &entity::MailMeta::key);
    if (changed != mails.end()) ShowSingleMail(selection_.single = *changed);
    // With a single mail being read, changes to the others cannot affect its buttons.
    return;
  }
  if (selection_.type == kSeveralRows) return;  // their buttons are the same for all
  const bool selected = std::ranges::any_of(mails, [this](const entity::MailMetaPtr& mail) {
    const MailInfoPtr row = controller_->GetModel()->FindRow(mail->key());
    // A changed mail need not have a row in this list.
    return row && list_->IsSelected(*row);
  });
  if (selected) Update();
}

// The buttons.

void MailToolBar::ShowSingleMail(const entity::MailMetaPtr& mail) {
  // The folder is that of the mail, not of the list: search results and conversations can hold
  // mails from several folders.
  const int type = cache::GetMailboxById(mail->account_id, mail->Mailbox).Type;
  ToolButtons buttons;
  if (type == entity::kDrafts) {
    // Returns without SetButtons: when called from Update, the reset timer goes on and empties the
    // bar. The same holds below for a mail that is just being sent.
    if (qx::PendingMailSet::GetInstance()->Contains(mail->key())) return;
    buttons = {kRewrite, kDelete};
  } else if (type == entity::kOutbox) {
    if (controller_->GetModel()->GetListEntry(mail->key()).send_state == entity::kBeingSent) return;
    buttons = {kResend, kRewrite, kDelete};
  } else {
    buttons = {kReply, kReplyAll, kForward, kDelete, kMore};
    if (type == entity::kSent) buttons.insert(kRewrite);
    if (HasMoveTargets(mail->account_id)) buttons.insert(kMove);
    // Whether a mail is foreign may be known later than its buttons; OnMailIsForeign comes here
    // again then.
    if (read_view_ && read_view_->GetController()->IsForeign(mail->key())) buttons.insert(kTranslate);
  }
  SetButtons(buttons, IsThrownAway(type) ? kDeleteForEver : kDeleteIntoTrash);
}

void MailToolBar::ShowSeveralMails() {
  const MailListKey& key = controller_->GetListKey();
  // Stops the reset, so that the present buttons stay while the selection is busy.
  if (controller_->IsSelectionBusy()) return reset_.Stop();
  ToolButtons buttons{kDelete};
  if (key.mode == MailListKey::kSearch) {
    // Found mails can come from different folders and accounts, so the list's key does not tell
    // what is possible. The facts are read from the rows first; if that takes longer than the
    // reset, the bar is empty until they arrive.
    return button_facts_.Read(selection_.model, selection_.rows, nullptr, [this](const MailFacts& mails) {
      ToolButtons buttons{kDelete};
      if (!mails.with_own) buttons.insert(kMore);
      // Targets are looked up by account, so moving needs mails of one account.
      if (!mails.with_own && mails.one_account && mails.first && HasMoveTargets(mails.first->account_id)) {
        buttons.insert(kMove);
      }
      SetButtons(buttons, kDeleteIntoTrash);
    });
  }
  if (key.mailbox.Type != entity::kDrafts && key.mailbox.Type != entity::kOutbox) {
    buttons.insert(kMore);
    if (HasMoveTargets(key.mailbox.account_id)) buttons.insert(kMove);
  }
  SetButtons(buttons, IsThrownAway(key.mailbox.Type) ? kDeleteForEver : kDeleteIntoTrash);
}

void MailToolBar::ShowCollection() {
  ToolButtons buttons{kReply, kReplyAll, kForward, kDelete, kMore};
  if (HasMoveTargets(controller_->GetListKey().mailbox.account_id)) buttons.insert(kMove);
  const entity::MailMetas mails = selection_.mails(RowPart::kHere);
  // The label follows the first mail that is here. If there is none, the usual one is taken.
  const bool for_ever =
      !mails.empty() && IsThrownAway(cache::GetMailboxById(mails.front()->account_id, mails.front()->Mailbox).Type);
  SetButtons(buttons, for_ever ? kDeleteForEver : kDeleteIntoTrash);
}

void MailToolBar::SetButtons(ToolButtons buttons, DeleteLabel label) {
  constexpr int64_t kLayoutMs = 10;
  wanted_ = buttons;
  // Indexed by DeleteLabel, so the pairs must keep its order.
  constexpr std::pair<const char*, const char*> kDeleteTexts[] = {{"STRID_MAIL_DELETE", "TIPID_MAIL_DELETE"},
                                                                  {"STRID_MAIL_DELETE_EX", "TIPID_MAIL_DELETE_EX"},
                                                                  {"STRID_MAIL_DELETE_ALL", "TIPID_MAIL_DELETE"}};
  auto* const button = static_cast<Button*>(GetButton(kDelete));
  button->SetTextId(kDeleteTexts[label].first);
  button->SetToolTipTextId(kDeleteTexts[label].second);
  reset_.Stop();
  // Calls that follow one another within 10 ms end in one layout. The text of the delete button is
  // set before, as it changes the width that Layout measures.
  layout_.Start(kLayoutMs, [this] { Layout(); });
}

// A sent mail can be written again. That comes behind the answers, which stay where they are for every mail.
std::vector<MailToolBar::ToolButton> MailToolBar::GetOrder() const {
  if (!wanted_.contains(kReply)) {
    // kMore is in neither order: Layout decides about it separately.
    return {kRead, kResend, kRewrite, kReply, kReplyAll, kForward, kDelete, kMove, kTranslate};
  }
  return {kRead, kResend, kReply, kReplyAll, kForward, kDelete, kMove, kRewrite, kTranslate};
}

void MailToolBar::Layout() {
  overflow_.clear();
  const std::vector<ToolButton> order = GetOrder();
  for (int i = 0; i < static_cast<int>(order.size()); ++i) {
    if (bar_->GetItemAt(i) != GetButton(order[i])) bar_->SetItemIndex(GetButton(order[i]), i);
  }
  const auto get_width = [this](ToolButton button) {
    Control* const control = GetButton(button);
    const Rect margin = control->GetMargin();
    // The large width on offer lets the button report the size it would like. Margins and the gap
    // to the next child are added, so that the sums below match the room really used.
    return control->EstimateSize({9999, bar_->GetHeight()}).width + margin.left + margin.right +
           bar_->GetLayout()->GetChildMargin();
  };
  int room = bar_->GetPaddingPos().width(), needed = 0;
  for (const ToolButton button : wanted_) needed += get_width(button);
  // The menu also appears unasked when the buttons do not fit. The first check keeps it away from
  // an empty bar that has no width yet.
  const bool has_menu = wanted_.contains(kMore) || (needed > 0 && needed >= room);
  if (has_menu) room -= get_width(kMore);
  for (const ToolButton button : order) {
    const int width = wanted_.contains(button) ? get_width(button) : 0;
    // Once one button does not fit, all wanted ones after it go into the menu as well, even
    // narrower ones, so the order is kept. Reply, reply all, forward, delete and more at 50 each
    // in a room of 200 need 250: the menu leaves 150, the first two fit, and forward, with 50
    // left, goes over together with delete, as an exact fit is not enough.
    if (width > 0 && has_menu && (width >= room || !overflow_.empty())) overflow_.insert(button);
    GetButton(button)->SetVisible(width > 0 && !overflow_.contains(button));
    room -= width;
  }
  GetButton(kMore)->SetVisible(has_menu);
  ShowTranslationDot();
}

// Until the user has seen that there is a translation.
void MailToolBar::ShowTranslationDot() {
  // While the button is hidden in the menu, the dot points there and the setting stays. Once the
  // button itself is visible in the bar, it counts as seen, and the setting is cleared for good.
  const bool is_new = wanted_.contains(kTranslate) && GetSysSettingConfig().FirstTimeUseTranslate;
  bar_->FindSubControl("icon_red_dot")->SetVisible(is_new && overflow_.contains(kTranslate));
  if (is_new && !overflow_.contains(kTranslate)) {
    SetSysSetting(&config::SysSettingConfigValue::FirstTimeUseTranslate, false);
  }
}

}  // namespace ui
