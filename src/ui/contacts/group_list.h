#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "ui/contacts/contact_list_rows.h"
#include "ui/framework/virtual_list_box.h"

namespace ui {

// What the contacts page can show: everybody, a group, the mail groups, or who works in a department.
struct ContactGroupInfo {
  enum Kind { kNone, kHeading, kAll, kMailQuns, kGroup, kCompanies, kDepartment };  // kCompanies: their heading
  Kind kind = kNone;
  std::string uid;  // of a group; of a department, "" for the company itself
  std::string name;
  int count = 0;        // of contacts, or of mail groups
  int64_t account = 0;  // of a company and its departments
  int depth = 0;
  bool has_children = false;

  bool IsHeading() const { return kind == kHeading || kind == kCompanies; }
  bool IsSelectable() const { return kind != kNone && !IsHeading(); }
  bool operator==(const ContactGroupInfo& other) const {
    return kind == other.kind && uid == other.uid && account == other.account;
  }
};
using ContactGroupInfos = std::vector<ContactGroupInfo>;

ContactGroupInfos MakeContactGroups();                                                      // of the contacts cache
std::function<bool(const ContactRow& row)> MakeGroupFilter(const ContactGroupInfo& group);  // for results of a search
// Those that hold results of a search. quns: how many mail groups it has found.
ContactGroupInfos MakeFoundGroups(const ContactRows& found, int quns);

// UI thread.
class ContactGroupList final : public VListBox2 {
 public:
  struct Callbacks {
    std::function<void()> selected;  // another one is selected now
    std::function<void(const ContactGroupInfo& group)> show_menu;
    std::function<void()> create_group;
  };
  ContactGroupList();
  void SetCallbacks(Callbacks callbacks) { callbacks_ = std::move(callbacks); }

  // Silent. The selected one stays when it is still there, else everybody is.
  void SetGroups(ContactGroupInfos groups);
  const ContactGroupInfo& GetSelected() const { return selected_; }
  void Select(const ContactGroupInfo& group);  // tells it

  void HandleMessage(const EventArgs& args) override;

 private:
  Control* CreateElement() override;
  void FillElement(Control* element, int index) override;
  int GetDataCount() const override { return static_cast<int>(groups_.size()); }
  void OnArrowKeyDown(int key) override;

  void OnItemClicked(const ContactGroupInfo& group);
  bool IsOpen(const ContactGroupInfo& group) const { return open_.contains({group.account, group.uid}); }
  void Open(const ContactGroupInfo& group, bool open);  // shows what is below it, or hides it
  void Unfold();

  Callbacks callbacks_;
  ContactGroupInfos all_, groups_;                  // those that are shown
  std::set<std::pair<int64_t, std::string>> open_;  // account and uid
  ContactGroupInfo selected_;
};

}  // namespace ui
