#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "ui/editor/recipients/match_helper.h"
#include "ui/framework/weak_callback.h"

namespace ui {

// What a row of the contact list beside a mail is.
enum class ContactRowKind {
  Myself = 1,
  FixedSection,  // these two: headings
  GroupSection,
  SingleAddress,
  MultiAddressName,  // has its addresses below it
  MultiAddressItem,
  NothingFound  // in place of all rows
};

struct MWriteContact {
  ContactRowKind kind = ContactRowKind::SingleAddress;
  std::string name, address;
  std::string section;  // key of its section
  int count = 0;        // of people below a heading
  bool recent = false;
  bool expanded = false;
};

struct MailWriteContactSection {
  struct Member {
    std::string name;
    std::vector<std::string> addresses;
  };
  using People = std::vector<std::pair<std::string, std::string>>;  // names and addresses

  // Who has the same name is one member; who has none is named by the address.
  void SetPeople(const People& people);
  void SortMembers();  // once; large sections only when they are opened

  std::string key, name;
  std::vector<Member> members;
  bool sorted = false;
  bool expanded = false;
};

constexpr char kRecentSection[] = "RecentContact", kMailGroupSection[] = "MailQun", kUngroupedSection[] = "NotGroup";

// The rows of the list: the user, and below him the sections with their people, or what a search has found. Which
// sections are open is the same for all windows that open later.
class MailWriteContactModel {
 public:
  using Sections = std::vector<MailWriteContactSection>;

  ~MailWriteContactModel() { SaveExpanded(); }
  void SetMyself(const std::string& address) { myself_ = address; }
  void ShowSections(Sections sections);  // in this order; empty ones do not show
  void ShowFound(MailWriteContactSection found);
  void Clear();

  int GetRowCount() const { return static_cast<int>(rows_.size()); }
  MWriteContact GetRow(int index) const;
  void ToggleSection(const std::string& key);
  void RemoveRecent(const std::string& address);

 private:
  struct Row {
    ContactRowKind kind;
    int section = 0, member = 0, address = 0;
  };
  void Rebuild();
  void AddMembers(int section);
  void SaveExpanded() const;

  std::string myself_;
  Sections sections_;
  bool found_ = false;  // of a search: no headings
  std::vector<Row> rows_;
};

// Reads what the list shows. UI thread; only the newest request is answered.
class MailWriteContactController final : public SupportWeakCallback {
 public:
  void Load(std::function<void(MailWriteContactModel::Sections sections)> callback);
  void Search(const std::string& text, std::function<void(MailWriteContactSection found)> callback);
  void Clear();

 private:
  void DoSearch(const std::string& text, std::function<void()> done);

  std::function<void(MailWriteContactSection)> found_;
  std::string newest_;
  LatestRequestRunner runner_{
      [this](const std::string& text, std::function<void()> done) { DoSearch(text, std::move(done)); }};
  WeakCallbackFlag load_;
};

}  // namespace ui
