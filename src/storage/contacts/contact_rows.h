#pragma once

#include <vector>

#include "entity/contact.h"

namespace storage {

// What the tables of contacts say of one card.
struct ContactRows {
  entity::ContactEx contact;
  std::vector<entity::ContactExData> values;
};
ContactRows MakeContactRows(const entity::VCard& vcard, const entity::ContactDetail& detail);

}  // namespace storage
