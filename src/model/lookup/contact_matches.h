#pragma once

#include <string>
#include <vector>

#include "entity/search_hit.h"

// Which of the addresses that fit a typed text are proposed, and in which order. `text` is in lower case. Any thread.
namespace qx {

using ContactMatches = std::vector<MatchContactResult>;

// An address stays once for each real name; without one once, rather with its user part as the name than bare.
void RemoveDuplicateMatches(ContactMatches* matches);

// First names that begin with the text, then those whose pinyin or initials do, then names that contain it, then the
// rest. Within each kind the order stays, or is that of the names.
void RankMatches(const std::string& text, bool sort, ContactMatches* matches);

// Addresses of an address book, by what has matched.
struct AddressBookMatches {
  ContactMatches by_name, by_address;
};
struct MatchCandidates {
  ContactMatches recent, local;  // the newest first
  AddressBookMatches personal, others;
};
struct Proposals {
  ContactMatches recent;
  ContactMatches
      others;  // personal contacts, collected addresses, other contacts; an address in the first of them only
};
Proposals MergeMatches(const std::string& text, MatchCandidates candidates);

}  // namespace qx
