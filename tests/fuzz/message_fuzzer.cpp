/*
 * Takes a message through header, structure, transfer decoding and the making of bodies, then
 * replaces its subject and parses the header again. The callback checks the offsets of each part
 * and stores the decoded text, which ExamineMailBodies needs afterwards.
 */
#include "entity/mail_summary.h"
#include "protocol/mime/message_header.h"
#include "protocol/mime/part.h"
#include "shared/utf8.h"
#include "tests/fuzz/support.h"

using test::Expect;

// Reads a message as the parser does, but for its files.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  entity::Mail mail;
  mail.meta = std::make_shared<entity::MailMeta>();
  mime::MessageHeader header;
  if (header.Parse(text)) header.FillMailMeta(mail.meta.get());

  const mime::Part root = mime::ParseStructure(text);
  size_t last_end = 0;
  std::pair<size_t, size_t> message;  // the last one of a digest, which holds texts that come next
  mime::FillMailFromStructure(root, entity::kPop, &mail, [&](const mime::Part& part, auto* content, auto* attachment) {
    // Parts stand one behind the other, inside the text.
    const bool is_within = message.first <= part.header && part.end <= message.second;
    // With a digest whose body spans 100 to 500, last_end is 500 when its inner part at 120 to 200
    // is reported; is_within lets that step back pass.
    Expect((last_end <= part.header || is_within) && part.header <= part.body && part.body <= part.end &&
           part.end <= size);
    if (!part.children.empty()) message = {part.body, part.end};
    // A part is given as content or as attachment, never as both or neither.
    Expect(part.size == part.end - part.body && !content == (attachment != nullptr));
    last_end = part.end;
    std::string decoded = mime::DecodeTransfer(text.substr(part.body, part.end - part.body), part.encoding);
    if (content) content->OrigBody = std::make_shared<std::string>(std::move(decoded));
  });
  Expect(!mail.contents.empty() || !mail.attachments.empty());
  shared::ExamineMailBodies(&mail);
  Expect(shared::IsUtf8(*mail.plain_text) && shared::IsUtf8(mail.GetBodyAsHtml()));

  std::string changed(text);
  mime::RemoveHeader(&changed, "Subject");
  mime::AddHeader(&changed, "Subject", "x");
  // Must hold even if the first Parse refused the input.
  Expect(header.Parse(changed) && header.Get("Subject").starts_with("x"));
  return 0;
}
