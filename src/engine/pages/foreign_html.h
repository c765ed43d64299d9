#pragma once

#include <string>

#include "entity/mail.h"

// HTML of strangers on its way into a page. Any thread.
namespace qx {

// The mail's body, ready to be shown or quoted: cleaned, pictures linked. UTF-8, begins with <style> or <body>. "": the
// mail has none.
std::string MakeBodyHtml(const entity::Mail& mail);
// The same as a whole document for a frame, also of a mail without a text. "": it has not come yet.
std::string MakeBodyDocument(const entity::Mail& mail);
// Any other foreign HTML (translations): cleaned.
std::string CleanForeignHtml(const std::string& html);
// Cleaned HTML as a document that loads pictures and styles and nothing else.
std::string MakeForeignDocument(const std::string& cleaned);
// A JSON text that may stand in a <script>: "<" becomes \u003C, U+2028 and U+2029 are escaped.
std::string EscapeJsonForPage(std::string json);

}  // namespace qx
