#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "model/notify/contact_records.h"
#include "ui/base/form_window.h"

namespace ui {

class ChosenMembersList;
class GroupMembersList;

// Lets the user choose the members of a group among all personal contacts. UI thread.
void ShowGroupMembersWindow(const qx::GroupInfoPtr& group);

// A row of the list: a letter, or a contact below it.
struct GroupMemberEntry {
  std::string text, uid;
  int64_t cid = 0;  // 0: a letter
};
using GroupMemberEntries = std::vector<GroupMemberEntry>;
GroupMemberEntries MakeGroupMemberEntries(const qx::ContactInfos& contacts);  // any thread

class GroupMembersWindow final : public FormWindow {
 public:
  static constexpr char kName[] = "GroupMembersWindow";
  explicit GroupMembersWindow(qx::GroupInfoPtr group);

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void Store();
  const char* GetMainButton() const override { return "btn_gm_ok"; }
  void DidSort(std::shared_ptr<const GroupMemberEntries> entries);
  void DidSelect(const GroupMemberEntry& entry, bool selected);
  void ShowChosen();
  bool IsChosen(const GroupMemberEntry& entry) const;

  const qx::GroupInfoPtr group_;
  std::set<std::string> members_;  // also those that the cache does not know
  std::set<int64_t> without_uid_;  // members to be; some programs write cards without one
  GroupMemberEntries chosen_;      // the others, in the order in which they were chosen
  GroupMembersList* list_ = nullptr;
  ChosenMembersList* chosen_list_ = nullptr;
};

}  // namespace ui
