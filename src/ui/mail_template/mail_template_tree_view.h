#pragma once

#include <functional>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "ui/framework/tree_view.h"

namespace ui {

// The mail templates: the user's own ones, and below them those that come with the product. It follows what happens to
// them. UI thread.
class MailTemplateTreeview final : public TreeView {
 public:
  // An empty id: there is none, or no template is to be used.
  using SelectCallback = std::function<void(bool custom, const std::string& id)>;
  // With `create` the list has a row for a new one, and shows the first by itself. Without it a template is chosen for
  // a mail, and the first row is to use none.
  explicit MailTemplateTreeview(SelectCallback selected, std::function<void()> create = {});

  void SelectTemplate(bool custom, const std::string& id);  // tells nobody

 private:
  void Listen(notify::CloudDataDelegate* events, int kind);
  void DoInit() override;
  TreeNode* AddHeading(const char* text_id);
  TreeNode* MakeNode(int kind, const std::string& id, const std::string& name);
  void FillLabel(int kind);
  void Refresh(int kind);
  void ShowCreated(int kind, const std::vector<std::string>& ids);
  void ToggleLabel(TreeNode* label);
  void UpdateLabel(TreeNode* label);
  void DidSelect(int kind, const std::string& id);
  TreeNode* FindNode(int kind, const std::string& id) const;
  void SelectQuietly(TreeNode* node);

  const SelectCallback selected_;
  const std::function<void()> create_;
  TreeNode* labels_[2] = {};  // own, common
  TreeNode* none_ = nullptr;
  int selected_kind_ = 0;
  std::string selected_id_;
  bool quiet_ = false;
  notify::CloudDataDelegate own_events_{notify::NotificationCenter::GetInstance()->mail_templates(0)};
  notify::CloudDataDelegate common_events_{notify::NotificationCenter::GetInstance()->mail_templates(1)};
};

}  // namespace ui
