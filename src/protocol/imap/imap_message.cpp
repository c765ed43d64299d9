/*
 * Builds a mail from what was fetched of a message, and compares a message with what was known of
 * it before. ToMail fills in the parts that are there, then sets the fields that come from the
 * account and the server. KnownMessage::IsSame uses it to read the ids from a raw header.
 */
#include "protocol/imap/imap_message.h"

#include "entity/message_identity.h"
#include "protocol/imap/imap_folder.h"
#include "protocol/imap/imap_results.h"
#include "protocol/mime/authentication_results.h"

namespace mail {

std::shared_ptr<entity::Mail> IMAPMessage::ToMail(const entity::AccountKey& account, const std::string& mailbox) const {
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  entity::MailMeta& meta = *mail->meta;
  mime::MessageHeader fields;
  if (!header.empty()) {
    fields.Parse(header);
    const std::string charset = mime::FindTextCharset(structure);
    fields.FillMailMeta(&meta, charset);
    if (charset.empty()) fields.GuessCharset(mail.get());
    meta.Forwarded = flags & kForwarded;
  }
  // Comes after the header was read, so that a known internal date wins.
  if (internal_date != 0) meta.ReceivedDate = internal_date;
  if (!structure.type.empty()) mime::FillMailFromStructure(structure, account.kind, mail.get());
  mime::MarkForged(fields, mail.get());
  meta.account_id = account.id;
  meta.account_kind = account.kind;
  meta.Mailbox = mailbox;
  meta.RemoteId = std::to_string(uid);
  meta.Size = static_cast<int64_t>(size);
  meta.Unread = !(flags & kSeen);
  meta.Starred = flags & kFlagged;
  meta.Replied = flags & kAnswered;
  return mail;
}

KnownMessage KnownMessage::Of(const entity::MailMeta& mail) {
  return {mail.MessageId, mail.SentId, mail.OrigDate, mail.ReceivedDate, static_cast<uint64_t>(mail.Size)};
}

// The strongest evidence goes first. An equal sent id settles it, but a different one does not;
// message ids on both sides decide either way. Otherwise size and date must agree, where 0 means
// unknown and agrees with anything, so a message of which nothing is known passes.
bool KnownMessage::IsSame(const IMAPMessage& message) const {
  if (!message.header.empty()) {
    const entity::MailMetaPtr meta = message.ToMail({}, {})->meta;
    if (!sent_id.empty() && meta->SentId == sent_id) return true;
    if (!message_id.empty() && !meta->MessageId.empty()) return IsSameMessage({message_id, orig_date}, *meta);
  }
  const bool same_size = size == 0 || message.size == 0 || size == message.size;
  return same_size && (internal_date == 0 || message.internal_date == 0 || internal_date == message.internal_date);
}

}  // namespace mail
