#include "entity/mail_summary.h"

#include <algorithm>

#include "entity/attachment_scanners.h"
#include "entity/mail.h"
#include "shared/charset.h"
#include "shared/html_text.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

constexpr uint8_t kPlainText = 0, kHtml = 1;

// "" when only the text itself tells.
std::string CharsetOf(const entity::MailContent& content) {
  const auto* part = dynamic_cast<const entity::IMFMailContent*>(&content);
  return part ? part->Charset : "utf-8";
}

std::string MakeSummary(std::string_view text) {
  constexpr int kLetters = 100;
  size_t end = 0;
  for (int letters = 0; letters < kLetters && end < text.size();) letters += !IsWhitespace(NextCharacter(text, &end));
  std::string summary(text.substr(0, end));
  NormalizeWhitespace(&summary);
  return summary;
}

void SetText(entity::Mail* mail, std::string text) {
  mail->meta->Summary = std::make_shared<const std::string>(MakeSummary(text));
  mail->plain_text = std::make_shared<const std::string>(std::move(text));
}

void AddHugeAttachments(const HtmlAttachmentScanner::HugeAttachments& found, entity::Mail* mail) {
  for (const auto& attachment : found) {
    const bool known = std::ranges::any_of(mail->huge_attachments, [&](const entity::MailAttachmentPtr& other) {
      const auto* huge = dynamic_cast<const entity::HugeMailAttachment*>(other.get());
      return huge && huge->HudgeAttachUrl == attachment->HudgeAttachUrl;
    });
    if (known) continue;
    attachment->MailId = mail->meta->LocalId;
    attachment->account_id = mail->meta->account_id;
    mail->huge_attachments.push_back(attachment);
  }
}

// `scanner` null: the first body is enough.
void ReadBodies(entity::Mail* mail, InlineAttachmentScanner* scanner) {
  const bool is_html = mail->FindContent(kHtml) != nullptr;
  bool first = true;
  for (const entity::MailContentPtr& content : mail->GetContentsOfType(is_html ? kHtml : kPlainText)) {
    const std::string_view body = content->OrigBody ? std::string_view(*content->OrigBody) : std::string_view();
    std::string text, converted;
    if (is_html) {
      const std::string_view html = ConvertHtmlToUtf8(body, CharsetOf(*content), &converted);
      if (first) StripHtmlTags(html, &text);
      if (scanner) scanner->Scan(html);
    } else {
      text = ConvertCharsetToUtf8(body, CharsetOf(*content));
    }
    if (std::exchange(first, false)) SetText(mail, std::move(text));
    if (!scanner) break;
  }
  if (first) SetText(mail, "");
}

}  // namespace

void BuildMailSummary(const std::shared_ptr<entity::Mail>& mail) {
  if (mail && mail->meta) ReadBodies(mail.get(), nullptr);
}

void ExamineMailBodies(entity::Mail* mail) {
  if (!mail || !mail->meta) return;
  InlineAttachmentScanner scanner(mail->attachments);
  ReadBodies(mail, &scanner);
  scanner.Finish();
  AddHugeAttachments(scanner.huge_attachments(), mail);
  mail->UpdateHasAttachments();
  mail->meta->HugeAttachmentChecked = true;
}

}  // namespace shared
