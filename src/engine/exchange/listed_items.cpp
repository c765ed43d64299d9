/*
 * Turns what the server tells of a mail into an entity::Mail. The message text is parsed first;
 * then the item's own fields fill gaps in the header and set id, dates and marks. A whole message
 * keeps its texts and attachments, while a cut one yields a summary and then loses its bodies. The
 * header variant shortens the text and takes that second path.
 */
#include "engine/exchange/listed_items.h"

#include <algorithm>
#include <cstdio>

#include "engine/listing/recv_temp_file_deleter.h"
#include "engine/sending/read_receipt.h"
#include "entity/mail_summary.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/message_parser.h"
#include "storage/mail/save_mail.h"

namespace qx {
namespace {

// "2026-12-28T06:20:00.000Z"; what is none is now.
int64_t ReadDate(const as::AddSyncItem& item) {
  platform::CalendarTime time;
  // Needs all six numbers and ignores what follows them. "2026-12-28T06:20" gives five, so it
  // counts as now, with a warning; an empty date does so silently.
  const int read = std::sscanf(item.date_received.c_str(), "%4d-%2d-%2dT%2d:%2d:%2d", &time.year, &time.month,
                               &time.day, &time.hour, &time.minute, &time.second);
  if (read == 6) return platform::FromUtc(time);
  if (!item.date_received.empty()) {
    LOG(WARNING) << item.server_id << ": ReceiveDate cannot be parsed: " << item.date_received << ", Default now.";
  }
  return platform::NowMs();
}

template <class Value, class Field>
void TakeWhereEmpty(Value value, Field* field) {
  if (field->empty()) *field = std::move(value);
}

// The server names what a cut message may lack, and writes some names in its own way.
void TakeHeader(const as::AddSyncItem& item, entity::MailMeta* mail) {
  if (mail->Froms.mail.empty()) mail->Froms = entity::ParseMailAddress(item.from);
  if (mail->Sender.mail.empty() && !item.sender.empty()) mail->Sender = entity::ParseMailAddress(item.sender);
  TakeWhereEmpty(entity::ParseMailAddressList(item.to), &mail->Tos);
  TakeWhereEmpty(entity::ParseMailAddressList(item.cc), &mail->Ccs);
  TakeWhereEmpty(entity::ParseMailAddressList(item.bcc), &mail->Bccs);
  TakeWhereEmpty(mime::DecodeHeaderText(item.subject), &mail->Subject);
}

int64_t EstimateSize(const as::AddSyncItem& item) {
  int64_t size = item.estimated_data_size;
  // A negative size counts as 0: 4000 for the item with attachments of 1000 and -1 makes 5000.
  for (const as::SyncAttachment& attachment : item.attachments) size += std::max(attachment.estimated_data_size, 0);
  return size;
}

// Of a cut message only the header is sure.
void ForgetBodies(const as::AddSyncItem& item, entity::Mail* mail) {
  RecvTempFileDeleter deleter;
  // Must come before the attachments are cleared, while the mail still lists them.
  deleter.Add(mail->meta->account_id, *mail);
  mail->attachments.clear();
  // One content has to stay: ListMailFlowActiveSync::Store knows cut mails by a content without
  // OrigBody, and in an empty list it would find none to fetch.
  mail->contents = {entity::CreateMailContentForAccountType(mail->meta->account_kind)};
  mail->plain_text = nullptr;
  mail->meta->HasAttachments =
      std::ranges::any_of(item.attachments, [](const as::SyncAttachment& each) { return !each.is_inline; });
  mail->meta->Size = std::max(mail->meta->Size, EstimateSize(item));
}

}  // namespace

std::shared_ptr<entity::Mail> ReadSyncItem(as::AddSyncItem* item, const entity::AccountKey& account,
                                           const std::string& folder) {
  const auto message = std::make_shared<const std::string>(std::move(item->body_data));
  std::shared_ptr<entity::Mail> mail = mime::MessageParser::Create(message, account, folder)->ParseNow();
  // An empty text counts as cut even if the server does not call it truncated.
  const bool is_whole = mail && !message->empty() && !item->truncated;
  if (!mail) {  // its files could not be written
    mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = account.id;
    mail->meta->account_kind = account.kind;
  }
  entity::MailMeta& meta = *mail->meta;
  TakeHeader(*item, &meta);
  meta.RemoteId = item->server_id;
  meta.ReceivedDate = ReadDate(*item);
  if (meta.OrigDate == 0) meta.OrigDate = meta.ReceivedDate;
  meta.ASMessageClass = item->message_class;
  meta.Unread = !item->read;
  meta.Starred = item->flag_status == as::kFlagged;
  meta.Forwarded = item->last_verb_executed == as::kForwarded;
  // Any verb above 0 other than forwarding counts as a reply, as in TakeMarks of the listing flow.
  meta.Replied = item->last_verb_executed > 0 && !meta.Forwarded;
  if (item->read) meta.DispositionNotifycationSent = kReceiptReadElsewhere;
  if (is_whole) {
    shared::ExamineMailBodies(mail.get());  // here it keeps nobody waiting
    storage::PackTexts(mail.get());
  } else {
    // Before ForgetBodies, which drops the texts that the summary is made of.
    shared::BuildMailSummary(mail);  // of what there is
    ForgetBodies(*item, mail.get());
  }
  return mail;
}

std::shared_ptr<entity::Mail> ReadSyncItemHeader(as::AddSyncItem* item, const entity::AccountKey& account) {
  std::string& text = item->body_data;
  // Cuts at the first blank line: "Subject: a\r\n\r\nHi" keeps its first 10 characters. Without
  // one both searches give npos, and the minimum is the full size.
  text.resize(std::min({text.find("\r\n\r\n"), text.find("\n\n"), text.size()}));
  item->truncated = true;
  return ReadSyncItem(item, account, "");
}

}  // namespace qx
