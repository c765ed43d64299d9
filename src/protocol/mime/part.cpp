/*
 * Classifies the parts of a parsed message and finds the charset that its texts name.
 * SetDisposition turns the disposition, Content-ID, type and name into two flags. FindTextCharset
 * relies on is_attachment, so the flags have to be settled before it runs.
 */
#include "protocol/mime/part.h"

#include <algorithm>

#include "platform/base/ascii.h"

namespace mime {
namespace {

using platform::EqualsIgnoringCase;

// Programs write US-ASCII without looking. Of the Unicode ones UTF-8 shows by itself, and a header can't have others:
// in UTF-16 it would lose its addresses.
bool IsUsedInHeaders(std::string_view charset) {
  return !EqualsIgnoringCase(charset, "us-ascii") && !EqualsIgnoringCase(charset.substr(0, 4), "utf-");
}

}  // namespace

// With an empty value, a named image/png becomes an attachment, with a Content-ID it becomes
// inline, and a named text/plain without one keeps both flags false. An explicit "attachment" wins
// over a Content-ID.
void Part::SetDisposition(std::string_view value) {
  is_attachment = EqualsIgnoringCase(value, "attachment");
  is_inline = !is_attachment && (!content_id.empty() || EqualsIgnoringCase(value, "inline"));
  // A named text may be the body all the same: its place decides.
  if (kind == Kind::Single && !is_inline && !type.starts_with("text/") && !GetName().empty()) is_attachment = true;
}

std::string Part::GetName() const {
  if (!filename.empty()) return filename;
  const auto name = parameters.find("name");
  return name == parameters.end() ? "" : name->second;
}

bool Part::IsText(bool force) const {
  // Programs read these.
  for (const char* data : {"text/rfc822-headers", "text/vcard", "text/x-vcard"}) {
    if (EqualsIgnoringCase(type, data)) return false;
  }
  // At least one letter must follow "text/". A name makes a text count as a file unless force is
  // set.
  return type.size() >= 6 && EqualsIgnoringCase(std::string_view(type).substr(0, 5), "text/") &&
         (force || GetName().empty());
}

bool Part::IsHTML() const {
  return EqualsIgnoringCase(type, "text/html");
}

bool Part::IsCalendar() const {
  return EqualsIgnoringCase(type, "text/calendar");
}

std::string FindTextCharset(const Part& root) {
  std::vector<const Part*> waiting{&root};
  while (!waiting.empty()) {
    const Part& part = *waiting.back();
    waiting.pop_back();
    const auto charset = part.parameters.find("charset");
    if (charset != part.parameters.end() && !part.is_attachment) {
      // The first charset found ends the search even when it is unfit for headers; later texts are
      // not asked.
      return IsUsedInHeaders(charset->second) ? charset->second : "";
    }
    if (part.kind == Part::Kind::Single) continue;
    // Children are pushed in reverse so that the first is popped first, which gives the order of
    // the message without recursion.
    for (auto child = part.children.rbegin(); child != part.children.rend(); ++child) waiting.push_back(&*child);
  }
  return {};
}

Part::Kind GetKindOfMultipart(std::string_view subtype) {
  constexpr std::pair<std::string_view, Part::Kind> kKinds[] = {
      {"related", Part::Kind::Related},   {"alternative", Part::Kind::Alternative}, {"digest", Part::Kind::Digest},
      {"parallel", Part::Kind::Parallel}, {"signed", Part::Kind::Signed},
  };
  for (const auto& [name, kind] : kKinds) {
    if (EqualsIgnoringCase(name, subtype)) return kind;
  }
  return Part::Kind::Mixed;
}

}  // namespace mime
