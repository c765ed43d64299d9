#pragma once

#include <string>

#include "entity/mail.h"

// HTML of strangers on its way into a page. Any thread.
namespace qx {

// How the read page shows a text: in our own type, as a browser does what its sender has laid out, or that by the rules
// which browsers keep for texts without a document type.
enum class Layout { kOurs, kSenders, kSendersByOldRules };

// The mail's body, ready to be shown or quoted: cleaned, pictures linked. UTF-8, begins with <style> or <body>. "": the
// mail has none.
std::string MakeBodyHtml(const entity::Mail& mail, Layout* layout = nullptr);
// The same as a whole document for a frame, also of a mail without a text. "": it has not come yet. ahead: before it is
// read, so that nothing may come from outside; what that leaves out is held back in the page, or the class "held" says
// that the document has to be loaded anew.
std::string MakeBodyDocument(const entity::Mail& mail, bool ahead = false);
// That of a mail whose text was replaced by `html`, its translation. is_cut: only that of the beginning.
std::string MakeTranslatedDocument(const entity::Mail& mail, const std::string& html, bool is_cut = false);
// A JSON text that may stand in a <script>: "<" becomes \u003C, U+2028 and U+2029 are escaped.
std::string EscapeJsonForPage(std::string json);

}  // namespace qx
