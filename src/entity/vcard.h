#pragma once

#include <string>
#include <string_view>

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

// Adds to what the record holds; a later single line replaces an earlier one. False, with a part of the card in the
// record: an empty text, or a group card of another address book's making.
bool ReadLines(std::string_view text, entity::ContactDetail* contact);
void WriteVCard(const entity::ContactDetail& contact, std::string* text);

}  // namespace vcard
