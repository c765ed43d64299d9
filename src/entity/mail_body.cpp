/*
 * Chooses the one body that is shown for a mail and gives it as HTML. GetBodyAsHtml prefers HTML
 * to plain text and that to a calendar; GetText converts the charset first, then plain texts and
 * event descriptions are turned into HTML.
 */
#include "entity/ical_component.h"
#include "entity/mail.h"
#include "shared/charset.h"
#include "shared/text_to_html.h"

namespace entity {
namespace {

enum ContentType : uint8_t { kPlain = 0, kHtml = 1, kCalendar = 2 };

std::string GetText(const MailContent& content, const std::string& preferred_charset) {
  // Only an IMFMailContent names a charset; others count as UTF-8. The charset preferred for the
  // mail overrules both.
  const auto* mime = dynamic_cast<const IMFMailContent*>(&content);
  const std::string own = mime ? mime->Charset : "utf-8";
  return shared::ConvertCharsetToUtf8(*content.OrigBody, preferred_charset.empty() ? own : preferred_charset);
}

std::string GetDescriptionOfEvent(const std::string& calendar) {
  const std::optional<std::vector<ical::Component>> components = ical::ParseComponents(calendar);
  if (!components || components->empty()) return {};
  for (const ical::Component& component : components->front().components) {
    if (component.name != "VEVENT") continue;
    const std::string html = component.GetText("X-ALT-DESC");
    // The first event decides, even if it has no description: later ones are not asked.
    return html.empty() ? shared::ConvertTextToHtml(component.GetText("DESCRIPTION")) : html;
  }
  return {};
}

}  // namespace

std::string Mail::GetBodyAsHtml() const {
  // The type is the outer loop, so an HTML body wins even when a plain one stands before it. The
  // first body with content ends the search; bodies are not joined.
  for (const uint8_t type : {kHtml, kPlain, kCalendar}) {
    for (const MailContentPtr& content : contents) {
      if (content->ContentType != type || !content->OrigBody || content->OrigBody->empty()) continue;
      const std::string text = GetText(*content, meta ? meta->PreferredCharset : "");
      if (type == kHtml) return text;
      return type == kPlain ? shared::ConvertTextToHtml(text) : GetDescriptionOfEvent(text);
    }
  }
  return {};
}

}  // namespace entity
