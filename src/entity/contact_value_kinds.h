#pragma once

#include <cstdint>

// What ContactExData::MimeId says, as stored. The value is Data[0].
namespace entity {

enum ContactValueKind : int32_t {
  kNameValue = 1,  // Data: the index letter, the name, its initials, its full pinyin
  kPhoneValue = 2,
  kEmailValue = 3,
  kAddressValue = 4,       // as it is shown
  kOrganizationValue = 5,  // Data[1]: the unit
  kTitleValue = 6,
  kNoteValue = 7,
};

}  // namespace entity
