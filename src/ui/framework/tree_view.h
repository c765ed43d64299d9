#pragma once

#include <memory>
#include <vector>

#include "ui/framework/list_box.h"

namespace ui {

class TreeView;

// A row with rows below it. The tree view's list owns all nodes but the root. Nodes are added to a node that is in the
// tree already, so from the top down.
class TreeNode : public ListContainerElement {
 public:
  bool AddChildNode(TreeNode* node) { return AddChildNodeAt(node, GetChildNodeCount()); }
  bool AddChildNodeAt(TreeNode* node, int index);
  void RemoveAllChildNode();
  bool RemoveSelf();                         // with all nodes below
  bool MoveTo(TreeNode* parent, int index);  // with all nodes below; the index counts without this one
  TreeNode* GetChildNode(int index) const;   // null when there is none
  int GetChildNodeCount() const { return static_cast<int>(children_.size()); }
  int GetChildNodeIndex(const TreeNode* node) const;  // -1
  int GetDescendantNodeCount() const;
  TreeNode* GetParentNode() const { return parent_node_; }  // of a top node: the root
  int GetDepth() const { return depth_; }                   // of the root: -1
  bool IsExpand() const { return expanded_; }
  void SetExpand(bool expand);

  bool IsVisible() const override;

 private:
  friend class TreeView;
  void Detach();
  void SetDepth(int depth);

  bool expanded_ = true;
  TreeView* tree_ = nullptr;
  TreeNode* parent_node_ = nullptr;
  int depth_ = -1;
  std::vector<TreeNode*> children_;
};

// Nodes are added to the root node and to its children; the list's own functions for that answer false. The list holds
// each node before those below it.
class TreeView : public ListBox {
 public:
  TreeView();
  TreeNode* GetRootNode() const { return root_.get(); }

  bool Add(Control*) override { return false; }
  bool AddAt(Control*, int) override { return false; }
  bool AddRange(const std::vector<Control*>&) override { return false; }
  bool SetItemIndex(Control*, int) override { return false; }
  bool Remove(Control*) override { return false; }
  bool RemoveAt(int) override { return false; }
  void RemoveAll() override {}

 private:
  friend class TreeNode;
  const std::unique_ptr<TreeNode> root_;
};

}  // namespace ui
