/*
 * Drags mails from the list to a folder of the tree, and takes mail files dropped from outside.
 * DragMailHandler runs the drag: PressAt asks what would go, DragTo moves the picture and finds
 * the target, and EndDrag hands over the target or reports that there was none. MailList answers
 * these calls from its selection and passes questions about folders to the tree. A pressed row
 * that was not selected waits in grabbed_ and is selected on the first move, so a plain click
 * never goes through the drag's selection.
 */
#include <algorithm>

#include "platform/window/canvas.h"
#include "ui/folders/move_to_menu.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/window.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_folder_tree_view.h"
#include "ui/mail_page/mail_item.h"
#include "ui/mail_page/mail_list.h"

namespace ui {
namespace {

// How many mails go with the pointer.
platform::ImagePtr DrawCount(const Window& window, size_t count) {
  constexpr int kBold = 1;
  // 99 is still written out; 100 becomes "99+".
  const std::string text = count < 100 ? std::to_string(count) : "99+";
  const platform::FontPtr& font = const_cast<Window&>(window).GetFont(kBold);
  const int height = window.ScaleInt(22);
  // Never narrower than high, so one digit sits in a round badge. At a scale of 1, a text 7 wide
  // would give 21 and gets 22, one 30 wide gets 44.
  const int width =
      std::max(platform::MeasureText(text, font, platform::kTextSingleLine).width + window.ScaleInt(14), height);
  const auto picture = platform::Image::Make(width, height);
  platform::Canvas canvas(picture);
  canvas.FillRoundRect({0, 0, width, height}, {height, height}, GetColorByName("sk_theme_text"));
  canvas.DrawText({0, 0, width, height}, text, font, GetColorByName("white"),
                  platform::kTextSingleLine | platform::kTextVCenter | platform::kTextCenter);
  return picture;
}

}  // namespace

// The drag.

bool DragMailHandler::PressAt(Point point) {
  // BeginDrag returns early without writing when nothing can be dragged, so both are cleared
  // first. A count of 0 then means that no drag starts.
  account_ = 0;
  count_ = 0;
  BeginDrag(point, &account_, &count_);
  return count_ > 0;
}

void DragMailHandler::DragTo(Point point) {
  const WindowId window = GetWindowHandle();
  const Point screen = platform::ToScreen(window, point);
  // The picture is made with the first move; later moves find its handle set and only shift it.
  if (picture_.GetHandle() == 0) picture_.BeginDrag(DrawPicture(count_), {-12, -12}, screen);
  TargetAt(point, account_, &target_);
  platform::SetCursor(window, target_.empty() ? platform::Cursor::kNo : platform::Cursor::kArrow);
  picture_.DragMove(screen);
  constexpr int64_t kStepMs = 30;
  // When the pointer rests at the edge of the tree, the folders move beneath it. After a step that
  // scrolled, DragTo runs again with the same point, finds the folder that is there now and sets
  // the timer for the next step.
  scroll_.Start(kStepMs, [this, point] {
    if (ScrollTargets(point)) DragTo(point);
  });
}

void DragMailHandler::EndDrag(bool drop) {
  // First of all, or a late step could begin a new picture after the end.
  scroll_.Stop();
  picture_.EndDrag();
  platform::SetCursor(GetWindowHandle(), platform::Cursor::kArrow);
  const std::string target = std::exchange(target_, {});
  // Asked even when the drag was broken off, since CanDrop also takes the mark from the folder in
  // the tree. Moving it into the condition below would leave that mark.
  const bool allowed = CanDrop(account_, target);
  if (drop && allowed && !target.empty()) return DropInto(target);
  DropNowhere();
}

// What the list says to it.

void MailList::BeginDrag(Point point, int64_t* account, size_t* count) {
  // A row may be left from an earlier press, and must not be selected by this drag, even if the
  // press is refused below.
  grabbed_.reset();
  const MailListKey& key = controller_->GetListKey();
  const bool own = key.mailbox.Type == entity::kDrafts || key.mailbox.Type == entity::kOutbox;
  const ScrollBar* const bar = GetVerticalScrollBar();
  if (!IsVisible() || key.mode == MailListKey::kSearch || own || !GetPos().Contains(point)) return;
  if (bar && bar->IsVisible() && GetScrollRange().height > 0 && bar->GetPos().Contains(point)) return;
  const std::vector<MailItem*> items = GetItems();
  const auto pressed = std::ranges::find_if(
      items, [&](const MailItem* item) { return item->GetRow() && item->IsPointInWithScrollOffset(point); });
  if (pressed == items.end()) return;
  const MailInfoPtr row = (*pressed)->GetRow();
  if (!IsSelected(*row)) {
    // With Ctrl or Shift the click is about to change the selection, so no drag begins from a row
    // outside it.
    const bool extends = GetWindow()->GetKeyState() & (kHeldCtrl | kHeldShift);
    if (!tree_ || extends || row->type == kPromotionCollection) return;
    grabbed_ = row;
    *account = key.mailbox.account_id;
    *count = row->GetMailIds(RowPart::kHere).size();
    return;
  }
  // One such row among the selected ones keeps the whole selection from being dragged.
  if (std::ranges::count(selected_, kPromotionCollection, &MailInfo::type) > 0) return;
  *account = key.mailbox.account_id;
  // Sixty rows of three mails count as 180, while 100 rows stay at 100; both are drawn alike.
  constexpr size_t kCounted = 100;  // rows; whoever sees "99+" need not wait for more
  *count = selected_.size() >= kCounted ? selected_.size() : GetSelectedMailIds(RowPart::kHere).size();
}

// A mail that was not selected is so from the first move on. It is read only when it stays.
void MailList::SelectGrabbed() {
  // Looked up again by id, since the rows may have changed between press and first move. If the
  // row has gone, grabbed_ stays set, by which DropInto knows it.
  const MailInfoPtr row = grabbed_ ? controller_->GetModel()->FindRow(grabbed_->id) : nullptr;
  if (!row) return;
  grabbed_.reset();
  SelectToReadLater(row);
}

void MailList::DropNowhere() {
  // The flag is set when the drag selected its mail itself. That mail stays, so now it is read;
  // mails that were selected before have nothing new to tell.
  if (is_read_later_) FireSelection(kSelectionReplaced);
}

// While grabbed_ is set, the selection is still the one from before the press, and the command
// would move those mails instead.
void MailList::DropInto(const std::string& mailbox) {
  if (grabbed_) return;  // it has left the list meanwhile
  controller_->RunOnSelection(GetWindowHandle(), MailMenuHandler::kMailListMenu, {MailMenuHandler::kMoveTo, mailbox});
}

void MailList::TargetAt(Point point, int64_t account, std::string* mailbox) {
  SelectGrabbed();
  if (tree_) tree_->UpdateMailDropTarget(point, account, mailbox);
}

bool MailList::ScrollTargets(Point point) {
  return tree_ && tree_->ScrollAtEdge(point);
}

// Mails stay within their account, and the folder they are shown in is no target.
bool MailList::CanDrop(int64_t account, const std::string& mailbox) {
  if (tree_) tree_->ClearMailDropTarget(account, mailbox);
  const entity::Mailbox& shown = controller_->GetListKey().mailbox;
  return shown.account_id == account && shown.Id != mailbox;
}

platform::ImagePtr MailList::DrawPicture(size_t count) const {
  return DrawCount(*GetWindow(), count);
}

WindowId MailList::GetWindowHandle() const {
  return GetWindow()->GetHandle();
}

// Files that come from outside.

bool MailList::DragEnter(const platform::DragEvent& event) {
  const MailListKey& key = controller_->GetListKey();
  // Decided once on entering. DragOver repeats the answer, and leaving or dropping takes it back.
  drop_accepted_ = key.mode == MailListKey::kMailbox && CanDropMailFiles(key.mailbox, event);
  return drop_accepted_;
}

bool MailList::Drop(const platform::DragEvent& event) {
  // The flag is used up by the drop whatever comes of it, and without an accepted entry no files
  // are read.
  return std::exchange(drop_accepted_, false) && DropMailFiles(controller_->GetListKey().mailbox, event);
}

}  // namespace ui
