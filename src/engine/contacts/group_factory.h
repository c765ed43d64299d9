#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>

#include "model/notify/contact_records.h"

namespace qx {

// What the user does with the groups of the local address book. Each change is stored first; then the contacts cache
// has it and the contacts observers hear of it, so a change that fails shows nowhere. Members are UIDs of contacts, all
// other numbers ids of cards. UI thread.
class GroupFactory {
 public:
  // Reads the whole address book into the cache. From then on it is read again when accounts come or go.
  static void CreateGroupAndContact(std::function<void()> done = {});
  static void EnsureGroupAndContact();  // unless it has been read: for whoever proposes groups or lists contacts

  using CreatedCallback = std::function<void(int64_t cid, const GroupInfoPtr& group)>;  // 0 and null: it failed
  // book: as in GetBookForImport.
  static void CreateGroup(const std::string& name, std::set<std::string> members, CreatedCallback created = {},
                          int64_t book = -1);
  static void ModifyGroup(int64_t cid, const std::string& name);
  static void RemoveGroup(int64_t cid);  // its members stay

  static void AddContacts(int64_t cid, std::set<int64_t> contacts);  // by their cids; one without a UID gets one
  static void DelMembers(int64_t cid, std::set<std::string> members);
  // `before`: the members that the user saw. Those that came or went since then do so still.
  static void SetMembers(int64_t cid, std::set<std::string> before, std::set<std::string> members);
  static void MemberChange(const std::string& member, std::set<int64_t> joined, std::set<int64_t> left);

  // Makes own contacts of those of another address book, in a group when it is not 0. All of them or none.
  static void CopyContacts(std::set<int64_t> cids, int64_t group);
};

}  // namespace qx
