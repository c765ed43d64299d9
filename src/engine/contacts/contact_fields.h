#pragma once

#include <string_view>

namespace qx {

// What a column of an imported table of contacts may hold.
enum ContactField {
  kNoField,
  kNameField,
  kCompanyField,
  kDepartmentField,
  kPositionField,
  kEmailField,
  kTelephoneField,
  kAddressField,
  kNoteField
};

std::string_view GetContactFieldName(int field);          // "": no such field
ContactField GuessContactField(std::string_view header);  // of the column

}  // namespace qx
