#pragma once

#include <string>
#include <string_view>

namespace shared {

// Decodes named and numeric character references, once; what is none stays as it is.
std::string UnescapeHtmlEntities(std::string_view text);
// The five characters < > & " '.
std::string EscapeForHtml(std::string_view text);

}  // namespace shared
