/*
 * Divides the width of the mail page between folders, list and text, and handles the bars above
 * the columns with their filters. A drag of a splitter sets widths within limits and records them
 * in wished_; a change of the window's width squeezes the columns or lets them grow back towards
 * those widths. Clicks on the bars arrive by control name and lead to commands or to SetFilter.
 * The current choice lies in filter_, which decides what the bars show, so it has to be set before
 * they are updated.
 */
#include <algorithm>

#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/cache/search_mail_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "platform/window/screen.h"
#include "storage/search/match_expression.h"
#include "ui/base/main_window_base.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_page/mail_page.h"
#include "ui/menu/menu_ex.h"

namespace ui {
namespace {

// Unscaled widths; each use passes them through ScaleInt before comparing them with pixels.
constexpr int kLeastFolders = 190, kLeastList = 220, kLeastText = 390;

// Indexed by MailListKey::Filter, so the order must follow that enum. The empty entry is not used
// as a text, because both readers leave out kAll.
constexpr const char* kFilterTexts[] = {"", "STRID_MAIN_ONLY_UNREAD", "STRID_MAIN_ONLY_STARRED",
                                        "STRID_MAIN_ONLY_ATTACHMENT", "STRID_MAIN_ONLY_AT_ME"};

void Count(const char* event) {
  qx::Statistics::IncreaseCount(event);
}

// What the user writes and what is only here has no filters.
bool HasFilters(const entity::Mailbox& mailbox) {
  // The comparison with kLocalDrafts relies on the order of the type values: that type and all
  // below it have no filters.
  return !mailbox.Id.empty() && mailbox.Type != entity::kDrafts && mailbox.Type != entity::kOutbox &&
         mailbox.Type > entity::kLocalDrafts && mailbox.SyncState != entity::kHidden;
}

}  // namespace

// Widths. The text keeps what it needs, then the list.

MailTabPage::ColumnWidths MailPage::GetColumnWidths() const {
  return wished_;
}

// Limits the asked width in pixels so that the text and the list keep their least widths where
// there is room for them. The folder column takes first what the text can spare, then what the
// list can. At scale 1 with folders 200, list 300 and text 450, the text can spare 60 and the list
// 80, so folders may reach 340. Asked for 300, they take 60 from the text and 40 from the list,
// which leaves 260 and 390.
void MailPage::ResizeColumn(Column column, int width) {
  const Window* const window = GetWindow();
  const int text_room = std::max(right_->GetWidth() - window->ScaleInt(kLeastText), 0);
  if (column == kListColumn) {
    const int most = middle_->GetWidth() + text_room, least = window->ScaleInt(kLeastList);
    // In a narrow window the most can be below the least, and std::clamp is undefined for such
    // bounds, hence the max.
    middle_->SetFixedWidthInPixels(std::clamp(width, least, std::max(most, least)));
  } else {
    const int list_room = std::max(middle_->GetWidth() - window->ScaleInt(kLeastList), 0);
    const int least = window->ScaleInt(kLeastFolders), most = left_->GetWidth() + text_room + list_room;
    width = std::clamp(width, least, std::max(most, least));
    const int from_list = width - left_->GetWidth() - text_room;
    if (from_list > 0) middle_->SetFixedWidthInPixels(middle_->GetWidth() - from_list);
    left_->SetFixedWidthInPixels(width);
  }
  // Kept unscaled, since OnWidthChanged scales them again. That method leaves them alone, so a
  // squeezed column still knows the width it had.
  wished_ = {left_->GetFixedWidth(true), middle_->GetFixedWidth(true)};
  if (MainWindowBase* main = GetMainWindow()) main->DeferredSaveWindowPos();
}

// What the columns give to the text of a small window they get back when it has grown.
void MailPage::OnWidthChanged(int pixels) {
  const Window* const window = GetWindow();
  // What the text will have beyond its least width once the change is made; below zero it is what
  // the text lacks.
  int room = right_->GetWidth() + pixels - window->ScaleInt(kLeastText);
  if (right_->GetPos().empty()) return;
  // Gives a column its share of room and takes that off room. A column does not grow beyond its
  // wished width, and one already wider than that or narrower than its least is not forced to the
  // limit.
  const auto fit = [&](Box* column, int least, int wished) {
    const int width = column->GetWidth(), most = std::max(window->ScaleInt(wished), width);
    const int fitting = std::clamp(width + room, std::min(window->ScaleInt(least), width), most);
    // A hidden column takes and gives nothing, so room passes on whole to the other one.
    if (fitting == width || !column->IsVisible()) return;
    column->SetFixedWidthInPixels(fitting);
    room -= fitting - width;
  };
  // When growing, the folders come first and the list gets the rest; when shrinking, the list
  // gives first. At scale 1 with folders 200, list 240, text 450 and a loss of 100, room is -40.
  // The list goes down to 220, room becomes -20, and the folders go down to 190; the last 10 are
  // lost by the text.
  if (room > 0) fit(left_, kLeastFolders, wished_.folders);
  fit(middle_, kLeastList, wished_.list);
  if (room < 0) fit(left_, kLeastFolders, wished_.folders);
}

bool MailPage::OnSplitter(Column column, const EventArgs& args) {
  if (args.type == kEventSetCursor) {
    platform::SetCursor(GetWindow()->GetHandle(), platform::Cursor::kSizeWE);
    return false;
  }
  if (args.type == kEventButtonDown || args.type == kEventButtonUp) {
    dragging_splitter_ = args.type == kEventButtonDown;
    list_->SetResizing(dragging_splitter_);
  } else if (args.type == kEventMouseMove && dragging_splitter_) {
    // The width is the distance from the column's left edge to the pointer: with the list starting
    // at 200 and the pointer at 510, 310 is asked for, which ResizeColumn then limits.
    ResizeColumn(column, args.mouse_point.x - (column == kFolderColumn ? left_ : middle_)->GetPos().left);
  }
  return true;
}

// The bars above folders and list.

bool MailPage::OnBarClicked(const std::string& name) {
  if (name == "mf_write" || name == "ml_write") {
    Count("op_maillist_write_mail_btn");
    WriteMail();
  } else if (name == "btn_refresh") {
    Count("op_maillist_refresh_btn");
    ReceiveAll(false);
  } else if (name == "btn_to_three_column") {
    columns_->ExpandFolderColumn();
  } else if (name == "ml_search") {
    constexpr int64_t kSettleMs = 100;
    columns_->ExpandFolderColumn();
    // The focus waits until the column has come out. OnMailboxClicked uses the same timer to
    // collapse it.
    focus_timer_.Start(kSettleMs, [this] { search_->SetFocus(); });
  } else if (name == "btn_quit_search") {
    // Done before collapsing, which asks for the selection at once and picks the header from it.
    search_->SetText("");
    columns_->CollapseFolderColumn();
  } else if (name == "bb_unread_mails") {
    Count("op_maillist_unread_mails");
    SetFilter(MailListKey::kUnread, false);
  } else if (name == "btn_mark_all_read") {
    Count("op_maillist_mark_read");
    MarkAllRead();
  } else if (name == "btn_select_in" || name == "bb_select_in") {
    Count("op_click_enter_mail_select");
    ShowFilterMenu();
  } else if (name == "btn_select_out") {
    Count("op_click_quit_mail_select");
    SetFilter(MailListKey::kAll, true);
  }
  return true;
}

// Filters.

void MailPage::SetFilter(MailListKey::Filter filter, bool force) {
  // With force the list is asked for again even if the filter stays the same.
  if (filter == filter_ && !force) return;
  MailOperationScheduler::GetInstance()->Flush();
  filter_ = filter;
  ShowSelectBox(true);
  // A copy, so the controller's own key is unchanged until the new one is handed over.
  MailListKey key = controller_->GetListKey();
  key.filter = filter;
  // Found mails are not listed anew: the model gets the key and the present results are filtered.
  if (key.mode == MailListKey::kSearch) {
    controller_->GetModel()->SetKey(key);
    return controller_->found_mails()->ApplySearchFilter();
  }
  controller_->ShowList(key);
  if (HasFilters(key.mailbox)) qx::MailboxUtil::GetMailboxUnreads(key.mailbox);
}

bool MailPage::CanFilter() const {
  const MailListKey& key = controller_->GetListKey();
  if (key.mode == MailListKey::kMailbox) return HasFilters(key.mailbox);
  const cache::SearchMailCondition& condition = cache::GetSearchMailCache()->GetCondition();
  // A search over more than one mailbox can be filtered whatever the folders are; a search in one
  // mailbox follows the rules of that mailbox.
  return condition.range != cache::kOneMailbox ||
         HasFilters(cache::GetMailboxById(condition.account_id, condition.mailbox_id));
}

void MailPage::ShowSelectBox(bool show) {
  const bool possible = CanFilter();
  FindSubControl("select_box")->SetVisible(show && possible);
  FindSubControl("box_mark_all_read")->SetVisible(false);
  // Hiding stops here and leaves the other buttons as they were.
  if (!show) return;
  // Without filters the bar would be empty, so it stays only beside an expanded column.
  FindSubControl("mail_list_bar")->SetVisible(possible || columns_->IsExpanded());
  FindSubControl("btn_select_in")->SetVisible(filter_ == MailListKey::kAll);
  auto* const chosen = Find<Button>("bb_select_in");
  chosen->SetVisible(filter_ != MailListKey::kAll);
  if (filter_ != MailListKey::kAll) chosen->SetTextId(kFilterTexts[filter_]);
  FindSubControl("btn_select_out")->SetVisible(filter_ != MailListKey::kAll);
  FindSubControl("bb_unread_mails")->SetVisible(false);
}

void MailPage::ShowUnreadControls(int count) {
  const bool all = filter_ == MailListKey::kAll;
  auto* const unread = Find<Button>("bb_unread_mails");
  unread->SetText(FormatString(GetStringById("STRID_MAIN_UNREAD_MAILS"), count));
  unread->SetVisible(count > 0 && all);
  // Marking all read is also offered under the unread filter, where the button with the count is
  // hidden. With 5 unread mails, kAll shows both, kUnread only this box, and kStarred neither.
  FindSubControl("box_mark_all_read")->SetVisible(count > 0 && (all || filter_ == MailListKey::kUnread));
}

void MailPage::ShowFilterMenu() {
  const MailListKey& key = controller_->GetListKey();
  constexpr std::tuple<MailListKey::Filter, const char*, const char*> kItems[] = {
      {MailListKey::kUnread, "unread", "op_select_mail_select_unread"},
      {MailListKey::kStarred, "starred", "op_select_mail_select_starred"},
      {MailListKey::kWithAttachments, "attachment", "op_select_mail_select_attachment"},
      {MailListKey::kAtMe, "at_me", ""}};
  const cache::SearchMailCondition& condition = cache::GetSearchMailCache()->GetCondition();
  MenuItems items;
  for (const auto& [filter, name, event] : kItems) {
    // Left out are filters that do not apply to a search or that would change nothing, such as
    // starred mails in the starred folder.
    if (filter == MailListKey::kAtMe && key.mode == MailListKey::kSearch) continue;
    if (filter == MailListKey::kStarred && key.mailbox.Type == entity::kStarred) continue;
    const bool all_have_files = key.mode == MailListKey::kSearch && condition.scope == storage::kInAttachmentNames;
    if (filter == MailListKey::kWithAttachments && all_have_files) continue;
    items.push_back({.menu_name = name,
                     .text_id = kFilterTexts[filter],
                     .icon = filter == filter_ ? "item_selected.svg" : "",
                     .chosen = weak_.Bind([this, filter, event] {
                       if (*event) Count(event);
                       SetFilter(filter, false);
                     })});
  }
  // The menu opens below whichever of the two buttons ShowSelectBox has made visible for this
  // filter.
  const Rect place = FindSubControl(filter_ == MailListKey::kAll ? "btn_select_in" : "bb_select_in")->GetPos();
  auto* const menu = new MenuEx;
  const Point below = platform::ToScreen(GetWindow()->GetHandle(), {place.left, place.bottom + 2});
  if (menu->Show(items, below)) menu->AdjustPosition();
}

}  // namespace ui
