#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

namespace storage {

struct DuplicateContacts {
  std::vector<int64_t> contacts;  // contact ids of one person
  std::set<int64_t> groups;       // contact ids of the groups that hold any of them
};

// These write on QX_DB and answer once. UI thread.

// An address that was collected from mail. The address book keeps it.
void ForgetCollectedAddress(const std::string& address, bool from_local, bool from_recent, std::function<void()> done);

class ContactMerger {
 public:
  // Merges each set into one of its contacts, wholly or not at all, and mends the contacts cache. Answers with contact
  // ids: removed, kept and changed, changed groups.
  using MergeCallback = std::function<void(const std::vector<int64_t>& removed, const std::vector<int64_t>& merged,
                                           const std::vector<int64_t>& groups)>;
  static void BatchMergeContacts(const std::vector<DuplicateContacts>& duplicates, MergeCallback callback);
  // Merges the personal contacts that are stored twice. Who asks meanwhile gets the answer of the merge that runs.
  static void MergeContacts(MergeCallback callback);
};

}  // namespace storage
