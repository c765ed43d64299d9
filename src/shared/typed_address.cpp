/*
 * Turns what somebody types or pastes for a mail address or a host into a plain ASCII form.
 * MakePlain decodes the text character by character and runs first in both readers, so the later
 * searches for brackets, scheme and trailing signs need to know only the ASCII signs.
 */
#include "shared/typed_address.h"

#include <unicode/uchar.h>

#include "platform/base/ascii.h"
#include "shared/address_text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

bool IsUnseen(char32_t character) {
  const auto code = static_cast<UChar32>(character);
  return u_isUWhiteSpace(code) || u_iscntrl(code) || u_hasBinaryProperty(code, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

}  // namespace

std::string MakePlain(std::string_view text) {
  constexpr char32_t kFirstWide = 0xFF01, kLastWide = 0xFF5E, kWideFullStop = 0x3002;
  std::string plain;
  for (size_t position = 0; position < text.size();) {
    char32_t character = NextCharacter(text, &position);
    if (IsUnseen(character)) continue;
    // The wide forms stand in the order of ASCII, so one shift serves them: U+FF20 gives 0xFF20 -
    // 0xFF01 + 0x21 = 0x40, "@".
    if (character >= kFirstWide && character <= kLastWide) character = character - kFirstWide + U'!';
    AppendCharacter(character == kWideFullStop ? U'.' : character, &plain);
  }
  return plain;
}

std::string ReadTypedAddress(std::string_view text) {
  constexpr std::string_view kScheme = "mailto:";
  std::string plain = MakePlain(text);
  const size_t open = plain.rfind('<'), close = plain.rfind('>');
  if (open != plain.npos && close != plain.npos && open < close) plain = plain.substr(open + 1, close - open - 1);
  if (platform::EqualsIgnoringCase(std::string_view(plain).substr(0, kScheme.size()), kScheme)) {
    plain = plain.substr(kScheme.size(), plain.find('?') - kScheme.size());
  }
  while (!plain.empty() && std::string_view(".,;").contains(plain.back())) plain.pop_back();
  return ToAsciiAddress(plain);
}

std::string ReadTypedHost(std::string_view text) {
  // The "@" makes the host pass as the domain of an address; it is cut off again afterwards.
  return ToAsciiAddress("@" + MakePlain(text)).substr(1);
}

}  // namespace shared
