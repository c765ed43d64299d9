/*
 * Splits the header of a raw message into fields and turns these into a mail's meta data: names,
 * addresses, dates and ids. ReadHeaderFields does the splitting, both for MessageHeader and for
 * RemoveHeader, which cuts fields out of a message. The fields are views, so the text must stay
 * alive and unchanged while they are in use. Parse has to run before the getters and the Fill
 * methods, which read what it stored. Costly decoding runs under a crash mark with a number made
 * from the header; a header under suspicion is taken as it is written.
 */
#include "protocol/mime/message_header.h"

#include <algorithm>

#include "entity/mail.h"
#include "entity/reading_number.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "platform/system/crash_mark.h"
#include "protocol/mime/header_text.h"
#include "protocol/rorav/control_messages.h"
#include "shared/charset.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace mime {
namespace {

constexpr size_t kMostFields = 100'000;  // a hostile header would take many times its size

struct Line {
  std::string_view text;  // without its end
  size_t next = 0;
};

// A last line without a line break ends with the text, and next is then the text's size. "A:
// b\r\nC" read from 0 gives "A: b" and next 6.
Line ReadLine(std::string_view text, size_t begin) {
  const size_t end = std::min(text.find('\n', begin), text.size());
  std::string_view line = text.substr(begin, end - begin);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return {line, std::min(end + 1, text.size())};
}

bool Continues(std::string_view text, size_t at) {
  return at < text.size() && (text[at] == ' ' || text[at] == '\t');
}

// Where the name ends; npos: this is no field.
size_t FindColon(std::string_view line) {
  const size_t colon = line.find(':');
  if (colon == line.npos || colon == 0) return line.npos;
  // Blanks before the colon are tolerated: "Subject : x" has the name "Subject". Blanks inside a
  // name, control characters and bytes above ASCII make it no field.
  const std::string_view name = line.substr(0, line.find_last_not_of(" \t", colon - 1) + 1);
  const bool valid = !name.empty() && std::ranges::all_of(name, [](char c) { return c > ' ' && c < 0x7F; });
  return valid ? colon : line.npos;
}

}  // namespace

size_t ReadHeaderFields(std::string_view text, size_t begin,
                        const std::function<bool(std::string_view line)>& ends_header,
                        std::vector<HeaderField>* fields) {
  // The caller's vector may hold fields already; this tells whether the present header added one.
  const size_t before = fields->size();
  size_t at = begin;
  size_t stray = text.npos;  // a line that is no field; a second one shows that the body has begun
  while (at < text.size()) {
    const Line line = ReadLine(text, at);
    if (line.text.empty()) {
      // A lone stray line before the empty line is no header: "hello\n\nbody" gives begin, so the
      // whole text counts as body. An empty line right at begin is an empty header, and the body
      // follows it.
      const bool has_fields = stray == text.npos || fields->size() > before;
      return has_fields ? line.next : begin;
    }
    if (ends_header && line.text.starts_with("--") && ends_header(line.text)) break;
    const size_t colon = FindColon(line.text);
    if (colon == text.npos) {
      if (stray != text.npos || line.text.starts_with("--")) break;  // a delimiter: the empty line is missing
      stray = at;
      at = line.next;
      continue;
    }
    // A field after a single stray line shows that the header goes on; the stray line is passed
    // over.
    stray = text.npos;
    Line last = line;
    while (Continues(text, last.next)) last = ReadLine(text, last.next);
    // The value runs from behind the colon to the end of the last continuation line, with the line
    // breaks between them. The pointers may be subtracted because both lines are views of the same
    // text.
    const char* const value = line.text.data() + colon + 1;
    const char* const end = last.text.data() + last.text.size();
    // Fields above the limit are dropped, but reading continues, so the begin of the body is still
    // found.
    if (fields->size() < kMostFields) {
      fields->push_back({shared::TrimAscii(line.text.substr(0, colon)), {value, static_cast<size_t>(end - value)}});
    }
    at = last.next;
  }
  // After two stray lines the body begins at the first: in "A: b\nfoo\nbar" that is 5, not 9. A
  // text that ends within its header gives its size.
  return std::min(stray, at);
}

size_t FindMessageBegin(std::string_view text) {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  size_t begin = text.starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0;
  while (begin < text.size()) {
    const Line line = ReadLine(text, begin);
    // The colon in the time of a mailbox line has blanks before it, within what would be the name,
    // so FindColon rejects it. "From : x" is a real field and stays.
    const bool is_mark = line.text.starts_with("From ") && FindColon(line.text) == text.npos;
    // A last line without a line break is not skipped, even if it looks like a mark.
    if ((!line.text.empty() && !is_mark) || text[line.next - 1] != '\n') break;
    begin = line.next;
  }
  return begin;
}

bool MessageHeader::Parse(std::string_view text) {
  fields_.clear();
  size_ = ReadHeaderFields(text, FindMessageBegin(text), nullptr, &fields_);
  // Made from the header alone, so it differs from the number MessageParser makes from the whole
  // message.
  number_ = entity::GetReadingNumber(text.substr(0, size_));
  return !fields_.empty();
}

std::string_view MessageHeader::Get(std::string_view name) const {
  const auto found = std::ranges::find_if(
      fields_, [name](const HeaderField& field) { return platform::EqualsIgnoringCase(field.name, name); });
  return found == fields_.end() ? std::string_view() : shared::TrimAscii(found->value);
}

std::vector<std::string_view> MessageHeader::GetAll(std::string_view name) const {
  std::vector<std::string_view> values;
  for (const HeaderField& field : fields_) {
    if (platform::EqualsIgnoringCase(field.name, name)) values.push_back(shared::TrimAscii(field.value));
  }
  return values;
}

std::vector<entity::MailAddress> MessageHeader::GetAddresses(std::string_view name, std::string_view charset) const {
  std::vector<entity::MailAddress> addresses;
  for (const std::string_view value : GetAll(name))
    std::ranges::move(ParseAddressField(value, charset), std::back_inserter(addresses));
  return addresses;
}

entity::MailAddress MessageHeader::GetAddress(std::string_view name, std::string_view charset) const {
  const std::string_view value = Get(name);
  std::vector<entity::MailAddress> addresses = ParseAddressField(value, charset);
  // A sender without an address still has a name to be shown.
  return addresses.empty() ? entity::MailAddress(DecodeHeaderText(value, charset), "") : std::move(addresses.front());
}

int64_t MessageHeader::GetReceivedDate() const {
  // Servers put their field in front, so the first one is from the last server on the way. Its
  // date stands behind the last semicolon.
  const std::string_view received = Get("Received");
  const size_t date = received.rfind(';');
  return date == received.npos ? 0 : ParseDate(received.substr(date + 1));
}

void MessageHeader::FillNames(entity::MailMeta* meta, std::string_view charset) const {
  meta->Subject = DecodeHeaderText(Get("Subject"), charset);
  meta->Froms = GetAddress("From", charset);
  meta->Tos = GetAddresses("To", charset);
  meta->Ccs = GetAddresses("Cc", charset);
  meta->Bccs = GetAddresses("Bcc", charset);
}

void MessageHeader::GuessCharset(entity::Mail* mail) const {
  if (platform::CrashMark::IsSuspect(number_)) return;
  const platform::CrashMark mark(number_);
  constexpr size_t kEnough = 16 << 10;
  std::string header, text;
  for (const HeaderField& field : fields_) {
    // Fields in valid UTF-8 need no guess and would only blur the sample.
    if (!shared::IsUtf8(field.value)) header.append(field.value) += '\n';
  }
  if (header.empty()) return;
  std::vector<entity::IMFMailContent*> unnamed;
  for (const entity::MailContentPtr& content : mail->contents) {
    auto* const part = dynamic_cast<entity::IMFMailContent*>(content.get());
    // us-ascii counts as no name, because a body that gets past the UTF-8 test below has bytes
    // outside ASCII.
    const bool is_named = part && !part->Charset.empty() && !platform::EqualsIgnoringCase(part->Charset, "us-ascii");
    if (!part || is_named || !part->OrigBody || shared::IsUtf8(*part->OrigBody)) continue;
    // The first such body gives the sample, at most 16384 bytes of it; the charset found is then
    // set for the others as well.
    if (text.empty()) text = part->OrigBody->substr(0, kEnough) + '\n';
    unnamed.push_back(part);
  }
  const std::string charset = shared::DetectCharset(text + header);
  for (entity::IMFMailContent* const part : unnamed) part->Charset = charset;
  // Decodes the names again with the guessed charset, over what FillMailMeta wrote before.
  FillNames(mail->meta.get(), charset);
  mail->meta->Sender = GetAddress("Sender", charset);
  mail->meta->ReplyTos = GetAddresses("Reply-To", charset);
}

void MessageHeader::FillAsWritten(entity::MailMeta* meta) const {
  constexpr size_t kEnough = 1000;
  // Cutting comes before ToValidUtf8, since the cut may fall inside a character.
  meta->Subject = shared::ToValidUtf8(Get("Subject").substr(0, kEnough));
  const std::string from = shared::ToValidUtf8(shared::TrimAscii(Get("From")).substr(0, kEnough));
  // Without a '<', rfind gives npos and begin wraps to 0: the whole text is then the address and
  // the name is empty. In "Ann <x>" begin is 5 and end 6, which gives the name "Ann" and the
  // address "x".
  const size_t begin = from.rfind('<') + 1, end = from.find('>', begin);
  const std::string name(shared::TrimAscii(std::string_view(from).substr(0, begin == 0 ? 0 : begin - 1)));
  meta->Froms = entity::MailAddress(name, from.substr(begin, end - begin));
}

void MessageHeader::FillMailMeta(entity::MailMeta* meta, std::string_view charset) const {
  if (platform::CrashMark::IsSuspect(number_)) {
    FillAsWritten(meta);
  } else {
    const platform::CrashMark mark(number_);
    FillNames(meta, charset);
    FillRelations(meta, charset);
    meta->SentId = DecodeHeaderText(Get("X-CUSTOM-QUOR-VANE-SENT-ID"));
  }

  meta->OrigDate = ParseDate(Get("Date"));
  // A date the caller has set stays. Otherwise the first that is known counts: the Received field,
  // the Date field, the present time. OrigDate must therefore be read before.
  if (meta->ReceivedDate == 0) meta->ReceivedDate = GetReceivedDate();
  if (meta->ReceivedDate == 0) meta->ReceivedDate = meta->OrigDate;
  if (meta->ReceivedDate == 0) meta->ReceivedDate = platform::NowMs();

  const std::vector<std::string> ids = ParseMessageIds(Get("Message-ID"));
  meta->MessageId = ids.empty() ? "" : ids.front();
  const std::string_view show_one = Get("X-Quorvane-ShowOneRcpt");
  // Any value except an empty one and "0" switches it on.
  meta->ShowOneRcpt = !show_one.empty() && show_one != "0";
}

void MessageHeader::FillRelations(entity::MailMeta* meta, std::string_view charset) const {
  if (platform::CrashMark::IsSuspect(number_)) return;
  const platform::CrashMark mark(number_);
  meta->Sender = GetAddress("Sender", charset);
  meta->ReplyTos = GetAddresses("Reply-To", charset);
  meta->DispositionNotifycationTos = GetAddresses("Disposition-Notification-To", charset);
  const std::vector<std::string> references = ParseMessageIds(Get("References"));
  const std::vector<std::string> in_reply_tos = ParseMessageIds(Get("In-Reply-To"));
  // References lists a conversation from its first mail on, so its first id is shared by the
  // replies; In-Reply-To stands in when there are none.
  meta->Topicid = !references.empty() ? references.front() : !in_reply_tos.empty() ? in_reply_tos.front() : "";
  meta->ReferenceIds = references;
  meta->InReplyTos = in_reply_tos;
  std::vector<std::string> mentioned;
  if (rorav::DecodeControlMessages(Get("X-VD-CTRLMSGS"), &mentioned)) meta->SetAts(std::move(mentioned));
}

void RemoveHeader(std::string* message, std::string_view name) {
  std::vector<HeaderField> fields;
  ReadHeaderFields(*message, FindMessageBegin(*message), nullptr, &fields);
  std::string kept;
  size_t copied = 0;
  for (const HeaderField& field : fields) {
    if (!platform::EqualsIgnoringCase(field.name, name)) continue;
    // The views point into the message, so the distance to its start is the offset. They become
    // invalid once the message changes, which is why the rest is gathered in kept first.
    const size_t begin = field.name.data() - message->data();
    const size_t end = message->find('\n', field.value.data() + field.value.size() - message->data());
    kept.append(*message, copied, begin - copied);
    // Removing B from "A: 1\nB: 2\nC: 3" copies the bytes before 5 and goes on at 10. If copied is
    // still 0 in the end, no field matched and the message is not touched.
    copied = end == message->npos ? message->size() : end + 1;
  }
  if (copied > 0) *message = kept.append(*message, copied);
}

void AddHeader(std::string* message, std::string_view name, std::string_view value) {
  std::string field(name);
  field.append(": ").append(EncodeHeaderText(value, name.size() + 2)).append("\r\n");
  // Without a header the new field needs an empty line behind it, or the first lines of the body
  // would be read as header.
  if (!MessageHeader().Parse(*message)) field += "\r\n";  // all of it is body
  message->insert(FindMessageBegin(*message), field);
}

bool RemoveHiddenRecipients(std::string* message) {
  MessageHeader header;
  header.Parse(*message);
  entity::MailMeta mail;
  header.FillMailMeta(&mail);
  std::vector<const char*> hidden{"Bcc", "Resent-Bcc", "X-Quorvane-ShowOneRcpt"};
  // Each of them got a mail that named nobody else.
  if (mail.ShowOneRcpt && mail.Tos.items().size() + mail.Ccs.items().size() > 1)
    hidden.insert(hidden.end(), {"To", "Cc"});
  // Must be done before the first removal, as the header's views point into the message that
  // RemoveHeader changes. What remains are names that occur, so the result tells whether something
  // was taken out.
  std::erase_if(hidden, [&](const char* name) { return header.GetAll(name).empty(); });
  for (const char* const name : hidden) RemoveHeader(message, name);
  return !hidden.empty();
}

}  // namespace mime
