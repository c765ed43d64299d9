#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "entity/mail_address.h"

namespace mime {

// Header values to UTF-8: unfolded, encoded words decoded, control characters turned into blanks. charset: of letters
// that stand there as they are; "": it is detected, of which a few bytes allow little.
std::string DecodeHeaderText(std::string_view raw, std::string_view charset = {});
// And back: as it is when printable ASCII, else encoded words (UTF-8, Base64, whole characters, 75 characters),
// folded. column: where the value begins in its line. Line breaks in text become blanks.
std::string EncodeHeaderText(std::string_view text, size_t column);

std::vector<entity::MailAddress> ParseAddressField(std::string_view raw, std::string_view charset = {});
std::string FormatAddressField(const std::vector<entity::MailAddress>& addresses, size_t column);

// "text/plain; charset=utf-8": the value in lower case and the parameters, names in lower case, values decoded
// (encoded words, RFC 2231 with its pieces). charset: see DecodeHeaderText.
struct ParameterField {
  std::string value;
  std::map<std::string, std::string> parameters;
};
ParameterField ParseParameterField(std::string_view raw, std::string_view charset = {});
// The same for parameters that are split already, as a server's BODYSTRUCTURE gives them. Of two with one name the
// first counts.
std::map<std::string, std::string> DecodeParameters(const std::vector<std::pair<std::string, std::string>>& raw,
                                                    std::string_view charset = {});
// ";\r\n name=…" in encoded words and ";\r\n filename=…" by RFC 2231, to be put behind the value of a field.
std::string FormatNameParameter(std::string_view name);
std::string FormatFileNameParameter(std::string_view name);
// What a sender calls a file, as a name that disguises nothing.
std::string CleanFileName(std::string_view name);

std::vector<std::string> ParseMessageIds(std::string_view raw);  // without angle brackets
std::string ParseContentId(std::string_view raw);                // the same, for the one of a part
std::string FormatMessageIds(const std::vector<std::string>& ids);
int64_t ParseDate(std::string_view raw);  // ms; 0 when there is none
std::string FormatDate(int64_t ms);       // local zone: Tue, 1 Jul 2025 09:05:00 +0800

}  // namespace mime
