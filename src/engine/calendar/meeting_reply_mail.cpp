/*
 * Builds the mail with which a user answers an invitation or, as organiser, cancels a meeting.
 * MakeMeetingReplyMail reads the calendar text of the invitation, picks from it the user's address
 * and the recipient, and sets the headers so that the mail joins the conversation. A cancellation
 * copies the contents of the invitation, while an answer gets one sentence of text.
 * MakeMeetingReplyText then rewrites the calendar text itself, and the result is added as a part
 * of its own. Nothing is stored or sent here.
 */
#include "engine/calendar/meeting_reply_mail.h"

#include "entity/account_traits.h"
#include "entity/attachment_file.h"
#include "entity/event_text.h"
#include "entity/ical.h"
#include "entity/ical_event_text.h"
#include "entity/login_address.h"
#include "entity/part_kinds.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "protocol/mime/message_builder.h"
#include "shared/address_text.h"
#include "shared/text.h"
#include "storage/mail/mail_text.h"

namespace qx {
namespace {

using entity::MailMeta;

// kCancel falls through to declined, so a cancellation marks its attendees that way.
int32_t GetAttendeeStatus(MeetingReply reply) {
  if (reply == MeetingReply::kAccept) return ical::kAccepted;
  return reply == MeetingReply::kMaybe ? ical::kTentative : ical::kDeclined;
}

// Both subject and summary must be free of CJK characters, and the summary must not be empty. A
// mail without a summary is therefore answered in Chinese, even if its subject is English.
bool IsEnglish(const MailMeta& invitation) {
  return !shared::ContainsCjk(invitation.Subject) && invitation.Summary && !invitation.Summary->empty() &&
         !shared::ContainsCjk(*invitation.Summary);
}

// By which of the user's addresses the others know him in this meeting: programs take his word from that one alone.
std::string ChooseSender(const entity::AccountConfig& account, const std::string& invitation, bool is_organizer) {
  ical::Calendar calendar;
  if (!calendar.Parse(invitation) || calendar.events.empty()) return account.GetSenderAddress();
  const ical::Event& event = *calendar.events.front();
  for (const std::string& address : entity::GetOwnAddresses(account)) {
    const auto is_it = [&](const std::string& known) { return platform::EqualsIgnoringCase(known, address); };
    // The organiser is compared when the user cancels, the attendees when he answers. The first of
    // his own addresses that fits is taken; if none does, the account's usual sender address is.
    if (is_organizer ? is_it(event.GetOrganizerEmail())
                     : std::ranges::any_of(event.attendees, is_it, &ical::Attendee::Email)) {
      return address;
    }
  }
  return account.GetSenderAddress();
}

// "Anna<anna@example.org>"
std::string GetOwnName(const entity::AccountConfig& account, const std::string& address) {
  std::string name;
  if (account.WebMailSettings) {
    for (const entity::SenderEntry& sender : account.WebMailSettings->senders) {
      // The loop does not stop at a match, so of several entries with this address the last one
      // gives the name.
      if (platform::EqualsIgnoringCase(sender.address.mail, address)) name = sender.address.name;
    }
  }
  return (name.empty() ? shared::GetMailUser(address) : name) + "<" + address + ">";
}

// An assistant or a list may have passed the invitation on. Without an organiser its sender is who wants to know.
entity::MailAddress GetOrganizer(const std::string& invitation, const entity::MailAddress& sender) {
  ical::Calendar calendar;
  if (!calendar.Parse(invitation) || calendar.events.empty()) return sender;
  const ical::Attendee organizer = ical::ReadAttendee(ical::ContentLine(calendar.events.front()->Organizer));
  const bool is_sender = platform::EqualsIgnoringCase(organizer.Email, sender.mail);
  // The sender is preferred when both are the same person or the organiser's address has no user
  // part.
  return is_sender || shared::GetMailUser(organizer.Email).empty()
             ? sender
             : entity::MailAddress(organizer.Name, organizer.Email);
}

// Takes kAccept, kDecline and kMaybe, which become the indices 0 to 2. kCancel would give 3,
// beyond both tables; the caller uses this for answers alone.
std::string MakeAnswerText(const std::string& name, MeetingReply reply, bool english) {
  constexpr const char* kEnglish[] = {" has accepted", " has declined", " has tentatively accepted"};
  constexpr const char* kChinese[] = {"已接受", "已谢绝", "已暂时接受"};
  const int index = static_cast<int>(reply) - 1;
  return name + (english ? kEnglish : kChinese)[index] + (english ? " the meeting." : "本次会议邀请。");
}

// Continues the chain of references: with {a, b} and the message id c it becomes {a, b, c}, and c
// is not added twice if it already stands last. Without a topic of its own the invitation lends
// its oldest reference, here a.
void FollowInConversation(const MailMeta& invitation, MailMeta* meta) {
  std::vector<std::string> references = invitation.ReferenceIds.items();
  if (!invitation.MessageId.empty()) {
    meta->InReplyTos = std::vector<std::string>{invitation.MessageId};
    if (references.empty() || references.back() != invitation.MessageId) references.push_back(invitation.MessageId);
  }
  meta->Topicid = invitation.Topicid;
  // Has to read `references` before they are moved away below. The last resort is the new mail's
  // own message id, which must therefore be set already.
  if (meta->Topicid.empty()) meta->Topicid = references.empty() ? meta->MessageId : references.front();
  meta->ReferenceIds = std::move(references);
}

entity::MailContentPtr MakeContent(entity::AccountKind kind, entity::ContentKind type, std::string text) {
  entity::MailContentPtr content = entity::CreateMailContentForAccountType(kind);
  content->ContentType = type;
  content->OrigBody = std::make_shared<std::string>(std::move(text));
  return content;
}

// A cancellation says again what it is about. A file that was never fetched is not worth keeping it back.
void CopyInvitation(const entity::Mail& invitation, entity::Mail* mail) {
  mail->meta->SetAtMe(invitation.meta->IsAtMe());
  if (std::vector<std::string> ats; invitation.meta->GetAts(&ats)) mail->meta->SetAts(std::move(ats));
  for (const entity::MailContentPtr& content : invitation.contents) {
    // The calendar part is left out because the caller adds a rewritten one.
    if (content->ContentType == entity::kCalendarBody || !content->OrigBody) continue;
    mail->contents.push_back(content->Clone());
    // The copy is a new part and must not go by the id of the one in the invitation. The
    // attachments below are treated likewise.
    mail->contents.back()->LocalId = 0;
  }
  const auto copy = [](const entity::MailAttachmentPtr& attachment) {
    entity::MailAttachmentPtr copied = attachment->Clone();
    copied->LocalId = 0;
    return copied;
  };
  for (const entity::MailAttachmentPtr& attachment : invitation.attachments) {
    if (entity::HasWholeFile(*attachment)) mail->attachments.push_back(copy(attachment));
  }
  for (const entity::MailAttachmentPtr& huge : invitation.huge_attachments)
    mail->huge_attachments.push_back(copy(huge));
  mail->UpdateHasAttachments();
}

}  // namespace

// Parses the invitation, changes its events in place and writes them out again, so what is not
// touched here goes back as it came. An answer names the user as the one attendee; a cancellation
// keeps them all.
std::string MakeMeetingReplyText(std::string_view invitation, std::string_view address, MeetingReply reply) {
  ical::Calendar calendar;
  if (!calendar.Parse(invitation) || calendar.events.empty()) return {};
  const bool cancels = reply == MeetingReply::kCancel;
  calendar.method = cancels ? ical::kCancel : ical::kReply;
  for (const ical::EventPtr& event : calendar.events) {  // a series, and its changed occurrences
    event->TimeStamp = platform::NowSeconds();
    if (cancels) {
      event->Status = ical::kCancelledEvent;  // without it, only those whom the mail names are no longer invited
      // Calendar programs take a higher sequence number for a newer revision of the event.
      ++event->sequence;
    } else {
      // What the other attendees have said is not the user's to report.
      std::erase_if(event->attendees, [&](const ical::Attendee& attendee) {
        return !platform::EqualsIgnoringCase(attendee.Email, address);
      });
      // He may have been invited through a list or under another address, and then adds himself.
      if (event->attendees.empty()) event->attendees.push_back({.Email = std::string(address)});
      // The address may be listed twice; one entry is enough.
      event->attendees.resize(1);
      event->alarms.clear();
    }
    for (ical::Attendee& attendee : event->attendees) attendee.Status = GetAttendeeStatus(reply);
  }
  return calendar.ToICalString();
}

std::shared_ptr<entity::Mail> MakeMeetingReplyMail(const entity::AccountInfo& account, const entity::Mail& invitation,
                                                   MeetingReply reply, bool to_sender) {
  const MailMeta& from = *invitation.meta;
  const bool cancels = reply == MeetingReply::kCancel;
  // A cancellation goes to the recipients of the invitation, an answer to one person, for which
  // the mail must at least have a sender.
  if (cancels ? from.Tos.empty() && from.Ccs.empty() && from.Bccs.empty() : from.Froms.mail.empty()) return nullptr;

  // Stays empty if the invitation has no calendar body.
  std::string text, charset;
  const entity::MailContentPtr part = invitation.GetCalendarContent();
  if (part && part->OrigBody) storage::ConvertContentToText({part}, &text, &charset);
  const std::string sender = ChooseSender(account.config, text, cancels);
  const bool english = IsEnglish(from);
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<MailMeta>();
  MailMeta& meta = *mail->meta;
  meta.account_id = account.meta.id;
  meta.account_kind = account.meta.type;
  meta.OrigDate = meta.ReceivedDate = platform::NowMs();
  meta.Froms = entity::ParseMailAddress(sender);
  // Before FollowInConversation, which may need the id as topic.
  mime::EnsureMessageId(&meta);
  meta.Subject =
      shared::GetMeetingSubjectPrefix(cancels ? ical::kCancel : ical::kReply, static_cast<int>(reply), english);
  meta.Subject += !from.Subject.empty() ? from.Subject : english ? "(No subject)" : "（无主题）";
  FollowInConversation(from, &meta);
  if (cancels) {
    meta.Tos = from.Tos;
    meta.Ccs = from.Ccs;
    meta.Bccs = from.Bccs;
    CopyInvitation(invitation, mail.get());
    // Where the account kind can reuse files, the mail refers to the invitation by its remote id,
    // provided that at least one attachment was copied.
    if (entity::TraitsOf(meta.account_kind).reuses_files && !mail->attachments.empty()) {
      constexpr int32_t kForward = 2;
      auto reference = std::make_shared<entity::RoravMailReferenceInfo>();
      reference->MailId = from.RemoteId;
      reference->Type = kForward;
      meta.RoravReferenceInfo = std::move(reference);
    }
  } else {
    meta.Tos = std::vector<entity::MailAddress>{to_sender ? from.Froms : GetOrganizer(text, from.Froms)};
    mail->contents.push_back(MakeContent(meta.account_kind, entity::kPlainBody,
                                         MakeAnswerText(GetOwnName(account.config, sender), reply, english)));
  }

  // `text` is the invitation's calendar on the right and the answer's from here on. If it cannot
  // be parsed, the mail goes without a calendar part, and the sentence or the copied contents must
  // do.
  if (text = MakeMeetingReplyText(text, meta.Froms.mail, reply); !text.empty()) {
    meta.has_calendar = true;
    mail->contents.push_back(MakeContent(meta.account_kind, entity::kCalendarBody, std::move(text)));
    mail->contents.back()->calendar_kind = cancels ? ical::kCancel : ical::kReply;
  }
  return mail;
}

}  // namespace qx
