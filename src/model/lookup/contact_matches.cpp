/*
 * Merges the candidates of four sources in the order recent, personal, local, others; the first
 * has a list of its own, the other three share one. One set of addresses travels through all
 * steps, and a source loses the addresses that an earlier one has proposed, so the order of the
 * calls in MergeMatches decides which source wins. Addresses are compared as they are written,
 * letter case included.
 */
#include "model/lookup/contact_matches.h"

#include <algorithm>
#include <array>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "model/lookup/contact_order.h"
#include "platform/base/ascii.h"
#include "shared/pinyin.h"
#include "shared/visible_text.h"

namespace qx {
namespace {

using Addresses = std::unordered_set<std::string>;

void Append(ContactMatches* all, ContactMatches some) {
  all->insert(all->end(), std::make_move_iterator(some.begin()), std::make_move_iterator(some.end()));
}

constexpr size_t kRanks = 5;

// The lowest rank comes first. For the text "an", "Anna" gets 0 and "Susan", where it stands at
// position 3, gets 3. An empty text is found at position 0 of every name, so all get 0.
size_t GetRank(const std::string& text, const MatchContactResult& match) {
  const size_t position = platform::ToLowerAscii(match.Name).find(text);
  if (position != std::string::npos) return position == 0 ? 0 : 3;
  const auto* const pinyin = shared::PinyinTranslator::GetInstance();
  if (match.Pinyin.starts_with(text) || (text.contains(' ') && pinyin->BeginsWithSyllables(match.Name, text))) return 1;
  return match.Initial.starts_with(text) ? 2 : 4;
}

void ProposeAddressBook(const std::string& text, AddressBookMatches book, Addresses* proposed, ContactMatches* all) {
  RemoveDuplicateMatches(&book.by_name);
  RankMatches(text, true, &book.by_name);
  ContactOrder::SortByName(&book.by_address);
  for (ContactMatches* matches : {&book.by_name, &book.by_address}) {
    // The set takes an address once, so of several names for it only the best ranked stays, and a
    // hit by name goes before one by address.
    for (MatchContactResult& match : *matches) {
      if (proposed->insert(match.Email).second) all->push_back(std::move(match));
    }
  }
}

// Strangers have chosen these names, and earlier versions kept also those that read like another address. Nobody who
// types that one wants to write to them.
void DropPoses(const std::string& text, ContactMatches* matches) {
  for (MatchContactResult& match : *matches) {
    if (!shared::NamesOtherAddress(match.Name, match.Email)) continue;
    // Pinyin and initials go too, or GetRank would still lift the match for the name that was
    // taken away.
    for (std::string* const name : {&match.Name, &match.Pinyin, &match.Initial}) name->clear();
  }
  std::erase_if(*matches, [&](const MatchContactResult& match) {
    return match.Name.empty() && !platform::ToLowerAscii(match.Email).contains(text);
  });
}

ContactMatches ProposeCollected(const std::string& text, ContactMatches matches, Addresses* proposed) {
  std::erase_if(matches, [&](const MatchContactResult& match) { return proposed->contains(match.Email); });
  DropPoses(text, &matches);
  RemoveDuplicateMatches(&matches);
  RankMatches(text, false, &matches);
  // Only after the filtering and ranking, so that an address with two real names can stay twice
  // within this source.
  for (const MatchContactResult& match : matches) proposed->insert(match.Email);
  return matches;
}

}  // namespace

void RemoveDuplicateMatches(ContactMatches* matches) {
  struct Best {
    NameKind kind;
    size_t first;
    std::set<std::string_view> further_names;
  };
  // The keys are views into the matches, which must therefore stay unmoved until the loop below is
  // done.
  std::unordered_map<std::string_view, Best> addresses(matches->size());
  std::vector<bool> keep(matches->size());
  for (size_t i = 0; i < matches->size(); ++i) {
    const MatchContactResult& match = (*matches)[i];
    const NameKind kind = GetNameKind(match.Name, match.Email);
    Best& best = addresses.try_emplace(match.Email, Best{kind, i}).first->second;
    if (best.first == i || kind < best.kind) {
      keep[best.first] = false;
      keep[i] = true;
      best = {kind, i};
    } else if (kind == NameKind::kNamed) {
      keep[i] = match.Name != (*matches)[best.first].Name && best.further_names.insert(match.Name).second;
    }
  }
  ContactMatches kept;
  kept.reserve(matches->size());
  for (size_t i = 0; i < keep.size(); ++i) {
    if (keep[i]) kept.push_back(std::move((*matches)[i]));
  }
  *matches = std::move(kept);
}

void RankMatches(const std::string& text, bool sort, ContactMatches* matches) {
  std::array<ContactMatches, kRanks> ranks;
  for (MatchContactResult& match : *matches) ranks[GetRank(text, match)].push_back(std::move(match));
  matches->clear();
  for (ContactMatches& rank : ranks) {
    if (sort) ContactOrder::SortByName(&rank);
    Append(matches, std::move(rank));
  }
}

Proposals MergeMatches(const std::string& text, MatchCandidates candidates) {
  Addresses proposed;
  Proposals proposals;
  proposals.recent = ProposeCollected(text, std::move(candidates.recent), &proposed);
  ProposeAddressBook(text, std::move(candidates.personal), &proposed, &proposals.others);
  Append(&proposals.others, ProposeCollected(text, std::move(candidates.local), &proposed));
  ProposeAddressBook(text, std::move(candidates.others), &proposed, &proposals.others);
  return proposals;
}

}  // namespace qx
