/*
 * Joins the visible texts of a mail into one string and finds the charset to report for them,
 * taking a body whose pointer is null as not yet come.
 */
#include "storage/mail/mail_text.h"

#include <algorithm>

#include "entity/part_kinds.h"
#include "entity/visible_text.h"
#include "shared/charset.h"

namespace storage {
namespace {

bool HasCome(const std::vector<entity::MailContentPtr>& contents) {
  return std::ranges::any_of(contents,
                             [](const entity::MailContentPtr& content) { return content->OrigBody != nullptr; });
}

}  // namespace

bool ConvertContentToText(const std::vector<entity::MailContentPtr>& contents, std::string* text,
                          std::string* charset) {
  text->clear();
  if (!HasCome(contents)) return false;
  const std::vector<entity::MailContentPtr> texts = entity::GetVisibleTexts(contents);
  const auto is_html = [](const entity::MailContentPtr& content) { return content->ContentType == entity::kHtmlBody; };
  // A single HTML text needs no merging and goes through ReadBody like plain text.
  if (texts.size() > 1 && std::ranges::any_of(texts, is_html)) {
    *text = entity::GetVisibleHtml(contents, *charset);
  } else {
    for (const entity::MailContentPtr& content : texts) {
      if (!text->empty() && !text->ends_with('\n')) *text += '\n';
      *text += entity::ReadBody(*content, *charset);
    }
  }
  // Bodies that have come but show no text are a success, with text empty and charset as it was.
  if (texts.empty() || !charset->empty()) return true;
  const auto* part = dynamic_cast<const entity::IMFMailContent*>(texts.front().get());
  *charset = part ? part->Charset : "utf-8";
  // Reached when an IMFMailContent names no charset; other records count as utf-8.
  if (charset->empty()) *charset = shared::DetectCharset(*texts.front()->OrigBody);
  return true;
}

}  // namespace storage
