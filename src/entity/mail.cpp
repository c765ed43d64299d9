/*
 * Copies a mail and picks its bodies and attachments by their stored type. CopyFrom clones the
 * records through CloneAll, so that a copy can be changed on its own, while the getters hand out
 * pointers to the mail's own records: who changes one changes the mail. None of the functions
 * expects a null record in the lists.
 */
#include "entity/mail.h"
#include "entity/part_kinds.h"

namespace entity {
namespace {

template <class Pointer>
std::vector<Pointer> CloneAll(const std::vector<Pointer>& records) {
  // Clone lets each record make its copy, so an attachment keeps its class and the fields of that
  // class.
  std::vector<Pointer> clones;
  clones.reserve(records.size());
  for (const Pointer& record : records) clones.push_back(record->Clone());
  return clones;
}

std::vector<MailAttachmentPtr> GetOfType(const std::vector<MailAttachmentPtr>& attachments, int32_t type) {
  std::vector<MailAttachmentPtr> found;
  std::ranges::copy_if(attachments, std::back_inserter(found),
                       [type](const MailAttachmentPtr& attachment) { return attachment->AttachmentType == type; });
  return found;
}

}  // namespace

void Mail::CopyFrom(const Mail& other) {
  if (this == &other) return;
  meta = other.meta ? std::make_shared<MailMeta>(*other.meta) : nullptr;
  contents = CloneAll(other.contents);
  attachments = CloneAll(other.attachments);
  huge_attachments = CloneAll(other.huge_attachments);
  // Shared even by a deep copy, since the text is const.
  plain_text = other.plain_text;
}

MailContentPtr Mail::FindContent(uint8_t content_type) const {
  const auto found =
      std::ranges::find(contents, content_type, [](const auto& content) { return content->ContentType; });
  return found == contents.end() ? nullptr : *found;
}

std::vector<MailContentPtr> Mail::GetContentsOfType(uint8_t content_type) const {
  std::vector<MailContentPtr> found;
  std::ranges::copy_if(contents, std::back_inserter(found),
                       [&](const MailContentPtr& content) { return content->ContentType == content_type; });
  return found;
}

bool Mail::HasCalendarContent(bool with_body) const {
  return std::ranges::any_of(contents, [with_body](const MailContentPtr& content) {
    // With with_body, a calendar part whose body is not there does not count.
    return content->ContentType == kCalendarBody && (content->OrigBody || !with_body);
  });
}

MailContentPtr Mail::GetCalendarContent() const {
  return FindContent(kCalendarBody);
}

std::vector<MailAttachmentPtr> Mail::GetAttachmentsOfType1() const {
  return GetOfType(attachments, kInlineFile);
}

std::vector<MailAttachmentPtr> Mail::GetAttachmentsOfType2() const {
  return GetOfType(attachments, kListedFile);
}

// Call it after the attachments have changed; it needs `meta`. Inline files do not count, so a
// mail with nothing but pictures in its text shows no attachments.
void Mail::UpdateHasAttachments() {
  const auto is_listed = [](const MailAttachmentPtr& attachment) { return attachment->AttachmentType == kListedFile; };
  meta->HasAttachments = !huge_attachments.empty() || std::ranges::any_of(attachments, is_listed);
}

}  // namespace entity
