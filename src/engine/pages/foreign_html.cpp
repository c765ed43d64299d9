#include "engine/pages/foreign_html.h"

#include <gumbo.h>

#include <algorithm>
#include <string_view>

#include "engine/pages/harmful_mails.h"
#include "engine/pages/held_pictures.h"
#include "engine/pages/long_text.h"
#include "engine/pages/web_ui_data_loader.h"
#include "entity/attachment_scanners.h"
#include "entity/mail_json.h"
#include "entity/page_html.h"
#include "entity/part_kinds.h"
#include "entity/reading_number.h"
#include "entity/visible_text.h"
#include "platform/base/ascii.h"
#include "platform/system/crash_mark.h"
#include "shared/file_util.h"
#include "shared/html_entities.h"
#include "shared/html_parser.h"
#include "shared/html_rewriter.h"
#include "shared/html_safety.h"
#include "shared/html_tokens.h"
#include "shared/scheme_url.h"
#include "shared/text.h"
#include "shared/text_to_html.h"

namespace qx {
namespace {

constexpr std::string_view kContentId = "cid:";

// Addresses of the inline attachments that are here, by their plain content id.
using Pictures = std::map<std::string, std::string, std::less<>>;

// A mail that is being written may hold parts of another account.
int64_t GetAccount(const entity::Mail& mail, const entity::MailAttachment& part) {
  return part.account_id == 0 && mail.meta ? mail.meta->account_id : part.account_id;
}

Pictures GetPictures(const entity::Mail& mail) {
  Pictures pictures;
  for (const auto& part : mail.attachments) {
    if (part->AttachmentType != entity::kInlineFile || part->ContentId.empty() || part->LocalPath.empty()) continue;
    pictures.emplace(shared::MakePlainContentId(part->ContentId),
                     shared::MakeAttachmentUrl(GetAccount(mail, *part), *part, shared::SanitizeFileName(part->Name)));
  }
  return pictures;
}

// `link` as it stands behind "cid:"; "" for none.
std::string FindPicture(const Pictures& pictures, std::string_view link) {
  const auto found = pictures.find(shared::MakePlainContentId(link));
  return found == pictures.end() ? "" : found->second;
}

// In the places that become "cid:" links again when the text is sent.
class PictureLinker final : public shared::HtmlAttachmentScanner {
 public:
  PictureLinker(const Pictures& pictures, std::string* html) : pictures_(pictures) { Edit(html, kAddresses); }

 private:
  void OnAddress(const shared::HtmlAttribute& address) override {
    const std::string value = address.Value();
    const std::string_view link = shared::TrimAscii(value);
    if (!platform::EqualsIgnoringCase(link.substr(0, kContentId.size()), kContentId)) return;
    const std::string url = FindPicture(pictures_, link.substr(kContentId.size()));
    if (!url.empty()) edits_.push_back({address.position, address.written.size(), '"' + url + '"'});
  }

  std::string OnStyle(std::string_view css) override {
    return shared::CompleteStyleAddresses(css, [this](std::string_view id) { return FindPicture(pictures_, id); });
  }

  const Pictures& pictures_;
};

// A hidden element, from its start tag to its end.
class HiddenElement {
 public:
  // Whether the tag belongs to it, or begins one.
  bool Holds(const shared::HtmlToken& token, std::string_view style) {
    if (open_ > 0) {
      if (token.kind != shared::HtmlToken::kText && token.name == name_) {
        open_ += token.kind == shared::HtmlToken::kStartTag ? 1 : -1;
      }
      return true;
    }
    if (!style.contains("display:none")) return false;
    static constexpr std::string_view kWithoutEnd[] = {"img", "br", "hr", "input", "wbr"};
    if (std::ranges::find(kWithoutEnd, token.name) == std::end(kWithoutEnd)) open_ = 1;
    name_ = token.name;
    return true;
  }

 private:
  std::string_view name_;
  int open_ = 0;  // elements of its kind
};

// Newsletters have styles, or tables within tables, or begin with a table or a box of a certain width or ground. What
// they hide is for the lists of mails.
bool IsLaidOut(std::string_view html) {
  if (html.find("<style") != html.npos) return true;  // in the text itself it would be escaped
  shared::HtmlTokenReader reader(html, 0);
  HiddenElement hidden;
  bool has_text = false;
  int tables = 0;
  for (shared::HtmlToken token; reader.Next(&token);) {
    std::string style;
    shared::HtmlAttribute attribute;
    if (token.kind == shared::HtmlToken::kStartTag && reader.FindAttribute(token, "style", &attribute)) {
      style = attribute.Value();
      std::erase_if(style, [](char c) { return c == ' '; });
    }
    if (hidden.Holds(token, style)) continue;
    if (token.kind == shared::HtmlToken::kText) {
      std::string text(html.substr(token.begin, token.end - token.begin));
      shared::NormalizeWhitespace(&text);
      has_text |= !text.empty();
    } else if (token.name == "table") {
      tables += token.kind == shared::HtmlToken::kStartTag ? 1 : -1;
      if (!has_text || tables > 1) return true;
    } else if (!has_text && (style.contains("width:") || style.contains("background"))) {
      return true;
    }
  }
  return false;
}

// A text without markup is nobody's to be cleaned, and no parser can fail at it. None: the mail has other texts, and
// not their words alone are wanted.
std::optional<std::string> MakeBodyOfPlainText(const entity::Mail& mail, bool words_alone) {
  const std::vector<entity::MailContentPtr> texts = entity::GetVisibleTexts(mail.contents);
  const auto is_plain = [](const entity::MailContentPtr& text) { return text->ContentType == entity::kPlainBody; };
  if (texts.empty() || !(words_alone || std::ranges::all_of(texts, is_plain))) return std::nullopt;
  const std::string text = entity::GetVisibleText(mail.contents, mail.meta ? mail.meta->PreferredCharset : "");
  return "<body>" + shared::ConvertTextToHtml(text) + "</body>";
}

std::string GetSource(const entity::Mail& mail) {
  std::string html = mail.GetBodyAsHtml();
  shared::LocationLinker(&html, mail.attachments);
  return html;
}

// Elements whose text goes on in the line around them.
constexpr std::string_view kInline[] = {"a", "b", "code", "em", "font", "i", "mark", "small", "span", "strong", "u"};

bool HasEndlessLine(std::string_view html) {
  constexpr size_t kEndless = 50'000;
  if (html.size() <= kEndless) return false;
  size_t length = 0;
  shared::HtmlTokenReader reader(html);
  for (shared::HtmlToken token; length <= kEndless && reader.Next(&token);) {
    if (token.kind == shared::HtmlToken::kText) {
      length += token.end - token.begin;
    } else if (std::ranges::count(kInline, token.name) == 0) {
      length = 0;
    }
  }
  return length > kEndless;
}

// Whether anything in the text asks for a width: all else is a column that can be read.
bool HasWidths(std::string_view html) {
  const auto asks = [](std::string_view text) { return platform::ToLowerAscii(text).contains("width"); };
  shared::HtmlTokenReader reader(html);
  for (shared::HtmlToken token; reader.Next(&token);) {
    if (token.kind != shared::HtmlToken::kStartTag) continue;
    if (token.name == "table" || asks(html.substr(token.begin, token.end - token.begin))) return true;
    if (token.name == "style" && asks(reader.SkipText(token.name))) return true;
  }
  return false;
}

// Whether a mark that Chinese fonts have as wide as a Chinese letter stands beside a Western one.
bool HasWesternMarks(std::string_view text) {
  constexpr std::string_view kMarks[] = {"§", "±", "¶", "·", "×", "÷", "‘", "’", "“", "”", "…"};
  const auto is_western = [&](size_t at) {
    return at < text.size() && (text[at] == ' ' || isalnum(static_cast<unsigned char>(text[at])));
  };
  for (size_t at = text.find_first_of("\xC2\xC3\xE2"); at < text.size();
       at = text.find_first_of("\xC2\xC3\xE2", at + 1)) {
    for (std::string_view mark : kMarks) {
      if (text.substr(at).starts_with(mark) && (is_western(at - 1) || is_western(at + mark.size()))) return true;
    }
  }
  return false;
}

// What the font of our pages has as it should be only where letters.css is: some of U+0100 to U+053F, and those marks.
bool NeedsLetters(std::string_view text) {
  return std::ranges::any_of(text, [](char c) { return c >= '\xC4' && c <= '\xD4'; }) || HasWesternMarks(text);
}

// "sans-serif" is the same font, but without what letters.css adds to its name.
std::string NameOurFont(const std::string& html) {
  constexpr std::string_view kOurs = "Noto Sans CJK SC", kAny = "sans-serif";
  constexpr size_t kNear = kOurs.size() + sizeof "&quot;, ";
  std::vector<shared::HtmlEdit> edits;
  const auto name_in = [&](std::string_view css) {
    for (size_t at = css.find(kAny, 1); at < css.size(); at = css.find(kAny, at + 1)) {
      const bool is_whole = std::string_view(" ,:\t\r\n").contains(css[at - 1]) &&
                            std::string_view(" ,;}!\"'\t\r\n").contains(css.substr(at + kAny.size(), 1));
      const bool is_named = css.substr(at - std::min(at, kNear), std::min(at, kNear)).contains(kOurs);
      if (!is_whole || is_named) continue;
      edits.push_back({static_cast<size_t>(css.data() - html.data()) + at, 0, std::string(kOurs) + ","});
    }
  };
  shared::HtmlTokenReader reader(html);
  for (shared::HtmlToken tag; reader.Next(&tag);) {
    if (tag.kind != shared::HtmlToken::kStartTag) continue;
    if (tag.name == "style") name_in(reader.SkipText(tag.name));
    shared::HtmlAttribute attribute;
    if (reader.FindAttribute(tag, tag.name == "font" ? "face" : "style", &attribute)) name_in(attribute.written);
  }
  return shared::ApplyHtmlEdits(html, std::move(edits));
}

// The font of our pages tells by its neighbours to whom a mark belongs, and sees none in bold or slanted text. What
// begins a quotation of such Western letters is drawn by itself, and so is narrow.
std::string SeparateQuotes(const std::string& html) {
  constexpr size_t kQuoteBytes = 3;
  std::vector<shared::HtmlEdit> edits;
  size_t quote = 0;  // that nothing has followed yet; 0: none
  shared::HtmlTokenReader reader(html);
  for (shared::HtmlToken token; reader.Next(&token);) {
    if (token.kind != shared::HtmlToken::kText) {
      if (std::ranges::count(kInline, token.name) == 0) quote = 0;
      if (token.kind == shared::HtmlToken::kStartTag && token.name == "style") reader.SkipText(token.name);
      continue;
    }
    const std::string_view text = std::string_view(html).substr(token.begin, token.end - token.begin);
    if (text.empty()) continue;
    const bool ends_with_quote = text.size() > kQuoteBytes && (text.ends_with("“") || text.ends_with("‘"));
    if (quote && isalnum(static_cast<unsigned char>(text[0]))) {
      edits.push_back(
          {quote, kQuoteBytes, "<span style=\"font-kerning:none\">" + html.substr(quote, kQuoteBytes) + "</span>"});
    }
    quote = ends_with_quote ? token.end - kQuoteBytes : 0;
  }
  return shared::ApplyHtmlEdits(html, std::move(edits));
}

std::string Clean(const shared::GumboParser& parser, shared::PartFinder find_part = {}) {
  shared::HTMLRewriter rewriter(parser, shared::HTMLRewriter::kForPage, std::move(find_part));
  const std::string html = rewriter.styles() + rewriter.html();
  return NeedsLetters(html) ? NameOurFont(SeparateQuotes(html)) : html;
}

// As the sender wrote it: browsers lay a text out by the rules of its time. "": it has none.
std::string GetDocumentType(const shared::GumboParser& parser) {
  const GumboNode* document = parser.GetDocument();
  if (!document || !document->v.document.has_doctype) return {};
  const std::string_view name = document->v.document.public_identifier,
                         address = document->v.document.system_identifier;
  if ((std::string(name) + std::string(address)).find_first_of("\"<>") != std::string::npos) return "<!doctype html>";
  std::string type = "<!doctype html";
  if (!name.empty()) type.append(" PUBLIC \"").append(name) += '"';
  if (!name.empty() && !address.empty()) type.append(" \"").append(address) += '"';
  return type += '>';
}

Layout GetLayout(const shared::GumboParser& parser, std::string_view cleaned) {
  const GumboNode* document = parser.GetDocument();
  if (!IsLaidOut(cleaned)) return Layout::kOurs;
  const bool by_old_rules = document && document->v.document.doc_type_quirks_mode == GUMBO_DOCTYPE_QUIRKS;
  return by_old_rules ? Layout::kSendersByOldRules : Layout::kSenders;
}

// Where the pictures of this mail lie, also those that have yet to come, as a policy names them. No other mail's are
// its business, whatever its text says.
std::string GetPlacesOfPictures(const entity::Mail& mail) {
  constexpr size_t kMost = 1000;  // each picture is compared with each place
  std::string places;
  size_t count = 0;
  for (const auto& part : mail.attachments) {
    if (part->ContentId.empty() || ++count > kMost) continue;
    const std::string url = shared::MakeAttachmentUrl(GetAccount(mail, *part), *part, "");
    places.append(url, 0, url.rfind('/') + 1) += ' ';
  }
  return places;
}

// Held: nothing is loaded from outside. As text: the page offers the mail as it was sent.
enum class Showing { kWhole, kHeld, kAsText };

// All that is guessed of a text: whose type it has, and how wide it runs. mail.css says what that means. `type` counts
// for what its sender has laid out: our own type for the rest needs the rules of today.
std::string MakeDocument(const std::string& cleaned, const std::string& type, Showing showing,
                         const std::string& places_of_pictures = {}) {
  const bool laid_out = IsLaidOut(cleaned);
  std::string document = laid_out ? type : "<!doctype html>";
  document += laid_out ? "<html class=\"laid-out" : "<html class=\"";
  document += HasWidths(cleaned) ? "" : " column";
  document += !laid_out && HasEndlessLine(cleaned) ? " one-way" : "";
  document += showing == Showing::kHeld ? " held\">" : showing == Showing::kAsText ? " as-text\">" : "\">";
  // The policy lets no style in from anywhere, ours least of all.
  document +=
      "<head><meta charset=\"utf-8\"><meta http-equiv=\"Content-Security-Policy\" content=\"default-src 'none'; ";
  const char* const outside = showing == Showing::kHeld ? "" : "http: https: ";
  document.append("img-src ").append(places_of_pictures).append(outside) += "data:; ";
  // Pictures alone come from outside: nobody misses a sender's letters and sounds, but each tells him who reads.
  document += "font-src quorvane://webui/common/ data:; style-src 'unsafe-inline'\"><style data-own>";
  if (NeedsLetters(cleaned)) document += WebUIDataLoader::GetInstance()->LoadFile("common/letters.css").value_or("");
  document += WebUIDataLoader::GetInstance()->LoadFile("common/mail.css").value_or("");
  document += "</style></head>";
  return document.append(cleaned) += "</html>";
}

std::string MakeWholeDocument(const entity::Mail& whole, bool ahead, bool is_cut) {
  const bool as_text = HarmfulMails::GetInstance()->Judge(whole);
  if (as_text && ahead) return {};  // nobody has asked for it
  const platform::CrashMark mark(as_text ? 0 : entity::GetReadingNumber(whole.contents));
  entity::Mail mail = whole;
  const std::string more = ShortenTexts(&mail) || is_cut ? MakeLinkToWholeText(mail.meta->key()) : "";
  if (const auto body = MakeBodyOfPlainText(mail, as_text)) {
    return MakeDocument(*body + more, "", as_text ? Showing::kAsText : Showing::kWhole);
  }
  const std::string source = GetSource(mail);
  const auto is_missing = [](const entity::MailContentPtr& text) { return !text->OrigBody; };
  if (source.empty() && std::ranges::any_of(mail.contents, is_missing)) return {};
  const shared::GumboParser parser(source);
  const Pictures pictures = GetPictures(mail);
  std::string html = Clean(parser, [&](std::string_view id) { return FindPicture(pictures, id); });
  shared::MarkHugeAttachmentBlocks(&html);
  const Showing showing = ahead && !HoldPictures(&html) ? Showing::kHeld : Showing::kWhole;
  return MakeDocument(html + more, GetDocumentType(parser), showing, GetPlacesOfPictures(mail));
}

}  // namespace

std::string MakeBodyHtml(const entity::Mail& mail, Layout* layout) {
  const bool as_text = HarmfulMails::GetInstance()->Judge(mail);
  if (const auto body = MakeBodyOfPlainText(mail, as_text); body || as_text) return body.value_or("");
  const platform::CrashMark mark(entity::GetReadingNumber(mail.contents));
  const std::string source = GetSource(mail);
  if (source.empty()) return {};
  const shared::GumboParser parser(source);
  std::string html = Clean(parser);
  if (layout) *layout = GetLayout(parser, html);
  shared::MarkHugeAttachmentBlocks(&html);
  PictureLinker(GetPictures(mail), &html);
  return html;
}

std::string MakeBodyDocument(const entity::Mail& mail, bool ahead) {
  return MakeWholeDocument(mail, ahead, false);
}

std::string MakeTranslatedDocument(const entity::Mail& mail, const std::string& html, bool is_cut) {
  const auto text = std::make_shared<entity::IMFMailContent>();
  text->OrigBody = std::make_shared<std::string>(html);
  text->Charset = "utf-8";
  entity::Mail translated = mail;
  translated.contents = {text};
  translated.meta = std::make_shared<entity::MailMeta>(*mail.meta);
  translated.meta->PreferredCharset.clear();
  return MakeWholeDocument(translated, false, is_cut);
}

std::string EscapeJsonForPage(std::string json) {
  std::string result;
  result.reserve(json.size());
  for (size_t i = 0; i < json.size(); ++i) {
    if (json[i] == '<') {
      result += "\\u003C";
    } else if (json.compare(i, 3, "\xE2\x80\xA8") == 0 || json.compare(i, 3, "\xE2\x80\xA9") == 0) {
      result += json[i + 2] == '\xA8' ? "\\u2028" : "\\u2029";
      i += 2;
    } else {
      result += json[i];
    }
  }
  return result;
}

}  // namespace qx
