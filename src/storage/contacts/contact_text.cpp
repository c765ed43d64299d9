/*
 * Joins the four parts of a postal address into one line, largest first and unseparated if all
 * contain CJK characters, else street first with commas.
 */
#include "storage/contacts/contact_text.h"

#include "shared/text.h"

namespace storage {

std::string FormatContactAddress(const entity::ContactPostalAddress& address) {
  const std::string* const parts[] = {&address.street, &address.locality, &address.region, &address.country};
  // In Chinese the largest comes first.
  if (std::ranges::all_of(parts, [](const std::string* part) { return shared::ContainsCjk(*part); })) {
    return address.country + address.region + address.locality + address.street;
  }
  std::string text;
  for (const std::string* part : parts) {
    // The separator depends on the text so far, so empty parts leave no stray comma.
    if (!part->empty()) text += (text.empty() ? "" : ", ") + *part;
  }
  return text;
}

}  // namespace storage
