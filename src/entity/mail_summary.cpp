/*
 * Draws the summary line, the plain text for searching and the findings about attachments from a
 * mail's bodies. BuildMailSummary and ExamineMailBodies share one pass, ReadBodies, and only the
 * second gives it a scanner, which also sees HTML that the reader does not. TakeFindings carries
 * the results of such a pass over to another record of the same mail. Both ways of adding huge
 * attachments use the link to tell which ones the mail already has.
 */
#include "entity/mail_summary.h"

#include <algorithm>
#include <set>

#include "entity/attachment_scanners.h"
#include "entity/mail.h"
#include "entity/part_kinds.h"
#include "entity/reading_number.h"
#include "entity/visible_text.h"
#include "platform/system/crash_mark.h"
#include "shared/charset.h"
#include "shared/html_text.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

// "" when only the text itself tells.
std::string CharsetOf(const entity::MailContent& content) {
  // Matches ActiveSync parts too, as their class derives from this one. Other classes count as
  // UTF-8.
  const auto* part = dynamic_cast<const entity::IMFMailContent*>(&content);
  return part ? part->Charset : "utf-8";
}

std::string MakeSummary(std::string_view text) {
  constexpr int kLetters = 100;
  size_t end = 0;
  // Whitespace is passed over without being counted, so the cut comes after 100 visible
  // characters. NextCharacter moves `end` by whole characters, so none is split.
  for (int letters = 0; letters < kLetters && end < text.size();) letters += !IsWhitespace(NextCharacter(text, &end));
  std::string summary(text.substr(0, end));
  NormalizeWhitespace(&summary);
  return summary;
}

std::string GetUrl(const entity::MailAttachmentPtr& attachment) {
  const auto* const huge = dynamic_cast<const entity::HugeMailAttachment*>(attachment.get());
  return huge ? huge->HudgeAttachUrl : "";
}

template <class Attachments>
void AddHugeAttachments(const Attachments& found, entity::Mail* mail) {
  std::set<std::string> known;
  for (const entity::MailAttachmentPtr& attachment : mail->huge_attachments) known.insert(GetUrl(attachment));
  for (const auto& attachment : found) {
    // Found ones with a LocalId are passed over. insert() fails for a link already known, so one
    // that occurs twice in the body is added once.
    if (attachment->LocalId != 0 || !known.insert(GetUrl(attachment)).second) continue;
    attachment->MailId = mail->meta->LocalId;
    attachment->account_id = mail->meta->account_id;
    mail->huge_attachments.push_back(attachment);
  }
}

// `scanner` null: only what a reader sees is of interest.
void ReadBodies(entity::Mail* mail, InlineAttachmentScanner* scanner) {
  std::string all, first;
  const uint64_t number = entity::GetReadingNumber(mail->contents);
  // Leaves before anything is parsed, so the scanner sees no HTML of such a mail.
  if (platform::CrashMark::IsSuspect(number)) {                      // it stands in the list, for the user to open
    mail->meta->Summary = std::make_shared<const std::string>(" ");  // of "" the list says that there is no text
    mail->plain_text = std::make_shared<const std::string>();
    return;
  }
  const platform::CrashMark mark(number);
  const uint64_t number_of_words = entity::GetNumberOfWords(mail->contents);
  const std::vector<entity::MailContentPtr> visible = entity::GetVisibleTexts(mail->contents);
  auto next = visible.begin();  // they stand in the same order
  for (const entity::MailContentPtr& content : mail->contents) {
    // One iterator is enough because of that common order. If it differed, visible parts would be
    // taken for hidden ones.
    const bool is_visible = next != visible.end() && *next == content;
    if (is_visible) ++next;
    const bool is_html = content->ContentType == entity::kHtmlBody && content->OrigBody;
    // Hidden HTML is still scanned, but adds nothing to the summary or the text.
    if (!is_visible && !(scanner && is_html)) continue;
    // `converted` is declared outside the call because `html` may point into it until the text has
    // been extracted.
    std::string converted, text;
    const std::string_view html =
        is_html ? ConvertHtmlToUtf8(*content->OrigBody, CharsetOf(*content), &converted) : std::string_view();
    if (scanner && is_html) scanner->Scan(html);
    if (!is_visible) continue;
    // A second mark for the text extraction alone; it ends with this round, while `mark` lasts for
    // the whole pass.
    const platform::CrashMark words(number_of_words);
    is_html ? StripHtmlTags(html, &text) : void(text = entity::ReadVisibleText(*content));
    // Must come before `text` is moved away below. The first part that yields a summary wins.
    if (first.empty()) first = MakeSummary(text);
    // Keeps the last word of one part from joining the first of the next: "ab" and "cd" become
    // "ab\ncd".
    if (!all.empty() && !all.ends_with('\n')) all += '\n';
    all.empty() ? void(all = std::move(text)) : void(all += text);
  }
  mail->meta->Summary = std::make_shared<const std::string>(std::move(first));
  mail->plain_text = std::make_shared<const std::string>(std::move(all));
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
  // Comes after the huge attachments are added, so that they can count.
  mail->UpdateHasAttachments();
  mail->meta->HugeAttachmentChecked = true;
}

// Both mails must have their meta record; neither is tested here. An attachment that `examined`
// lacks keeps its type.
void TakeFindings(const entity::Mail& examined, entity::Mail* mail) {
  for (const entity::MailAttachmentPtr& attachment : mail->attachments) {
    const auto is_same = [&](const auto& other) { return other->LocalId == attachment->LocalId; };
    const auto same = std::ranges::find_if(examined.attachments, is_same);
    if (same != examined.attachments.end()) attachment->AttachmentType = (*same)->AttachmentType;
  }
  AddHugeAttachments(examined.huge_attachments, mail);
  mail->meta->Summary = examined.meta->Summary;
  mail->plain_text = examined.plain_text;
  mail->UpdateHasAttachments();
  mail->meta->HugeAttachmentChecked = true;
}

}  // namespace shared
