/*
 * Chooses which contents of a mail are to be seen and gives them as HTML or as plain text.
 * GetShownForms picks among the alternative forms, and GetVisibleTexts adds the fallbacks for
 * forms that say nothing. ReadBody then decodes the bytes of one content, and ReadAsHtml or
 * ReadVisibleText brings it into the form wanted. GetVisibleHtml and GetVisibleText run this path
 * for a whole mail; the latter bypasses it for a mail under suspicion of having caused a crash.
 */
#include "entity/visible_text.h"

#include <algorithm>

#include "entity/ical_component.h"
#include "entity/mail.h"
#include "entity/part_kinds.h"
#include "entity/reading_number.h"
#include "platform/base/ascii.h"
#include "platform/system/crash_mark.h"
#include "shared/charset.h"
#include "shared/flowed_text.h"
#include "shared/html_entities.h"
#include "shared/html_parser.h"
#include "shared/html_rewriter.h"
#include "shared/html_text.h"
#include "shared/html_tokens.h"
#include "shared/text.h"
#include "shared/text_to_html.h"
#include "shared/utf8.h"

namespace entity {
namespace {

bool IsHtml(const MailContentPtr& content) {
  return content->ContentType == kHtmlBody;
}
// The body may be null as well as empty, so this has to be asked before OrigBody is dereferenced.
bool HasText(const MailContentPtr& content) {
  return content->OrigBody && !content->OrigBody->empty();
}

// Some programs send an HTML text without a word beside the plain one that has it all.
bool ShowsNothing(std::string_view html) {
  static constexpr std::string_view kUnseen[] = {"style", "script", "title"},
                                    kPictures[] = {"img", "svg", "image", "video", "picture", "object", "embed"};
  const auto is_one_of = [](const auto& names, std::string_view name) {
    return std::ranges::any_of(names, [name](std::string_view one) { return platform::EqualsIgnoringCase(one, name); });
  };
  shared::HtmlTokenReader reader(html);
  for (shared::HtmlToken token; reader.Next(&token);) {
    if (token.kind == shared::HtmlToken::kStartTag) {
      // A picture is something to see, even in a mail without a word.
      if (is_one_of(kPictures, token.name)) return false;
      if (is_one_of(kUnseen, token.name)) reader.SkipText(token.name);
    } else if (token.kind == shared::HtmlToken::kText) {
      // Entities are decoded first, so that one that stands for a blank is judged as a blank and
      // not by its letters.
      std::string text = shared::UnescapeHtmlEntities(html.substr(token.begin, token.end - token.begin));
      shared::NormalizeWhitespace(&text);
      if (!text.empty()) return false;
    }
  }
  return true;
}

// Reads the first VEVENT of the first calendar and no other. A description in HTML goes before the
// plain one. A calendar that cannot be parsed, or has no event, gives an empty text.
std::string GetDescriptionOfEvent(const std::string& calendar) {
  const std::optional<std::vector<ical::Component>> components = ical::ParseComponents(calendar);
  if (!components || components->empty()) return {};
  for (const ical::Component& component : components->front().components) {
    if (component.name != "VEVENT") continue;
    const std::string html = component.GetText("X-ALT-DESC");
    return html.empty() ? shared::ConvertTextToHtml(component.GetText("DESCRIPTION")) : html;
  }
  return {};
}

// Whatever is neither HTML nor plain is parsed as a calendar, so other kinds must be sorted out
// before.
std::string ReadAsHtml(const MailContent& content, const std::string& chosen_charset) {
  std::string text = ReadBody(content, chosen_charset);
  if (content.ContentType == kHtmlBody) return text;
  return content.ContentType == kPlainBody ? shared::ConvertTextToHtml(text) : GetDescriptionOfEvent(text);
}

// Whatever one text leaves open must not reach into the next. Plain ones leave nothing open.
std::string JoinHtml(const std::vector<MailContentPtr>& contents, const std::string& chosen_charset) {
  constexpr std::string_view kBegin = "<body", kEnd = "</body>";
  std::string styles, bodies;
  for (const MailContentPtr& content : contents) {
    std::string text = ReadAsHtml(*content, chosen_charset);
    if (content->ContentType == kPlainBody) {
      std::erase(text, '\n');  // behind each "<br>": half of what the parser would have to keep
      bodies.append("<div>").append(text).append("</div>\n");
      continue;
    }
    const shared::GumboParser parser(text);
    shared::HTMLRewriter rewriter(parser, shared::HTMLRewriter::kBodyOnly);
    std::string_view body = rewriter.html();
    // A text for which the rewriter gives no complete body adds nothing, neither its body nor its
    // styles.
    if (!body.starts_with(kBegin) || !body.ends_with(kEnd)) continue;
    // Cuts off "<body" but not the rest of that tag, so its attributes move to the div: <body
    // dir="rtl">Hi</body> becomes <div dir="rtl">Hi</div>.
    body = body.substr(kBegin.size(), body.size() - kBegin.size() - kEnd.size());
    bodies.append("<div").append(body).append("</div>\n");
    styles += rewriter.styles();
  }
  // The styles are collected so that they stand before all of the bodies.
  return styles + bodies;
}

// Nothing is decoded, and nothing left out.
std::string ReadAsWritten(const std::vector<MailContentPtr>& contents) {
  std::string all;
  for (const MailContentPtr& content : contents) {
    if (HasText(content)) all += shared::ToValidUtf8(*content->OrigBody) + '\n';
  }
  return all;
}

}  // namespace

// One text of unknown form is enough for all of them to be judged by their type instead. Then
// plain texts go if there is an HTML one, and otherwise all stay.
std::vector<MailContentPtr> GetShownForms(const std::vector<MailContentPtr>& contents) {
  std::vector<MailContentPtr> texts;
  // Relies on the order of the content types: those up to kHtmlBody count as texts.
  std::ranges::copy_if(contents, std::back_inserter(texts),
                       [](const MailContentPtr& content) { return content->ContentType <= kHtmlBody; });
  // Mails that others or earlier versions have stored, and what was packed: HTML is the form to be seen.
  const bool known =
      std::ranges::none_of(texts, [](const MailContentPtr& text) { return text->Form == kFormNotKnown; });
  if (known) {
    std::erase_if(texts, [](const MailContentPtr& text) { return text->Form == kOtherForm; });
  } else if (std::ranges::any_of(texts, IsHtml)) {
    std::erase_if(texts, std::not_fn(IsHtml));
  }
  return texts;
}

// The result may be empty, but a content that is in it has a body, which callers need not check
// again.
std::vector<MailContentPtr> GetVisibleTexts(const std::vector<MailContentPtr>& contents) {
  std::vector<MailContentPtr> texts = GetShownForms(contents), found;
  const auto is_read_html = [](const MailContentPtr& text) {
    return IsHtml(text) && HasText(text) && !ShowsNothing(*text->OrigBody);
  };
  // With a plain "Hello" beside "<p></p>", GetShownForms may have kept just the HTML. As that
  // shows nothing, the plain one is fetched from all contents, not from the texts already sifted.
  if (std::ranges::any_of(texts, IsHtml) && std::ranges::none_of(texts, is_read_html)) {
    std::ranges::copy_if(contents, std::back_inserter(found), [](const MailContentPtr& content) {
      return content->ContentType == kPlainBody && HasText(content);
    });
  }
  // Without a plain text to replace it, even HTML that shows nothing is taken.
  if (found.empty()) std::ranges::copy_if(texts, std::back_inserter(found), HasText);
  if (!found.empty()) return found;
  // A calendar counts only when no text was found, and then the first with a body.
  const auto calendar = std::ranges::find_if(contents, [](const MailContentPtr& content) {
    return content->ContentType == kCalendarBody && HasText(content);
  });
  if (calendar != contents.end()) found.push_back(*calendar);
  return found;
}

std::string ReadBody(const MailContent& content, const std::string& chosen_charset) {
  if (!content.OrigBody) return {};
  // Charset and transfer encoding exist only in this type. Other contents are read as UTF-8, and
  // their lines are not joined.
  const auto* part = dynamic_cast<const IMFMailContent*>(&content);
  std::string text;
  // What the user chose counts, whatever the text looks like.
  if (chosen_charset.empty() || !shared::ConvertFromCharset(*content.OrigBody, chosen_charset, false, &text)) {
    // Also reached when the conversion from the chosen charset fails.
    text = shared::ConvertCharsetToUtf8(*content.OrigBody, part ? part->Charset : "utf-8");
  }
  if (content.ContentType != kPlainBody || !part || !part->TransferEncoding.contains(kFlowed)) return text;
  // The end of the transfer encoding tells which variant of flowed text it is, and JoinFlowedLines
  // has to know that.
  return shared::JoinFlowedLines(text, part->TransferEncoding.ends_with(kFlowedWithoutBlank));
}

// A plain text skips the way through HTML, where its characters would be escaped and its tags
// stripped again.
std::string ReadVisibleText(const MailContent& content, const std::string& chosen_charset) {
  if (content.ContentType == kPlainBody) return ReadBody(content, chosen_charset);
  std::string text;
  shared::StripHtmlTags(ReadAsHtml(content, chosen_charset), &text);
  return text;
}

std::string GetVisibleHtml(const std::vector<MailContentPtr>& contents, const std::string& chosen_charset) {
  const std::vector<MailContentPtr> texts = GetVisibleTexts(contents);
  // A single text keeps its own document, without the rewriter and the div. With none JoinHtml
  // returns an empty string.
  return texts.size() == 1 ? ReadAsHtml(*texts.front(), chosen_charset) : JoinHtml(texts, chosen_charset);
}

std::string GetVisibleText(const std::vector<MailContentPtr>& contents, const std::string& chosen_charset) {
  const uint64_t number = GetNumberOfWords(contents);
  // Asked before any parsing: a suspect mail is returned undecoded, with all of its contents and
  // not just the visible ones.
  if (platform::CrashMark::IsSuspect(number)) return ReadAsWritten(contents);
  // Has to be a named object, so that it lasts until the function returns and covers the parsing
  // in the loop. A temporary would be gone at the end of this line.
  const platform::CrashMark mark(number);
  std::string all;
  for (const MailContentPtr& text : GetVisibleTexts(contents)) {
    // Keeps the last word of one text apart from the first of the next, without a blank line where
    // a break is there already.
    if (!all.empty() && !all.ends_with('\n')) all += '\n';
    all += ReadVisibleText(*text, chosen_charset);
  }
  return all;
}

std::string Mail::GetBodyAsHtml() const {
  // An empty charset stands for no choice, so ReadBody goes by what each content says of itself.
  return GetVisibleHtml(contents, meta ? meta->PreferredCharset : "");
}

}  // namespace entity
