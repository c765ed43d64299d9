/*
 * Turns a flat set of contacts into list rows, sorting them by name within one bucket per letter
 * and putting a letter row before the contacts of each bucket that is not empty.
 */
#include "ui/contacts/contact_list_rows.h"

#include <array>

#include "model/lookup/contact_order.h"
#include "shared/pinyin.h"

namespace ui {

ContactRows GroupByLetter(const qx::ContactInfos& contacts) {
  constexpr int kLetters = 26;
  std::array<std::vector<qx::MatchContactResult>, kLetters + 1> buckets;
  for (size_t i = 0; i < contacts.size(); ++i) {
    const entity::ContactEx& contact = contacts[i]->contact;
    const std::string index = shared::SpellName(contact.Name).index_letter;
    const bool letter = index.size() == 1 && index[0] >= 'A' && index[0] <= 'Z';
    // LocalId holds the place in contacts, not an id, so that a sorted result leads back to its
    // contact below. Index "C" goes to bucket 2.
    buckets[letter ? index[0] - 'A' : kLetters].push_back({.LocalId = static_cast<int64_t>(i), .Name = contact.Name});
  }
  ContactRows rows;
  rows.reserve(contacts.size() + buckets.size());
  for (int i = 0; i <= kLetters; ++i) {
    if (buckets[i].empty()) continue;
    qx::ContactOrder::SortByName(&buckets[i]);
    rows.push_back({.text = i < kLetters ? std::string(1, static_cast<char>('A' + i)) : "#"});
    for (const qx::MatchContactResult& one : buckets[i]) {
      rows.push_back({.text = one.Name, .contact = contacts[one.LocalId]});
    }
  }
  return rows;
}

}  // namespace ui
