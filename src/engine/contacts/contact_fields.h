#pragma once

#include <string>
#include <string_view>
#include <vector>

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
  kNoteField,
  // Nobody chooses these: the heads of the columns tell them.
  kGivenNameField,
  kMiddleNameField,
  kFamilyNameField,
  kNextAddressField  // the address of another place than that of the columns before
};

std::string_view GetContactFieldName(int field);          // "": none that can be chosen
ContactField GuessContactField(std::string_view header);  // of the column
ContactField GetNameField(std::string_view header);       // which part of the name it holds; kNameField: all of it

// Home and work stand side by side in many tables.
void SeparateAddresses(const std::vector<std::string>& columns, std::vector<int>* fields);

}  // namespace qx
