/*
 * Turns the tree of a message's parts into flat records: contents to be read and attachments to be
 * listed. CollectLeaves() walks the tree and hands down what the multiparts above decide about a
 * part, so that a leaf can be judged without its parents. FillMailFromStructure() goes over the
 * leaves twice, first to learn whether a text has anything in it, then to drop some and make
 * records of the rest. The leaves point into the tree, which has to stay in place meanwhile.
 */
#include <algorithm>

#include "entity/ical.h"
#include "entity/part_kinds.h"
#include "entity/visible_text.h"
#include "platform/base/ascii.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/part.h"
#include "protocol/mime/tnef_parser.h"

// Which part of a message becomes which record of the mail.
namespace mime {
namespace {

struct Leaf {
  const Part* part;
  // If it is a text, whatever its name: it is all there is, comes first, or stands beside other forms of itself.
  bool must_be_body;
  bool is_other_form = false;  // a reader sees another one in its place
  bool is_in_message = false;  // of a digest: its text is read here, its files where the message is opened
  // Calendars are kept out, so that no part is body and calendar at once.
  bool IsBody() const { return !part->is_attachment && !part->IsCalendar() && part->IsText(must_be_body); }
};

// How well the part shows its text, among the forms of an alternative.
int RateForm(const Part& form) {
  int best = 0;
  std::vector<const Part*> waiting{&form};
  while (!waiting.empty()) {
    const Part& part = *waiting.back();
    waiting.pop_back();
    // Children are queued before the kind is checked, so HTML inside a "related" counts for the
    // form that holds it.
    for (const Part& child : part.children) waiting.push_back(&child);
    if (part.kind != Part::Kind::Single || part.is_attachment || part.IsCalendar() || part.size == 0) continue;
    // 3 for HTML, 2 for plain text, 1 for another text; 0 remains for a form with nothing to read.
    if (part.IsText(true)) best = std::max(best, part.IsHTML() ? 3 : part.type == "text/plain" ? 2 : 1);
  }
  return best;
}

const Part* FindBestForm(const Part& alternative) {
  const Part* best = nullptr;
  int best_rate = 0;
  for (const Part& form : alternative.children) {
    // ">=" lets the later of two equal forms win, as senders put the plainest first and the
    // richest last. Plain text and then a "related" with HTML rate 2 and 3, so the second is
    // taken. If all rate 0, it is the last.
    if (const int rate = RateForm(form); rate >= best_rate) {
      best = &form;
      best_rate = rate;
    }
  }
  return best;
}

bool IsWritten(const Part& part) {
  return part.IsHTML() || part.type == "text/plain";
}

// What the other parts go along with. Of a "related" that is the one that it names, else the first that can be read.
const Part* FindOpening(const Part& parent) {
  const std::vector<Part>& children = parent.children;
  if (parent.kind != Part::Kind::Related) return &children.front();
  const auto start = parent.parameters.find("start");
  const std::string id = start == parent.parameters.end() ? "" : ParseContentId(start->second);
  // An empty id is not searched for, as it would match the first child that has none.
  auto opening = id.empty() ? children.end() : std::ranges::find(children, id, &Part::content_id);
  if (opening == children.end()) {
    opening = std::ranges::find_if(
        children, [](const Part& child) { return child.kind != Part::Kind::Single || IsWritten(child); });
  }
  return opening == children.end() ? &children.front() : &*opening;
}

// A text that the opening of a "related" refers to, as a style sheet.
bool IsResource(const Part& parent, const Part& child) {
  return parent.kind == Part::Kind::Related && !(child.content_id.empty() && child.content_location.empty());
}

std::vector<Leaf> CollectLeaves(const Part& root) {
  // A stack of its own instead of recursion, so that deep nesting does not use up the call stack.
  std::vector<Leaf> leaves, waiting{{&root, true}};
  while (!waiting.empty()) {
    // A copy, because the vector changes below.
    const Leaf next = waiting.back();
    waiting.pop_back();
    if (next.part->kind == Part::Kind::Single) {
      leaves.push_back(next);
      // What an enclosed message holds comes after the leaf of the message itself, which keeps its
      // own mark and can still be listed.
      for (const Part& message : next.part->children) waiting.push_back({&message, true, next.is_other_form, true});
      continue;
    }
    const bool alternative = next.part->kind == Part::Kind::Alternative;
    const Part* const best = alternative ? FindBestForm(*next.part) : nullptr;
    const Part* const opening = next.part->children.empty() ? nullptr : FindOpening(*next.part);
    // Pushed backwards, as the last one pushed is read first.
    for (auto child = next.part->children.rbegin(); child != next.part->children.rend(); ++child) {
      const bool opens = &*child == opening;
      const bool is_other = (alternative && &*child != best) || (!opens && IsResource(*next.part, *child));
      const bool must_be_body = alternative || (opens && IsWritten(*child));  // with a name or without
      // Both marks are inherited: what lies below an unused form is unused too. On a picture
      // is_other_form has no effect, because only contents take their Form from it.
      waiting.push_back({&*child, must_be_body, next.is_other_form || is_other, next.is_in_message});
    }
  }
  return leaves;
}

std::string GetExtension(std::string_view type) {
  constexpr std::pair<std::string_view, const char*> kExtensions[] = {
      {"application/msword", ".doc"},
      {"application/ms-tnef", ".dat"},
      {"application/octet-stream", ".bin"},
      {"application/pdf", ".pdf"},
      {"application/pgp-signature", ".asc"},
      {"application/pkcs7-signature", ".p7s"},
      {"application/pkcs7-mime", ".p7m"},
      {"application/rtf", ".rtf"},
      {"application/vnd.ms-excel", ".xls"},
      {"application/vnd.ms-powerpoint", ".ppt"},
      {"application/vnd.openxmlformats-officedocument.presentationml.presentation", ".pptx"},
      {"application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", ".xlsx"},
      {"application/vnd.openxmlformats-officedocument.wordprocessingml.document", ".docx"},
      {"application/x-zip-compressed", ".zip"},
      {"application/zip", ".zip"},
      {"audio/mpeg", ".mp3"},
      {"audio/wav", ".wav"},
      {"image/bmp", ".bmp"},
      {"image/gif", ".gif"},
      {"image/jpeg", ".jpg"},
      {"image/jpg", ".jpg"},
      {"image/png", ".png"},
      {"image/svg+xml", ".svg"},
      {"image/tiff", ".tif"},
      {"image/webp", ".webp"},
      {"message/delivery-status", ".txt"},
      {"message/disposition-notification", ".txt"},
      {"message/rfc822", ".eml"},
      {"text/calendar", ".ics"},
      {"text/csv", ".csv"},
      {"text/html", ".html"},
      {"text/vcard", ".vcf"},
      {"text/x-vcard", ".vcf"},
      {"video/mp4", ".mp4"},
  };
  for (const auto& [known, extension] : kExtensions) {
    if (platform::EqualsIgnoringCase(known, type)) return extension;
  }
  // Other unknown types add nothing to the name.
  return type.starts_with("text/") ? ".txt" : "";
}

// A missing parameter and an empty one look the same to the caller.
std::string GetParameter(const Part& part, const char* name) {
  const auto found = part.parameters.find(name);
  return found == part.parameters.end() ? "" : found->second;
}

entity::MailContentPtr MakeContent(const Part& part, entity::AccountKind account_kind, entity::ContentKind type) {
  entity::MailContentPtr content = entity::CreateMailContentForAccountType(account_kind);
  if (!content) content = std::make_shared<entity::IMFMailContent>();
  content->ContentType = type;
  // Records of another class get just the type, and a calendar its kind.
  if (auto* record = dynamic_cast<entity::IMFMailContent*>(content.get())) {
    record->RemoteId = part.id;
    record->TransferEncoding = TransferEncodingName(part.encoding);
    if (type == entity::kPlainBody && platform::EqualsIgnoringCase(GetParameter(part, "format"), "flowed")) {
      const bool delete_blank = platform::EqualsIgnoringCase(GetParameter(part, "delsp"), "yes");
      // Flowed text is noted behind the name of the encoding, so this has to follow the assignment
      // above.
      record->TransferEncoding += delete_blank ? entity::kFlowedWithoutBlank : entity::kFlowed;
    }
    // Servers report us-ascii when the mail says nothing.
    const std::string charset = GetParameter(part, "charset");
    record->Charset = platform::EqualsIgnoringCase(charset, "us-ascii") ? "" : charset;
  }
  if (type == entity::kCalendarBody) content->calendar_kind = ical::ParseMethod(GetParameter(part, "method"));
  return content;
}

// Up to two bytes more than there are, which only the end of the text tells.
uint64_t GuessDecodedSize(uint64_t size) {
  // 100 bytes are one line, which gives 57, and 22 more, of which 22 / 4 * 3 makes 15: 72 in all.
  // Lines of another length make the guess rougher.
  constexpr uint64_t kLine = 78, kBytesInLine = 57;  // of 76 letters and a line end
  return size / kLine * kBytesInLine + size % kLine / 4 * 3;
}

entity::MailAttachmentPtr MakeAttachment(const Part& part, entity::AccountKind account_kind) {
  entity::MailAttachmentPtr attachment = entity::CreateMailAttachmentForAccountType(account_kind);
  if (!attachment) attachment = std::make_shared<entity::IMFMailAttachment>();
  const bool is_message = platform::EqualsIgnoringCase(part.type, "message/rfc822");
  // A text may name a picture by its address, too.
  const bool has_id = !part.content_id.empty() || !part.type.starts_with("image/");
  const std::string& id = has_id ? part.content_id : part.content_location;
  // The type is not asked here: any part with an id and no attachment mark passes. Messages and
  // TNEF are sorted out below and stay listed.
  const bool is_picture = !id.empty() && !part.is_attachment;
  attachment->AttachmentType =
      is_picture && !is_message && !IsTNEFContentType(part.type) ? entity::kInlineFile : entity::kListedFile;
  attachment->ContentType = part.type;
  attachment->ContentId = id;
  attachment->Name = part.GetName();
  constexpr size_t kMostOfId = 100;  // it is as long as the part lies deep
  if (attachment->Name.empty()) {
    // The id 2.1 and application/pdf give "attachment-2.1.pdf".
    attachment->Name = "attachment-" + part.id.substr(0, kMostOfId) + GetExtension(part.type);
  }
  attachment->Size = part.encoding == TransferEncoding::Base64 ? GuessDecodedSize(part.size) : part.size;
  if (auto* record = dynamic_cast<entity::IMFMailAttachment*>(attachment.get())) {
    record->RemoteId = part.id;
    record->TransferEncoding = TransferEncodingName(part.encoding);
    record->DispositionFileName = part.filename;
  } else if (auto* other = dynamic_cast<entity::ActiveSyncMailAttachment*>(attachment.get())) {
    // No RemoteId is set for this kind of record.
    other->TransferEncoding = TransferEncodingName(part.encoding);
    other->DispositionFileName = part.filename;
  }
  return attachment;
}

}  // namespace

void FillMailFromStructure(
    const Part& root, entity::AccountKind account_kind, entity::Mail* mail,
    const std::function<void(const Part&, entity::MailContent*, entity::MailAttachment*)>& made) {
  const std::vector<Leaf> leaves = CollectLeaves(root);
  // Has to be known before the first record is made, because an empty body may come ahead of the
  // text that makes it needless.
  const bool has_text =
      std::ranges::any_of(leaves, [](const Leaf& leaf) { return leaf.IsBody() && leaf.part->size > 0; });
  bool has_body = false, has_calendar = false;
  for (const Leaf& leaf : leaves) {
    const Part& part = *leaf.part;
    // The first calendar that is used becomes a content; a later one goes to the attachments.
    const bool is_body = leaf.IsBody(), is_calendar = part.IsCalendar() && !part.is_attachment && !has_calendar;
    // When all bodies are empty the first one stays, so that the mail still has one.
    if (is_body && part.size == 0 && (has_text || has_body)) continue;
    // Leaves before has_calendar is set, so a calendar inside an enclosed message does not take
    // the place of the mail's own.
    if (leaf.is_in_message && !is_body) continue;
    if (is_body || is_calendar) {
      const entity::ContentKind type = is_calendar     ? entity::kCalendarBody
                                       : part.IsHTML() ? entity::kHtmlBody
                                                       : entity::kPlainBody;
      mail->contents.push_back(MakeContent(part, account_kind, type));
      mail->contents.back()->Form = leaf.is_other_form ? entity::kOtherForm : entity::kShownForm;
      // One of the two pointers is null, which tells what was made. The mail holds the record
      // already; the pointer is only lent.
      if (made) made(part, mail->contents.back().get(), nullptr);
    } else {
      mail->attachments.push_back(MakeAttachment(part, account_kind));
      if (made) made(part, nullptr, mail->attachments.back().get());
    }
    has_body |= is_body;
    has_calendar |= is_calendar;
  }
  // has_calendar is written through meta, so it must exist by then. The attachments are complete
  // when UpdateHasAttachments() is called.
  if (!mail->meta) mail->meta = std::make_shared<entity::MailMeta>();
  mail->UpdateHasAttachments();
  mail->meta->has_calendar = has_calendar;
}

}  // namespace mime
