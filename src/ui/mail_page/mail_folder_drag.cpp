/*
 * Handles two kinds of dragging in the folder tree. For its own rows, PressAt remembers the node,
 * DragTo moves a picture of it and marks the place to drop, and EndDrag moves the node and has the
 * controller store the new order. For mails dragged over the tree, UpdateMailDropTarget highlights
 * the folder under the pointer and ScrollAtEdge scrolls near the borders. Both find their row
 * through FindNodeAt.
 */
#include <algorithm>

#include "platform/window/canvas.h"
#include "platform/window/screen.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/framework/window.h"
#include "ui/mail_page/mail_folder_controller.h"
#include "ui/mail_page/mail_folder_tree_view.h"

namespace ui {

MailFolderNode* MailFolderTreeView::FindNodeAt(Point point) const {
  // Tested first because a row scrolled out of view can still have a position that matches a point
  // outside the tree.
  if (!GetPos().Contains(point)) return nullptr;
  for (int i = 0; i < GetCount(); ++i) {
    auto* const node = dynamic_cast<MailFolderNode*>(GetItemAt(i));
    if (node && node->IsVisible() && node->IsPointInWithScrollOffset(point)) return node;
  }
  return nullptr;
}

// Accounts and folders are put into another order; none gets another parent.

bool MailFolderTreeView::PressAt(Point point) {
  const ScrollBar* const bar = GetVerticalScrollBar();
  // A press on the scroll bar is no drag, even though a row may lie beneath it.
  if (bar && bar->IsVisible() && bar->GetPos().Contains(point)) return false;
  MailFolderNode* const node = FindNodeAt(point);
  dragged_ = node;
  // The inbox can't be picked up, and neither can a row whose name is being edited.
  return node && !node->IsRenaming() && (node->IsAccountRow() || node->mailbox().Type != entity::kInbox);
}

bool MailFolderTreeView::CanDropOn(const MailFolderNode* target, bool above) const {
  // The shared parent keeps accounts among accounts and folders inside their own account. Below
  // the inbox is a valid place, above it is not, so no folder can be put before it.
  if (!target || !dragged_ || target->GetParentNode() != dragged_->GetParentNode()) return false;
  return target->IsAccountRow() || !above || target->mailbox().Type != entity::kInbox;
}

void MailFolderTreeView::DragTo(Point point) {
  if (!dragged_) return;
  const WindowId window = GetWindow()->GetHandle();
  const Point screen = platform::ToScreen(window, point);
  // No image yet means that this is the first move of the drag. The node is collapsed before the
  // target is looked up, since that shifts the rows below it. The picture is held at its centre.
  if (drag_image_.GetHandle() == 0) {
    dragged_->SetExpanded(false);
    const platform::ImagePtr picture = BuildDragImage(*dragged_.get());
    drag_image_.BeginDrag(picture, {picture->width() / 2, picture->height() / 2}, screen);
  }
  drag_image_.DragMove(screen);
  MailFolderNode* const target = FindNodeAt(point);
  const Rect place = target ? target->GetPosWithScrollOffset() : Rect();
  // The upper half of a row, middle included, means above. For a row with top 100 and height 32, y
  // = 116 is above and 117 is below.
  const bool above = point.y - place.top <= place.height() / 2;
  const bool allowed = CanDropOn(target, above);
  SetDropTarget(allowed ? target : nullptr, above);
  platform::SetCursor(window, allowed ? platform::Cursor::kArrow : platform::Cursor::kNo);
}

void MailFolderTreeView::SetDropTarget(MailFolderNode* target, bool above) {
  // The old mark goes first, so at most one row is marked and a null target simply clears it.
  if (drop_target_) drop_target_->SetDropMark(MailFolderNode::kNoMark);
  drop_target_ = target;
  drop_above_ = above;
  if (target) target->SetDropMark(above ? MailFolderNode::kMarkAbove : MailFolderNode::kMarkBelow);
}

void MailFolderTreeView::EndDrag(bool drop) {
  // The nodes and the side are copied because the cleanup below resets the members. The cleanup
  // runs for a cancelled drag as well.
  MailFolderNode *const node = dragged_.get(), *const target = drop_target_.get();
  const bool above = drop_above_;
  SetDropTarget(nullptr, false);
  dragged_ = {};
  drag_image_.EndDrag();
  platform::SetCursor(GetWindow()->GetHandle(), platform::Cursor::kArrow);
  if (!drop || !node || !target || node == target) return;
  TreeNode* const parent = node->GetParentNode();
  const int from = parent->GetChildNodeIndex(node), to = parent->GetChildNodeIndex(target) + (above ? 0 : 1);
  // The index is counted as if the node had already been taken out. In A, B, C, D, dropping A
  // below C gives from 0 and to 3, so A moves to 2: B, C, A, D. Dropping D above B gives from 3
  // and to 1, which stays 1.
  if (!node->MoveTo(parent, from < to ? to - 1 : to)) return;
  // The JSON is built after the move, so it holds the new order.
  controller_->RefreshSortState(BuildStateJson());
}

platform::ImagePtr MailFolderTreeView::BuildDragImage(const MailFolderNode& node) {
  constexpr int kHeight = 32, kTextLeft = 28, kLeastText = 80, kMostText = 150, kFont = 4;
  Window* const window = GetWindow();
  const std::string text = node.GetDisplayText();
  const platform::FontPtr& font = window->GetFont(kFont);
  // At a scale of 1, a text 200 wide is cut to 150 and ends in an ellipsis; the picture is then 28
  // + 5 + 150 = 183 wide and 32 high.
  const int width = std::clamp(platform::MeasureText(text, font, platform::kTextSingleLine).width,
                               window->ScaleInt(kLeastText), window->ScaleInt(kMostText));
  const Size size{window->ScaleInt(kTextLeft + 5) + width, window->ScaleInt(kHeight)};
  const auto picture = platform::Image::Make(size.width, size.height);
  platform::Canvas canvas(picture);
  Control* const icon = node.FindSubControl("folder_icon");
  const Point place = window->ScalePoint({5, 8});
  // The icon paints at its own place in the row, so the canvas is shifted to bring it to (5, 8).
  // The shift is undone before the text is drawn.
  canvas.PushTransform(place.x - icon->GetPos().left, place.y - icon->GetPos().top);
  icon->Paint(&canvas, icon->GetPos());
  canvas.PopTransform();
  canvas.DrawText({window->ScaleInt(kTextLeft), 0, size.width - window->ScaleInt(5), size.height}, text, font,
                  GetColorByName("sk_drag_folder_text"),
                  platform::kTextSingleLine | platform::kTextVCenter | platform::kTextEllipsis);
  return picture;
}

// Mails are dragged over it.

void MailFolderTreeView::ClearMailDropTarget(int64_t account, const std::string& mailbox) {
  if (MailFolderNode* node = mailbox.empty() ? nullptr : FindNode(account, mailbox)) node->SetSelectedBackground(false);
}

bool MailFolderTreeView::ScrollAtEdge(Point point) {
  constexpr int kEdge = 24, kStep = 8;
  const Rect area = GetPos();
  if (!area.Contains(point)) return false;
  const int edge = GetWindow()->ScaleInt(kEdge), step = GetWindow()->ScaleInt(kStep), old = GetScrollPos().height;
  if (point.y < area.top + edge) SetScrollPosY(std::max(old - step, 0));
  if (point.y >= area.bottom - edge) SetScrollPosY(std::min(old + step, GetScrollRange().height));
  // Both steps stop at the ends of the range, so the result is false once there is nothing left to
  // scroll. At a scale of 1 a position of 5 goes up to 0, not to -3.
  return GetScrollPos().height != old;
}

// *mailbox carries the target from call to call: on entry the folder highlighted last, on return
// the new one, or empty if mails can't be dropped here. Folders of another account are refused.
void MailFolderTreeView::UpdateMailDropTarget(Point point, int64_t account, std::string* mailbox) {
  ClearMailDropTarget(account, *mailbox);
  mailbox->clear();
  MailFolderNode* const node = FindNodeAt(point);
  if (!node || node->IsAccountRow() || node->GetAccountId() != account) return;
  const int type = node->mailbox().Type;
  if (type == entity::kStarred || type == entity::kDrafts || type == entity::kOutbox) return;
  if (node->mailbox().Selectable) {
    node->SetSelectedBackground(true);
    *mailbox = node->mailbox().Id;
  }
  // Also reached for a folder that can't be selected, so that its subfolders can still be opened
  // and used as targets.
  node->ExpandOnDragHover();
}

}  // namespace ui
