/*
 * Checks and splits mail addresses, and makes up addresses and message ids. SplitMailAddress first
 * has ToAsciiAddress turn the domain into ASCII, then tests the user and each label of the domain.
 * GetMailUser and GetMailDomain rest on it and return its empty strings when it refuses.
 */
#include "shared/address_text.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "platform/base/ids.h"
#include "platform/http/url.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

constexpr size_t kLongestUser = 256, kLongestLabel = 65, kLongestOtherLabel = 63;

bool IsAlphanumeric(char c) {
  const int kind = ClassifyChar(static_cast<uint8_t>(c));
  return kind == 1 || kind == 2;
}

bool IsLabel(std::string_view label, size_t longest) {
  return !label.empty() && label.size() <= longest && IsAlphanumeric(label[0]) &&
         std::ranges::all_of(label, [](char c) { return IsAlphanumeric(c) || c == '-'; });
}

// Of any script, but for the wide letters that input methods write in place of ASCII.
bool IsForeignLetter(char32_t character) {
  const auto code = static_cast<UChar32>(character);
  // Marks count too, because scripts such as Devanagari write vowels with them.
  return character >= 0x80 && (u_isalnum(code) || (U_GET_GC_MASK(code) & U_GC_M_MASK)) &&
         u_getIntPropertyValue(code, UCHAR_EAST_ASIAN_WIDTH) != U_EA_FULLWIDTH;
}

// Such names are for servers with SMTPUTF8. What the others refuse the user hears when he sends.
bool IsInternationalUser(std::string_view text) {
  std::string ascii;
  for (size_t position = 0; position < text.size();) {
    const char32_t character = NextCharacter(text, &position);
    // A foreign letter becomes one "x" and any other foreign character a space, which IsMailUser
    // refuses: "jörg" is tested as "jxrg" and passes, "a€" as "a " and fails. The length limit
    // thus counts characters, not bytes.
    ascii += IsForeignLetter(character) ? 'x' : character < 0x80 ? static_cast<char>(character) : ' ';
  }
  return IsMailUser(ascii);
}

}  // namespace

bool IsMailUser(std::string_view text) {
  constexpr std::string_view kSigns = "+._%-!#$&'*/=?^`{|}~";
  return !text.empty() && text.size() <= kLongestUser && std::ranges::all_of(text, [=](char c) {
    return IsAlphanumeric(c) || kSigns.find(c) != std::string_view::npos;
  });
}

bool SplitMailAddress(std::string_view written, std::string* user, std::string* domain) {
  const std::string address = ToAsciiAddress(std::string(written));
  const size_t at = address.find('@');
  // The first "@" divides, so a second one lands in a label and fails there.
  if (at == std::string_view::npos || !IsInternationalUser(std::string_view(address).substr(0, at))) return false;
  std::string_view rest = std::string_view(address).substr(at + 1);
  int labels = 0;
  for (;; ++labels) {
    const size_t dot = rest.find('.');
    // Without a further dot the label is all that is left. A dot at the end leaves an empty label,
    // which is refused.
    if (!IsLabel(rest.substr(0, dot), labels == 0 ? kLongestLabel : kLongestOtherLabel)) return false;
    if (dot == std::string_view::npos) break;
    rest.remove_prefix(dot + 1);
  }
  if (labels == 0) return false;
  *user = address.substr(0, at);
  *domain = address.substr(at + 1);
  return true;
}

std::string ToAsciiAddress(const std::string& address) {
  const size_t at = address.rfind('@');
  const std::string domain = at == address.npos ? "" : address.substr(at + 1);
  if (std::ranges::all_of(domain, [](char c) { return c >= 0; })) return address;
  // These would end the host or give the URL other parts, and the host alone would come back:
  // "ä.de/x" would lose its "/x".
  if (domain.find_first_of("/\\?#:@[] ") != domain.npos) return address;
  const std::optional<platform::http::Url> url = platform::http::Url::Parse("http://" + domain);
  return url ? address.substr(0, at + 1) + url->host() : address;
}

std::string GetMailUser(std::string_view address) {
  std::string user, domain;
  SplitMailAddress(address, &user, &domain);
  return user;
}

std::string GetMailDomain(std::string_view address) {
  std::string user, domain;
  SplitMailAddress(address, &user, &domain);
  return domain;
}

std::string MakeFakeMailAddress() {
  // Without a dot in its domain, SplitMailAddress refuses this address.
  return platform::NewGuid() + "@quorvane";
}

std::string GenerateMessageId(std::string_view sender) {
  const size_t at = sender.find('@');
  if (at == std::string_view::npos) return MakeFakeMailAddress();
  return platform::NewGuid() + std::string(sender.substr(at));
}

}  // namespace shared
