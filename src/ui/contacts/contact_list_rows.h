#pragma once

#include <string>
#include <vector>

#include "model/notify/contact_records.h"

namespace ui {

// A row of the contact list: a letter, or a contact.
struct ContactRow {
  std::string text;            // the letter, or the name
  std::string address;         // only of search results
  qx::ContactInfoPtr contact;  // null: a letter
};
using ContactRows = std::vector<ContactRow>;

// Below the first letters of their names, from A to Z; all others come last, below "#". Any thread.
ContactRows GroupByLetter(const qx::ContactInfos& contacts);

}  // namespace ui
