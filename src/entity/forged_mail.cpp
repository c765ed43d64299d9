/*
 * Stores the mark as the extra value 3 in Form of the calendar parts: one marked part is enough
 * when reading, while setting or clearing writes all of them.
 */
#include "entity/forged_mail.h"

#include <algorithm>

#include "entity/part_kinds.h"

namespace entity {
namespace {

constexpr auto kForgedForm = static_cast<TextForm>(3);  // as stored

}  // namespace

bool IsForged(const Mail& mail) {
  return std::ranges::any_of(mail.contents, [](const MailContentPtr& part) {
    return part->ContentType == kCalendarBody && part->Form == kForgedForm;
  });
}

void SetForged(bool forged, Mail* mail) {
  for (const MailContentPtr& part : mail->contents) {
    if (part->ContentType == kCalendarBody) part->Form = forged ? kForgedForm : kShownForm;
  }
}

}  // namespace entity
