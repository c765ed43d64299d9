#include "storage/mail/mail_text.h"

#include "shared/charset.h"
#include "shared/html_parser.h"
#include "shared/html_rewriter.h"
#include "shared/text_to_html.h"

namespace storage {

bool ConvertContentToText(const std::vector<entity::MailContentPtr>& contents, std::string* text,
                          std::string* charset) {
  text->clear();
  if (contents.empty() || !contents.front()->OrigBody) return false;
  const std::string& body = *contents.front()->OrigBody;
  // What the user chose counts, whatever the text looks like.
  if (!charset->empty() && shared::ConvertFromCharset(body, *charset, false, text)) return true;
  const auto* part = dynamic_cast<const entity::IMFMailContent*>(contents.front().get());
  *charset = part ? part->Charset : "utf-8";
  if (charset->empty()) *charset = shared::DetectCharset(body);
  *text = shared::ConvertCharsetToUtf8(body, *charset);
  return true;
}

bool ConvertContentToHtml(const std::vector<entity::MailContentPtr>& contents, const std::string& charset,
                          std::string* html) {
  constexpr uint8_t kPlainText = 0;
  std::string text, used = charset;
  html->clear();
  if (!ConvertContentToText(contents, &text, &used)) return false;
  if (contents.front()->ContentType == kPlainText) text = shared::ConvertTextToHtml(text);
  const shared::GumboParser parser(text);
  shared::HTMLRewriter rewriter(parser, shared::HTMLRewriter::kForPage);
  if (!rewriter.styles().empty()) *html = "<style type=\"text/css\">" + rewriter.styles() + "</style>";
  *html += rewriter.html();
  return true;
}

}  // namespace storage
