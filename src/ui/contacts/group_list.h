#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ui/contacts/contact_list_rows.h"
#include "ui/framework/virtual_list_box.h"

namespace ui {

// What the contacts page can show: everybody, a group, or the mail groups.
struct ContactGroupInfo {
  enum Kind { kNone, kHeading, kAll, kMailQuns, kGroup };
  Kind kind = kNone;
  std::string uid;  // of a group
  std::string name;
  int count = 0;  // of contacts, or of mail groups

  bool IsSelectable() const { return kind == kAll || kind == kMailQuns || kind == kGroup; }
  bool operator==(const ContactGroupInfo& other) const { return kind == other.kind && uid == other.uid; }
};
using ContactGroupInfos = std::vector<ContactGroupInfo>;

ContactGroupInfos MakeContactGroups();  // of the contacts cache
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

  Callbacks callbacks_;
  ContactGroupInfos groups_;
  ContactGroupInfo selected_;
};

}  // namespace ui
