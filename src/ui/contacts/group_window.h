#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>

#include "model/notify/contact_records.h"
#include "ui/base/dialog_window.h"

namespace ui {

class RichEdit;

using GroupWindowCallback = std::function<void(int64_t cid, const std::string& name)>;  // it is made, or renamed

// Ask for the name of a group. `members`: UIDs of contacts that a new one begins with; members_next: the user chooses
// them afterwards, and the callback is not called. UI thread.
void ShowCreateGroupWindow(WindowId parent, std::set<std::string> members, bool members_next,
                           GroupWindowCallback done = {});
void ShowRenameGroupWindow(WindowId parent, int64_t cid, const std::string& name, GroupWindowCallback done = {});

class GroupWindow final : public DialogWindow {
 public:
  // cid 0: a new group.
  GroupWindow(std::string id, int64_t cid, std::string name, std::set<std::string> members, bool members_next,
              GroupWindowCallback done);

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void Confirm();
  const char* CheckName(const std::string& name) const;  // the text id of what is wrong with it; null: nothing
  void DidCreate(const qx::GroupInfoPtr& group);
  void ShowError(const char* text_id);  // null: none

  const int64_t cid_;
  const std::string old_name_;
  const std::set<std::string> members_;
  const bool members_next_;
  const GroupWindowCallback done_;
  RichEdit* name_ = nullptr;
};

}  // namespace ui
