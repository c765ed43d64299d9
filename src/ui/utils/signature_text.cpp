/*
 * Puts the local date in place of "$date$", without leading zeros: a day of 5 stays "5", not "05".
 */
#include "ui/utils/signature_text.h"

#include "platform/base/time.h"
#include "ui/framework/string_util.h"

namespace ui {

std::string FillSignature(std::string html) {
  const platform::CalendarTime today = platform::ToLocal(platform::NowMs());
  ReplaceAll("$date$", FormatString("%d-%d-%d", today.year, today.month, today.day), &html);
  return html;
}

}  // namespace ui
