#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "entity/search_hit.h"
#include "model/notify/contact_records.h"

namespace qx {

// Any thread.
std::string GetNamePinyin(const std::string& name);  // in full; a name without Chinese characters is its own
// Also by its pinyin or its initials, whatever the letter case and the accents.
bool NameBeginsWith(const std::string& name, const std::string& text);
// The order of groups: an empty name, letters in any case and Chinese by its pinyin, digits, the rest.
bool CompareNames(const std::string& a, const std::string& b);
// The order of contacts. The first byte that differs decides: what is not printable ASCII comes first, by the sound
// of each character, then letters, digits and the rest. Among names that mix the scripts this is no strict order: sort
// with stable_sort only.
bool CompareNamesPinyinLast(const std::string& a, const std::string& b);

// How much a name says that its address does not; the best first.
enum class NameKind { kNamed, kUserNamed, kBare };
NameKind GetNameKind(std::string_view name, std::string_view address);

struct ContactOrder {
  // CompareNamesPinyinLast, then the address. Any thread.
  static void SortByName(std::vector<MatchContactResult>* matches);  // stable
};

GroupInfos GetSortedGroups();  // of the contacts cache, by CompareNames. UI thread

// Ids of personal contacts that are the same person twice. A wrong merge cannot be undone, so account, name and all
// addresses have to agree.
std::vector<std::vector<int64_t>> FindDuplicateContacts(const ContactInfos& contacts);
// Moves the contacts of accounts without a contact server into the address book of the cloud account, when there is
// one. UI thread.
void MoveContactsToCloud();

// Reads the contact views of all active accounts again and fills the contacts cache. Calls during a reading lead to one
// more after it. UI thread.
void ReloadContactViews();

}  // namespace qx
