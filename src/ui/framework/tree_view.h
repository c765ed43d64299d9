#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "ui/framework/list_box.h"

namespace ui {

class TreeView;

// A row with rows below it. The tree view's list owns all nodes but the root.
class TreeNode : public ListContainerElement {
 public:
  bool AddChildNode(TreeNode* node);
  bool AddChildNodeAt(TreeNode* node, int index);
  bool RemoveChildNode(TreeNode* node);
  bool RemoveChildNodeAt(int index);
  void RemoveAllChildNode();
  bool RemoveSelf();
  TreeNode* GetChildNode(int index) const;  // null when there is none
  int GetChildNodeCount() const { return static_cast<int>(children_.size()); }
  int GetChildNodeIndex(const TreeNode* node) const;  // -1
  int GetDescendantNodeCount() const;
  TreeNode* GetParentNode() const { return parent_node_; }  // of a top node: the root
  int GetDepth() const { return depth_; }                   // of the root: -1
  bool IsExpand() const { return expanded_; }
  void SetExpand(bool expand);

  bool IsVisible() const override;
  void SetInternVisible(bool visible) override;
  using PlaceHolder::SetWindow;
  void SetWindow(Window* window, Box* parent, bool init) override;

 private:
  friend class TreeView;
  bool expanded_ = true;
  TreeView* tree_ = nullptr;
  TreeNode* parent_node_ = nullptr;
  int depth_ = -1;
  std::vector<TreeNode*> children_;
};

// Nodes are added to the root node and its children; the list's own functions for that do nothing and answer true.
class TreeView : public ListBox {
 public:
  TreeView();
  ~TreeView() override;
  TreeNode* GetRootNode() const { return root_.get(); }

  bool Add(Control* control) override { return true; }
  bool AddAt(Control* control, int index) override { return true; }
  bool Remove(Control* control) override { return true; }
  bool RemoveAt(int index) override { return true; }
  void RemoveAll() override {}
  using PlaceHolder::SetWindow;
  void SetWindow(Window* window, Box* parent, bool init) override;
  void SetAttribute(std::string_view name, std::string_view value) override;

 private:
  friend class TreeNode;
  std::unique_ptr<TreeNode> root_;
  int indent_ = 0;
};

}  // namespace ui
