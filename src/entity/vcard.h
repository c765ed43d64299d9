#pragma once

#include <array>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "entity/contact.h"

// Cards in vCard 3.0. Lines that the client does not interpret survive reading and writing byte for byte.
namespace vcard {

// ContactDetail::flags.
enum Flag : uint32_t {
  kBegin = 0x1,
  kVersion = 0x2,
  kFormattedName = 0x4,
  kName = 0x8,
  kAddress = 0x10,
  kEmailOrTel = 0x20,
  kUid = 0x40,
  kOrganization = 0x100,
  kTitle = 0x200,
  kRole = 0x400,
  kGrouping = 0x1000,
  kMarked = 0x2000,
  kKind = 0x4000,
  kMember = 0x8000,
  kEnd = 0x10000,
};

// Adds to what the record holds; a later single line replaces an earlier one. An earlier title, organisation or note
// goes to the lines that are not interpreted. False, with a part of the card in the record: an empty text, or a group
// that only version 4.0 knows.
bool ReadLines(std::string_view text, entity::ContactDetail* contact);
void WriteVCard(const entity::ContactDetail& contact, std::string* text);

// These work on the text, line by line, because a record has no room for all that a card may say.
// The card with every line of the others that it lacks, compared by name and value. Its own UID, name, title and their
// like stay the ones that are read, by other programs, too; notes are joined. A second name or birthday, for which
// servers refuse a card, or a second company comes as X-QX-OTHER-N and so on.
std::string MergeCards(std::string_view card, const std::vector<std::string_view>& others);
// What tells people with one name and one address apart. Two cards are of two when their birthdays differ, say, or all
// of their telephone numbers.
struct Traits {
  Traits(std::string_view card);
  auto operator<=>(const Traits&) const = default;
  std::set<std::string>& telephones() { return values.back(); }
  std::array<std::set<std::string>, 4> values;
};
bool AreOfTwo(const Traits& one, const Traits& other);
// What became of `base` in two places: what one of them deleted is gone, what one added is there. Where both changed a
// line of which a card has one, that of `card` is read, and the other comes as above. A base of several cards, one
// behind the other: `card` came of one of them, nobody knows which.
std::string MergeEdits(std::string_view base, std::string_view card, std::string_view edited);
// A group's card that names `uid`, once, in place of the old ones.
std::string ReplaceMembers(std::string_view group, const std::set<std::string>& old_uids, const std::string& uid);

}  // namespace vcard
