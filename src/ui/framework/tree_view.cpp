/*
 * Keeps a tree of nodes as the flat rows of a list box. A node's descendants lie directly behind
 * it, depth first, so a subtree is one block of 1 + GetDescendantNodeCount() rows. A change of
 * children_ therefore needs the matching change of the rows.
 */
#include "ui/framework/tree_view.h"

#include <algorithm>

namespace ui {

bool TreeNode::AddChildNodeAt(TreeNode* node, int index) {
  // A node without a tree takes no children, so a subtree is built from the top down.
  if (!node || !tree_ || index < 0 || index > GetChildNodeCount()) return false;
  const TreeNode* const before = GetChildNode(index - 1);
  // Behind the whole block of the sibling before: row 4 with 2 descendants gives 4 + 1 + 2 = 7. A
  // first child comes right behind its parent.
  const int row = before ? before->GetIndex() + 1 + before->GetDescendantNodeCount() : GetIndex() + 1;
  children_.insert(children_.begin() + index, node);
  node->parent_node_ = this;
  node->tree_ = tree_;
  node->depth_ = depth_ + 1;
  return tree_->ListBox::AddAt(node, row);
}

void TreeNode::RemoveAllChildNode() {
  const int count = GetDescendantNodeCount();
  for (TreeNode* child : std::exchange(children_, {})) child->Detach();
  if (count > 0) tree_->RemoveRange(GetIndex() + 1, count);
}

bool TreeNode::RemoveSelf() {
  if (!parent_node_) return false;
  // Count and tree are taken before Detach, which clears children_ and tree_.
  const int count = 1 + GetDescendantNodeCount();
  TreeView* const tree = tree_;
  std::erase(parent_node_->children_, this);
  Detach();
  tree->RemoveRange(GetIndex(), count);
  return true;
}

// The rows keep their selection and their focus.
bool TreeNode::MoveTo(TreeNode* parent, int index) {
  // A node cannot go below itself, which would cut the block off from the root.
  for (const TreeNode* above = parent; above; above = above->parent_node_) {
    if (above == this) return false;
  }
  if (!parent_node_ || !parent || parent->tree_ != tree_) return false;
  // The index counts places with this node taken out: among three siblings the last place is 2.
  const int places = parent->GetChildNodeCount() - (parent == parent_node_);
  if (index < 0 || index > places) return false;
  std::erase(parent_node_->children_, this);
  const int first = GetIndex(), count = 1 + GetDescendantNodeCount();
  const auto row_without_these = [&](const TreeNode* node) {
    // The rows still hold the moved block, but the target is counted without it. With a block of 2
    // at row 1, a childless sibling at row 5 counts as 3, so the target row is 4.
    return node->GetIndex() - (node->GetIndex() > first ? count : 0);
  };
  const TreeNode* const before = parent->GetChildNode(index - 1);
  const int row =
      before ? row_without_these(before) + 1 + before->GetDescendantNodeCount() : row_without_these(parent) + 1;
  parent->children_.insert(parent->children_.begin() + index, this);
  parent_node_ = parent;
  SetDepth(parent->depth_ + 1);
  for (int i = 0; i < count && row != first; ++i) {
    if (row < first) {
      // Going up, each row put in front shifts the rest of the block down by one, so the next one
      // is at first + i.
      tree_->ListBox::SetItemIndex(tree_->GetItemAt(first + i), row + i);
    } else {
      // Going down, the rows behind close up, so the next one is at `first` again. Each goes to
      // the block's last row, 5 in the example, and pushes the earlier ones up into order.
      tree_->ListBox::SetItemIndex(tree_->GetItemAt(first), row + count - 1);
    }
  }
  tree_->Arrange();
  return true;
}

void TreeNode::SetDepth(int depth) {
  depth_ = depth;
  for (TreeNode* child : children_) child->SetDepth(depth + 1);
}

// They are destroyed after the event that runs, and until then know nobody.
void TreeNode::Detach() {
  for (TreeNode* child : std::exchange(children_, {})) child->Detach();
  parent_node_ = nullptr;
  tree_ = nullptr;
}

TreeNode* TreeNode::GetChildNode(int index) const {
  return index >= 0 && index < GetChildNodeCount() ? children_[index] : nullptr;
}

int TreeNode::GetChildNodeIndex(const TreeNode* node) const {
  const auto found = std::ranges::find(children_, node);
  return found == children_.end() ? -1 : static_cast<int>(found - children_.begin());
}

int TreeNode::GetDescendantNodeCount() const {
  int count = GetChildNodeCount();
  for (const TreeNode* child : children_) count += child->GetDescendantNodeCount();
  return count;
}

void TreeNode::SetExpand(bool expand) {
  if (std::exchange(expanded_, expand) != expand && tree_) tree_->Arrange();
}

bool TreeNode::IsVisible() const {
  // Asks all the way up, so a closed node hides its descendants at any depth while their own flags
  // stay as they are.
  return ListContainerElement::IsVisible() &&
         (!parent_node_ || (parent_node_->IsExpand() && parent_node_->IsVisible()));
}

TreeView::TreeView() : root_(std::make_unique<TreeNode>()) {
  // Lets the root take children, which get their tree_ from it.
  root_->tree_ = this;
}

}  // namespace ui
