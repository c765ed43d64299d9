#pragma once

#include <string>
#include <string_view>

namespace shared {

// The name under which the converter knows what senders call by another: "gb2312" is "gbk". Any other label comes back
// as it is.
std::string NormalizeCharsetName(std::string_view label);

// The most likely charset of a text without a label: what an HTML text says of itself, else what it looks like; "gbk"
// when nothing tells.
std::string DetectCharset(std::string_view bytes);
// "utf-16le" or "utf-16be" for a text in 16-bit units, whatever its label says of them; "" for any other.
std::string FindUtf16(std::string_view bytes, std::string_view label = {});
// UTF-8 with a few broken characters, or cut within the last one. In no other charset would so much of it fit by
// chance.
bool IsDamagedUtf8(std::string_view bytes);

// Any bytes to UTF-8, the way a reader would expect: the declared charset counts unless the text contradicts it, and an
// empty or unknown one is detected. What cannot be read becomes U+FFFD.
std::string ConvertCharsetToUtf8(std::string_view bytes, std::string_view charset = {});

// Exactly this charset. False, and an empty text: there is none of that name, or `strict` met an invalid sequence,
// which otherwise becomes U+FFFD. The text is in Unicode's composed form.
bool ConvertFromCharset(std::string_view bytes, std::string_view charset, bool strict, std::string* utf8);

// Characters that the charset lacks become its substitute. False, and no bytes: there is no such charset.
bool ConvertUtf8ToCharset(std::string_view text, std::string_view charset, std::string* bytes);

}  // namespace shared
