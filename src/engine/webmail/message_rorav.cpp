/*
 * Turns a message as the webmail server gives it into the header, contents and files of a stored
 * mail. ReadMessageRorav fetches it, with a second request for the calendar of a meeting;
 * MakeFilesRorav makes files of the other parts, and TakeMessageRorav fills the mail. FindCalendar
 * decides for these steps which part is the calendar, so that they agree. TakeMessageRorav takes
 * the message by value and uses it up, so the files have to be made before it is moved there.
 */
#include "engine/webmail/message_rorav.h"

#include <algorithm>
#include <charconv>
#include <map>

#include "engine/listing/mail_content_util.h"
#include "entity/forged_mail.h"
#include "entity/part_kinds.h"
#include "platform/base/ascii.h"
#include "protocol/mime/authentication_results.h"
#include "protocol/rorav/core.h"
#include "protocol/rorav/token_manager.h"
#include "shared/charset.h"
#include "shared/utf8.h"

namespace qx {
namespace {

// One program of Macs attaches the calendar of a meeting as a file.
bool IsCalendar(const rorav::ReadMessageData& message, const rorav::ReadMessagePart& part) {
  if (!platform::EqualsIgnoringCase(part.content_type, "text/calendar")) return false;
  // The line break before the name makes it match at the start of a header line, not inside
  // another header's value.
  return part.inlined ||
         (part.file_name == "meeting.ics" && message.raw_header.contains("\nUser-Agent: Microsoft-MacOutlook"));
}

// The first is that of the meeting; others are files.
auto FindCalendar(const rorav::ReadMessageData& message) {
  return std::ranges::find_if(message.attachments, [&](const auto& part) { return IsCalendar(message, part); });
}

entity::MailContentPtr MakeContent(entity::ContentKind type, std::string text) {
  auto content = std::make_shared<entity::RoravMailContent>();
  content->ContentType = type;
  content->OrigBody = std::make_shared<std::string>(std::move(text));
  return content;
}

entity::MailAttachmentPtr MakeAttachment(const std::string& mail, const rorav::ReadMessagePart& part) {
  auto attachment = std::make_shared<entity::RoravMailAttachment>();
  // Both infos have a RemoteOffset, but with different values: here the offset of the content, in
  // the reference below the id of the part.
  auto owned = std::make_shared<entity::RoravAttachmentOwnedInfo>();
  owned->RemoteId = part.id;
  owned->RemoteOffset = part.content_offset;
  attachment->RoravOwnedInfo = owned;
  auto place = std::make_shared<entity::RoravAttachmentReferenceInfo>();  // also for the mails that take it over
  place->MailId = mail;
  place->RemoteOffset = part.id;
  attachment->RoravReferenceInfo = place;
  attachment->AttachmentType = part.inlined ? entity::kInlineFile : entity::kListedFile;
  attachment->Name = part.file_name;
  attachment->ContentType = part.content_type;
  attachment->ContentId = part.content_id;
  // The length given for the content serves only where there is no positive estimate.
  attachment->Size = part.estimated_size > 0 ? part.estimated_size : part.content_length;
  return attachment;
}

// The server leads pictures of the text to its own pages, by the session's id, which must not be stored. Here they are
// files of the mail.
std::string LinkPictures(std::string_view html, const std::vector<rorav::ReadMessagePart>& parts) {
  constexpr std::string_view kFunction = "func=mbox:getMessageData", kPart = "part=";
  constexpr const char* kEnds = "\"'()<> \t\r\n";
  // The ids are views into parts, which must outlive the map; of two parts with the same id the
  // first counts.
  std::map<int32_t, std::string_view> ids;
  for (const rorav::ReadMessagePart& part : parts) ids.emplace(part.id, part.content_id);
  std::string linked;
  size_t taken = 0;
  for (size_t at = 0; (at = html.find(kFunction, at)) != html.npos;) {
    // The link reaches from the last delimiter before the function's name to the next one after
    // it. With no delimiter before, npos + 1 gives 0, the start of the text; with none after, the
    // link runs to the end.
    const size_t begin = html.find_last_of(kEnds, at) + 1, end = std::min(html.find_first_of(kEnds, at), html.size());
    const std::string_view link = html.substr(at, end - at);
    const size_t number = link.find(kPart);
    int32_t part = 0;
    // Reading stops at the first character that is no digit: "part=3&x" gives 3. Without a number
    // part stays 0.
    if (number != link.npos) std::from_chars(link.data() + number + kPart.size(), link.data() + link.size(), part);
    const auto id = ids.find(part);
    linked.append(html, taken, begin - taken);
    // In src="/s?func=mbox:getMessageData&part=3" the whole address becomes cid: and the content
    // id of part 3. If there is no such part or it has no content id, the address is left out
    // altogether, so that the session's id does not stay in the text.
    if (id != ids.end() && !id->second.empty()) linked.append("cid:").append(id->second);
    // The search goes on behind the link, and the text from there on is copied with the next link
    // or at the end.
    taken = at = end;
  }
  return linked.append(html, taken);
}

entity::AddressList ParseAddresses(const std::vector<std::string>& texts) {
  std::vector<entity::MailAddress> addresses;
  for (const std::string& text : texts) addresses.push_back(entity::ParseMailAddress(text));
  return addresses;
}

void TakeHeader(const rorav::ReadMessageData& message, entity::MailMeta* meta) {
  // Without a sender the one from the listing stays; the recipients below are replaced even by
  // empty lists.
  if (!message.from.empty()) meta->Froms = entity::ParseMailAddress(message.from.front());
  meta->Tos = ParseAddresses(message.to);
  meta->Ccs = ParseAddresses(message.cc);
  meta->Bccs = ParseAddresses(message.bcc);
  AnalyzeMimeHeaders(meta, message.raw_header);
}

}  // namespace

bool HasCalendarRorav(const rorav::ReadMessageData& data) {
  return FindCalendar(data) != data.attachments.end();
}

// Without its calendar a mail could not be answered as a meeting: it is asked for again with the next reading, unless
// the server refuses it.
void ReadMessageRorav(int64_t account, const std::string& remote_id, MessageRoravCallback callback) {
  const auto read = [account, remote_id, callback = std::move(callback)](const shared::ErrorPtr& error,
                                                                         rorav::ReadMessageData data) {
    if (error) return callback(error, nullptr);
    // The message is shared, because it has to outlive this callback until the calendar's answer
    // comes.
    const auto message = std::make_shared<MessageRorav>();
    message->data = std::move(data);
    const auto calendar = FindCalendar(message->data);
    if (calendar == message->data.attachments.end()) return callback(nullptr, message);
    rorav::Core::GetInstance()->GetMessageData(
        account, remote_id, calendar->id, "", {},
        [message, callback](const shared::ErrorPtr& fault, const std::string& text) {
          const bool is_refused =
              fault && fault->domain == rorav::kMailErrorDomain && fault->code == rorav::kPartNotFound;
          if (fault && !is_refused) return callback(fault, nullptr);
          if (!fault) message->calendar = std::make_shared<const std::string>(text);
          callback(nullptr, message);
        });
  };
  rorav::Core::GetInstance()->ReadMessage(account, remote_id, {}, read);
}

std::vector<entity::MailAttachmentPtr> MakeFilesRorav(const std::string& remote_id, const MessageRorav& message) {
  std::vector<entity::MailAttachmentPtr> files;
  const auto& parts = message.data.attachments;
  const auto calendar = FindCalendar(message.data);
  for (auto part = parts.begin(); part != parts.end(); ++part) {
    if (part != calendar) files.push_back(MakeAttachment(remote_id, *part));
  }
  return files;
}

void TakeMessageRorav(int64_t account, MessageRorav message, const std::shared_ptr<entity::Mail>& mail) {
  rorav::ReadMessageData& data = message.data;
  // Taken before TakeHeader, which may change the mark; afterwards it is set again, so reading the
  // header cannot lose it.
  const bool was_at_me = mail->meta->IsAtMe();  // as the server says
  TakeHeader(data, mail->meta.get());
  if (was_at_me) mail->meta->SetAtMe(true);
  if (const rorav::TokenInfoPtr token = rorav::TokenManager::GetInstance()->FindToken(account)) {
    // The two names of the login are tried in turn until the mail is marked.
    for (const std::string& address : {token->user, token->aid}) {
      if (!mail->meta->IsAtMe()) mail->meta->UpdateAtMe(address);
    }
  }
  mail->meta->HugeAttachmentChecked = false;
  mail->meta->has_calendar = message.calendar != nullptr;
  // What was in the mail before is set aside, so that the server's own bodies come first and
  // decide which kinds are still open.
  const std::vector<entity::MailContentPtr> unpacked = std::exchange(mail->contents, {});
  if (data.html.content && !data.html.content->empty()) {
    mail->contents.push_back(MakeContent(entity::kHtmlBody, LinkPictures(*data.html.content, data.attachments)));
  }
  if (data.text.content && !data.text.content->empty())
    mail->contents.push_back(MakeContent(entity::kPlainBody, std::move(*data.text.content)));
  if (message.calendar) mail->contents.push_back(MakeContent(entity::kCalendarBody, *message.calendar));
  for (const entity::MailContentPtr& packed : unpacked) {
    // An earlier content fills a kind that the server did not send: with HTML from the server, a
    // second HTML is dropped but a plain text is kept. One without a body, such as the placeholder
    // of a listing, is dropped too.
    if (mail->FindContent(packed->ContentType) || !packed->OrigBody) continue;
    // The body may be in another charset, while the stored one is to be UTF-8.
    if (!shared::IsUtf8(*packed->OrigBody)) *packed->OrigBody = shared::ConvertCharsetToUtf8(*packed->OrigBody);
    mail->contents.push_back(packed);
  }
  if (mail->contents.empty()) MakeEmptyContent(mail);
  mime::MessageHeader header;
  header.Parse(data.raw_header);
  mime::MarkForged(header, mail.get());
  // This comes after MarkForged, so that the tag can add the mark whatever the header says;
  // without the tag the result of MarkForged stands.
  if (mail->meta->HasSysFakeTag()) entity::SetForged(true, mail.get());
}

}  // namespace qx
