/*
 * Turns HTML entries that stand for files on a server into attachment records. The three readers
 * each know one layout, with its data in attributes, nested elements or JSON text, and gather
 * link, name, expiry and size from it. They hand these to one builder, which does the last checks
 * and gives null where something does not hold. Sizes with a unit go through one parser, whether
 * they come from a link or from displayed text.
 */
#include "entity/huge_attachment_blocks.h"

#include <gumbo.h>

#include <charconv>

#include "entity/mail_attachment.h"
#include "platform/base/ascii.h"
#include "shared/html_entities.h"
#include "shared/html_parser.h"
#include "shared/json.h"
#include "shared/text.h"

namespace shared {
namespace {

// A missing attribute and a blank one look the same to callers: both are empty. The view points
// into the parsed tree.
std::string_view Attribute(const GumboNode* node, const char* name) {
  const GumboAttribute* attribute = gumbo_get_attribute(&node->v.element.attributes, name);
  return attribute ? TrimAscii(attribute->value) : std::string_view();
}

template <class T>
T ReadNumber(std::string_view text) {
  // from_chars leaves this 0 when there is no number or it overflows, and callers take 0 as
  // unreadable. What follows the digits is ignored: "12abc" gives 12.
  T number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// Milliseconds where the number is too large for seconds.
int64_t ToSeconds(int64_t time) {
  // 1700000000000 becomes 1700000000, while 4294967295 stays as it is.
  return time >= int64_t{1} << 32 ? time / 1000 : time;
}

HugeAttachmentPtr Make(int type, std::string_view link, std::string_view name, int64_t expires, uint64_t size) {
  const std::string url = UnescapeHtmlEntities(link);
  const std::string scheme = platform::ToLowerAscii(url.substr(0, 8));
  if (!scheme.starts_with("http://") && scheme != "https://") return nullptr;
  // 0 is what an unreadable number leaves behind. An expiry of -1 passes, since ReadQQMailEntry
  // gives it for the largest times.
  if (expires == 0 || expires < -1 || size == 0) return nullptr;
  auto attachment = std::make_shared<entity::HugeMailAttachment>();
  attachment->huge_type = type;
  attachment->HudgeAttachUrl = url;
  attachment->Name = name;
  attachment->HudgeAttachExpiredDate = expires;
  attachment->Size = size;
  return attachment;
}

const GumboNode* FindElement(const GumboNode* root, GumboTag tag, const char* attribute) {
  for (HtmlWalk walk(root); walk.Next();) {
    const GumboNode* node = walk.node();
    if (walk.entering() && node->type == GUMBO_NODE_ELEMENT && node->v.element.tag == tag &&
        (!attribute || !Attribute(node, attribute).empty())) {
      return node;
    }
  }
  return nullptr;
}

// Text inside nested elements is left out.
std::string OwnText(const GumboNode* node) {
  std::string text;
  const GumboVector& children = node->v.element.children;
  for (unsigned i = 0; i < children.length; ++i) {
    const auto* child = static_cast<const GumboNode*>(children.data[i]);
    if (child->type == GUMBO_NODE_TEXT) text += child->v.text.text;
  }
  return text;
}

// The service writes "(12.5M, expires …)" into a span of the entry.
bool ReadSizeText(const GumboNode* entry, uint64_t* size) {
  // The search starts at the children because the entry is a span itself and could be found in
  // place of the inner one.
  const GumboVector& children = entry->v.element.children;
  for (unsigned i = 0; i < children.length; ++i) {
    const GumboNode* span = FindElement(static_cast<const GumboNode*>(children.data[i]), GUMBO_TAG_SPAN, nullptr);
    if (!span) continue;
    const std::string text = OwnText(span);
    // Without a parenthesis the second search starts at npos and finds nothing, so testing the
    // comma covers both. "(12.5M, " yields "12.5M", 13107200 bytes.
    const size_t open = text.find('('), comma = text.find(',', open);
    return comma != std::string::npos &&
           ParseSizeWithUnit(TrimAscii(std::string_view(text).substr(open + 1, comma - open - 1)), size);
  }
  return false;
}

}  // namespace

HugeAttachmentPtr ReadMakerEntry(const GumboNode* a) {
  const std::string_view download = Attribute(a, "download");
  const auto expires = ReadNumber<int64_t>(Attribute(a, "expiretime"));
  // Make would let -1 pass, so it has to be refused here.
  if (expires < 1) return nullptr;
  return Make(1, download.empty() ? Attribute(a, "href") : download, Attribute(a, "filename"), ToSeconds(expires),
              ReadNumber<uint64_t>(Attribute(a, "filesize")));
}

HugeAttachmentPtr ReadQQMailEntry(const GumboNode* span) {
  const std::string_view link = Attribute(span, "downloadlink"), expiry = Attribute(span, "expiretime");
  const GumboNode* a = FindElement(span, GUMBO_TAG_A, "href");
  const std::string name(a ? TrimAscii(OwnText(a)) : "");
  if (expiry.empty() || name.empty()) return nullptr;
  const auto expires = ReadNumber<int64_t>(expiry);
  uint64_t size = 0;
  // The link is asked first: "fsize=1.5M&x=1" gives "1.5M". Only if that cannot be read does the
  // displayed text count.
  const size_t parameter = link.rfind("fsize=");
  const std::string_view written = parameter == std::string_view::npos ? "" : link.substr(parameter + 6);
  if (!ParseSizeWithUnit(written.substr(0, written.find('&')), &size) && !ReadSizeText(span, &size)) return nullptr;
  return Make(2, link, name, expires >= 4294967295 ? -1 : expires, size);
}

HugeAttachmentPtr ReadEditorEntry(const GumboNode* xmp) {
  const Json json = JsonRead(OwnText(xmp));
  if (json.Get("type", std::string()) != "bigattach") return nullptr;
  // The defaults of -1 make a missing number fail the range check below.
  const double expires = json.Get("time", -1.0), size = json.Get("size", -1.0);
  constexpr double kLargest = 1e18;
  // Put as a negation so that NaN is refused too. The upper bound keeps both casts within 64 bits.
  if (!(expires >= 1 && expires < kLargest && size >= 1 && size < kLargest)) return nullptr;
  return Make(3, json.Get("url", std::string()), json.Get("name", std::string()),
              ToSeconds(static_cast<int64_t>(expires)), static_cast<uint64_t>(size));
}

bool ParseSizeWithUnit(std::string_view text, uint64_t* size) {
  double number;
  const char* end = text.data() + text.size();
  const auto [unit, error] = std::from_chars(text.data(), end, number);
  // A number without a unit is refused. Only one character behind it is looked at, so "1.5MB"
  // reads like "1.5M", 1572864 bytes.
  if (error != std::errc() || unit == end) return false;
  double bytes = 0;
  switch (platform::ToLowerAscii(*unit)) {
    case 'b':
      bytes = 1;
      break;
    case 'k':
      bytes = 1 << 10;
      break;
    case 'm':
      bytes = 1 << 20;
      break;
    case 'g':
      bytes = 1 << 30;
      break;
    default:
      return false;
  }
  // from_chars also accepts "inf" and "nan"; neither passes here, and so the cast stays in range.
  if (!(number >= 0 && number * bytes < 1e18)) return false;
  *size = static_cast<uint64_t>(number * bytes);
  return true;
}

}  // namespace shared
