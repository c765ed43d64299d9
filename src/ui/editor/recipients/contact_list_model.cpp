/*
 * Turns recent contacts, mail groups, address book groups and search hits into the flat rows of
 * the contact list. The controller reads the sources and answers with whole sections; the model
 * takes these and derives its rows from them. A row holds only indices into sections_, so a change
 * to sections or their members has to end in Rebuild before GetRow is called again. Which sections
 * are open outlives a model in a static map, written before sections are replaced and read when
 * new ones are shown.
 */
#include "ui/editor/recipients/contact_list_model.h"

#include <algorithm>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "engine/contacts/match_input_contacts_flow.h"
#include "engine/frame/flow_manager.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/mail_qun_cache.h"
#include "model/lookup/contact_order.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_address_provider.h"

namespace ui {
namespace {

using People = MailWriteContactSection::People;

// One map for the whole process. A key that is not in it counts as folded, so at first only these
// two sections are open.
std::map<std::string, bool>& GetExpandedSections() {
  static std::map<std::string, bool> sections = {{kRecentSection, true}, {kMailGroupSection, true}};
  return sections;
}

// At most 20 addresses of active accounts, each once, under the names of the address book.
People ChoosePeople(const qx::ContactMatches& contacts) {
  constexpr size_t kMost = 20;
  const std::set<int64_t> accounts = cache::GetActiveAccountIds(true);
  People people;
  std::set<std::string> seen;
  for (const qx::MatchContactResult& contact : contacts) {
    if (people.size() == kMost) break;
    // The account is tested first: an address skipped for its account does not get into `seen`, so
    // the same address from an active account further down is still taken.
    if (!accounts.contains(contact.AccountId) || !seen.insert(contact.Email).second) continue;
    entity::ContactView known;
    const bool is_known = cache::FindContact(contact.Email, &known);
    // A known name is taken even when it is empty; SetPeople then shows the address instead.
    people.emplace_back(is_known ? known.Name : contact.Name, contact.Email);
  }
  return people;
}

// Gives one pair for each address: a contact with three addresses becomes three pairs of the same
// name, which SetPeople joins again.
People GetPeople(const qx::ContactInfos& contacts) {
  People people;
  for (const qx::ContactInfoPtr& contact : contacts) {
    for (const std::string& address : contact->emails) people.emplace_back(contact->contact.Name, address);
  }
  return people;
}

// Leaves `sorted` and `expanded` false: the order is made when the section is first opened, and
// ShowSections decides whether it is open.
MailWriteContactSection MakeSection(const std::string& key, const std::string& name, const People& people) {
  MailWriteContactSection section{.key = key, .name = name};
  section.SetPeople(people);
  return section;
}

MailWriteContactModel::Sections MakeSections(const qx::ContactMatches& recent) {
  const cache::ContactsCache& contacts = *cache::GetContactsCache();
  MailWriteContactModel::Sections sections = {MakeSection(kRecentSection, "", ChoosePeople(recent))};
  sections[0].sorted = true;  // the newest first
  if (cache::GetAppCloudCache()->HasAnyBinding()) {
    People groups;
    for (const auto& [address, group] : cache::GetMailQunCache()->GetAllQuns()) {
      // A group whose info is not there has no name to show, and one without an address cannot be
      // written to.
      if (group->info && !address.empty()) groups.emplace_back(group->info->Name, address);
    }
    sections.push_back(MakeSection(kMailGroupSection, "", groups));
  }
  std::unordered_set<std::string> grouped;
  for (const qx::GroupInfoPtr& group : qx::GetSortedGroups()) {
    // Somebody in two groups is listed in both. The ids are gathered here for the last section,
    // which can only be cut down to the rest after this loop.
    grouped.insert(group->members.begin(), group->members.end());
    sections.push_back(MakeSection(group->uid, group->name, GetPeople(contacts.GetGroupContactViews(group->uid))));
  }
  qx::ContactInfos others = contacts.GetLocalContactViews();
  std::erase_if(others, [&](const auto& contact) { return grouped.contains(contact->contact.Uid); });
  sections.push_back(MakeSection(kUngroupedSection, "", GetPeople(others)));
  return sections;
}

}  // namespace

// Section.

void MailWriteContactSection::SetPeople(const People& people) {
  // Knows only the members added by this call, so the section should be empty before. Ann with a1,
  // Ann with a2 and a nameless a3 become two members: Ann with a1 and a2, and a3 under its own
  // address.
  std::unordered_map<std::string, size_t> by_name;
  for (const auto& [name, address] : people) {
    if (address.empty()) continue;
    const std::string& shown = name.empty() ? address : name;
    // For a new name the size is the index that the push_back below fills; for a known one emplace
    // changes nothing and gives the index stored before.
    const auto [member, is_new] = by_name.emplace(shown, members.size());
    if (is_new) members.push_back({shown, {}});
    std::vector<std::string>& addresses = members[member->second].addresses;
    if (std::ranges::find(addresses, address) == addresses.end()) addresses.push_back(address);
  }
}

void MailWriteContactSection::SortMembers() {
  // Sets the flag and returns if it was set already. Sections that come in a meaningful order have
  // it set beforehand and so keep that order.
  if (std::exchange(sorted, true)) return;
  std::vector<qx::MatchContactResult> names;
  for (size_t i = 0; i < members.size(); ++i) {
    // The sorter works on match results, so LocalId carries the old index through it: C, A, B come
    // back with the ids 1, 2, 0, and the members are moved in that order.
    names.push_back({.LocalId = static_cast<int64_t>(i), .Name = members[i].name});
  }
  qx::ContactOrder::SortByName(&names);
  std::vector<Member> in_order;
  for (const auto& name : names) in_order.push_back(std::move(members[static_cast<size_t>(name.LocalId)]));
  members = std::move(in_order);
}

// Rows.

void MailWriteContactModel::ShowSections(Sections sections) {
  // Has to come before the two assignments below: it needs the old sections, and the old found_ to
  // know whether they were those of a search.
  SaveExpanded();
  sections_ = std::move(sections);
  found_ = false;
  const std::map<std::string, bool>& expanded = GetExpandedSections();
  for (MailWriteContactSection& section : sections_) {
    const auto known = expanded.find(section.key);
    section.expanded = known != expanded.end() && known->second;
  }
  Rebuild();
}

// When one search follows another, SaveExpanded does nothing, so the state saved at the first one
// stays.
void MailWriteContactModel::ShowFound(MailWriteContactSection found) {
  SaveExpanded();
  found.sorted = true;  // as the search ranks them
  sections_ = {std::move(found)};
  found_ = true;
  Rebuild();
}

// Leaves no rows at all, not even that of the user, until sections or a result are shown again.
void MailWriteContactModel::Clear() {
  SaveExpanded();
  sections_.clear();
  rows_.clear();
}

void MailWriteContactModel::SaveExpanded() const {
  // The section of a search has no heading to fold, so its state is not worth keeping.
  if (found_) return;
  for (const MailWriteContactSection& section : sections_) GetExpandedSections()[section.key] = section.expanded;
}

void MailWriteContactModel::Rebuild() {
  rows_.clear();
  if (!found_) rows_.push_back({ContactRowKind::Myself});
  for (int i = 0; i < static_cast<int>(sections_.size()); ++i) {
    MailWriteContactSection& section = sections_[i];
    // Skipped sections keep their place in sections_, so the index in a row remains right.
    if (section.members.empty()) continue;
    const bool is_group = !section.name.empty();
    if (!found_) rows_.push_back({is_group ? ContactRowKind::GroupSection : ContactRowKind::FixedSection, i});
    if (!found_ && !section.expanded) continue;
    // Must come before AddMembers, whose rows store positions in `members`. A folded section does
    // not get here and is not sorted yet.
    section.SortMembers();
    AddMembers(i);
  }
  // Happens only for a search, as otherwise the row of the user is there.
  if (rows_.empty()) rows_.push_back({ContactRowKind::NothingFound});
}

// One address makes one row; two make three, the name and an item for each address.
void MailWriteContactModel::AddMembers(int section) {
  const auto& members = sections_[section].members;
  for (int i = 0; i < static_cast<int>(members.size()); ++i) {
    const int addresses = static_cast<int>(members[i].addresses.size());
    if (addresses == 1) {
      rows_.push_back({ContactRowKind::SingleAddress, section, i});
      continue;
    }
    rows_.push_back({ContactRowKind::MultiAddressName, section, i});
    for (int address = 0; address < addresses; ++address) {
      rows_.push_back({ContactRowKind::MultiAddressItem, section, i, address});
    }
  }
}

// The index must be below GetRowCount. The result is a copy and stays valid when the rows are
// rebuilt.
MWriteContact MailWriteContactModel::GetRow(int index) const {
  const Row& row = rows_[static_cast<size_t>(index)];
  if (row.kind == ContactRowKind::Myself) return {.kind = row.kind, .address = myself_};
  if (row.kind == ContactRowKind::NothingFound) return {.kind = row.kind};
  // The two kinds above belong to no section; their index is merely the default 0, so they must
  // have returned before this.
  const MailWriteContactSection& section = sections_[row.section];
  MWriteContact contact{.kind = row.kind, .section = section.key, .expanded = section.expanded};
  if (row.kind == ContactRowKind::FixedSection || row.kind == ContactRowKind::GroupSection) {
    contact.name = section.name;
    contact.count = static_cast<int>(section.members.size());
    return contact;
  }
  const MailWriteContactSection::Member& member = section.members[row.member];
  contact.name = member.name;
  contact.recent = section.key == kRecentSection;
  // The name row above several addresses stands for none of them, so its address stays empty.
  if (row.kind != ContactRowKind::MultiAddressName) contact.address = member.addresses[row.address];
  return contact;
}

void MailWriteContactModel::ToggleSection(const std::string& key) {
  const auto section = std::ranges::find(sections_, key, &MailWriteContactSection::key);
  if (section == sections_.end()) return;
  // Changed only in this model for now; SaveExpanded brings it into the shared map later.
  section->expanded = !section->expanded;
  Rebuild();
}

void MailWriteContactModel::RemoveRecent(const std::string& address) {
  const auto section = std::ranges::find(sections_, kRecentSection, &MailWriteContactSection::key);
  if (section == sections_.end()) return;
  for (auto& member : section->members) std::erase(member.addresses, address);
  // A member without addresses would still get a name row from AddMembers. One that goes from two
  // addresses to one becomes a single row.
  std::erase_if(section->members, [](const auto& member) { return member.addresses.empty(); });
  Rebuild();
}

// Reading.

void MailWriteContactController::Load(std::function<void(MailWriteContactModel::Sections)> callback) {
  // More than the 20 that are shown, since ChoosePeople drops repeated addresses and those of
  // inactive accounts.
  constexpr int kNewest = 50;
  load_.Cancel();
  shared::PostTaskForResult(
      shared::QX_DB,
      [] {
        qx::ContactMatches recent;
        storage::QueryRecentContacts(kNewest, &recent);
        return recent;
      },
      load_.ToWeakCallback([callback](const qx::ContactMatches& recent) { callback(MakeSections(recent)); }));
}

void MailWriteContactController::Search(const std::string& text,
                                        std::function<void(MailWriteContactSection)> callback) {
  // Otherwise a late answer to Load could replace the result of the search.
  load_.Cancel();
  found_ = std::move(callback);
  newest_ = text;
  runner_.Submit(text);
}

void MailWriteContactController::Clear() {
  load_.Cancel();
  found_ = nullptr;
  newest_.clear();
  runner_.Reset();
}

void MailWriteContactController::DoSearch(const std::string& text, std::function<void()> done) {
  struct Found {
    std::vector<entity::QunProfile> groups;
    qx::ContactMatches contacts;
  };
  // Shared by both requests below, which fill in their halves in whichever order they answer.
  const auto found = std::make_shared<Found>();
  const auto answer = runner_.BindAnswer([this, text, found, done = std::move(done)] {
    std::ranges::stable_sort(found->groups,
                             [](const auto& a, const auto& b) { return qx::CompareNamesPinyinLast(a.Name, b.Name); });
    People people;
    for (const entity::QunProfile& group : found->groups) people.emplace_back(group.Name, group.Address);
    std::ranges::move(ChoosePeople(found->contacts), std::back_inserter(people));
    // The callback may destroy this object, so `done` is called only if it is still there. An
    // outdated text is not reported, but must still reach `done`, or the runner would stay busy
    // and never start the next one.
    const WeakFlag alive = GetWeakFlag();
    if (const auto callback = found_; callback && text == newest_) callback(MakeSection("", "", people));
    if (!alive.expired()) done();
  });
  // The local copy lasts to the end of this method, so the answer cannot come before both requests
  // were made.
  const auto token = MakeCompletionToken(answer);
  qx::FlowManager::GetInstance()->Get<qx::MatchInputContactsFlowScheduler>()->MatchEx(
      text, [found, token](const qx::ContactMatches& recent, const qx::ContactMatches& others) {
        found->contacts = recent;
        // Recent ones go first: of two entries with the same address ChoosePeople keeps the
        // earlier.
        found->contacts.insert(found->contacts.end(), others.begin(), others.end());
      });
  qx::MailQunSearch::Search(text,
                            [found, token](const std::vector<entity::QunProfile>& groups) { found->groups = groups; });
}

}  // namespace ui
