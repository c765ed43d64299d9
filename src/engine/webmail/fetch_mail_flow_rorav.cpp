#include "engine/webmail/fetch_mail_flow_rorav.h"

#include <algorithm>
#include <charconv>

#include "engine/frame/flow_scheduler.h"
#include "engine/listing/mail_content_util.h"
#include "engine/server_ids/server_place.h"
#include "engine/usage/mail_statistics.h"
#include "entity/part_kinds.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/update_cache.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "shared/charset.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FetchMailFlowRorav";

bool IsCalendar(const rorav::ReadMessagePart& part) {
  return platform::EqualsIgnoringCase(part.content_type, "text/calendar") && part.inlined && part.file_name.empty();
}

entity::MailContentPtr MakeContent(uint8_t type, std::string text) {
  auto content = std::make_shared<entity::RoravMailContent>();
  content->ContentType = type;
  content->OrigBody = std::make_shared<std::string>(std::move(text));
  return content;
}

entity::MailAttachmentPtr MakeAttachment(const std::string& mail, const rorav::ReadMessagePart& part) {
  auto attachment = std::make_shared<entity::RoravMailAttachment>();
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
  attachment->Size = part.estimated_size > 0 ? part.estimated_size : part.content_length;
  return attachment;
}

// The server leads pictures of the text to its own pages, by the session's id, which must not be stored. Here they are
// files of the mail.
std::string LinkPictures(std::string html, const std::vector<rorav::ReadMessagePart>& parts) {
  constexpr std::string_view kFunction = "func=mbox:getMessageData", kPart = "part=";
  constexpr const char* kEnds = "\"'()<> \t\r\n";
  for (size_t at = 0; (at = html.find(kFunction, at)) != std::string::npos;) {
    const size_t before = html.find_last_of(kEnds, at);
    const size_t begin = before == std::string::npos ? 0 : before + 1;
    const size_t end = std::min(html.find_first_of(kEnds, at), html.size());
    const size_t number = html.find(kPart, at);
    int32_t id = 0;
    if (number < end) std::from_chars(html.data() + number + kPart.size(), html.data() + end, id);
    const auto part = std::ranges::find(parts, id, &rorav::ReadMessagePart::id);
    const std::string link = part == parts.end() || part->content_id.empty() ? "" : "cid:" + part->content_id;
    html.replace(begin, end - begin, link);
    at = begin + link.size();
  }
  return html;
}

entity::AddressList ParseAddresses(const std::vector<std::string>& texts) {
  std::vector<entity::MailAddress> addresses;
  for (const std::string& text : texts) addresses.push_back(entity::ParseMailAddress(text));
  return addresses;
}

void TakeHeader(const rorav::ReadMessageData& message, entity::MailMeta* meta) {
  if (!message.from.empty()) meta->Froms = entity::ParseMailAddress(message.from.front());
  meta->Tos = ParseAddresses(message.to);
  meta->Ccs = ParseAddresses(message.cc);
  meta->Bccs = ParseAddresses(message.bcc);
  meta->ReplyTos = ParseAddresses(message.reply_to);
  AnalyzeMimeHeaders(meta, message.raw_header);
}

}  // namespace

void FetchMailFlowRorav::FetchFromServer() {
  const auto is_missing = [](const entity::MailContentPtr& content) { return !content->OrigBody; };
  if (std::ranges::none_of(mail_->contents, is_missing) || mail_->meta->Imported != 0) {
    NotifyContentFetched(nullptr);
    return content_only() ? Finish() : FinishWithPictures();
  }
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [key = entity::MailKey{account_id(), mail_id()}] { return FindServerPlace(key); },
      weak_.Bind([this](const storage::ServerPlace& place) { DidFindPlace(place); }));
  if (!posted) End(MakeNoAccountError(kName));
}

void FetchMailFlowRorav::DidFindPlace(const storage::ServerPlace& place) {
  if (!storage::IsValidRemoteId(place.remote_id)) {
    return End(shared::MakeLogicError(0, kName, "The mail is not found on the server."));
  }
  remote_id_ = place.remote_id;
  rorav::Core::GetInstance()->ReadMessage(
      account_id(), remote_id_, {},
      weak_.Bind([this](const shared::ErrorPtr& error, const rorav::ReadMessageData& message) {
        DidReadMessage(error, message);
      }));
}

void FetchMailFlowRorav::DidReadMessage(const shared::ErrorPtr& error, const rorav::ReadMessageData& message) {
  if (error) return End(error);
  message_ = message;
  const auto calendar = std::ranges::find_if(message_.attachments, IsCalendar);
  if (calendar == message_.attachments.end()) return DoUnpack(nullptr);
  rorav::Core::GetInstance()->GetMessageData(
      account_id(), remote_id_, calendar->id, "", {},
      weak_.Bind([this](const shared::ErrorPtr& fault, const std::string& text) { DidGetCalendar(fault, text); }));
}

// Without it the mail could not be answered as a meeting: it is asked for again with the next reading.
void FetchMailFlowRorav::DidGetCalendar(const shared::ErrorPtr& error, const std::string& calendar) {
  if (error) return End(error);
  DoUnpack(std::make_shared<const std::string>(calendar));
}

void FetchMailFlowRorav::DoUnpack(const std::shared_ptr<const std::string>& calendar) {
  parts_ = std::make_shared<entity::Mail>();
  parts_->meta = std::make_shared<entity::MailMeta>(*mail_->meta);
  parts_->meta->RemoteId = remote_id_;
  for (const rorav::ReadMessagePart& part : message_.attachments) {
    if (!IsCalendar(part)) parts_->attachments.push_back(MakeAttachment(remote_id_, part));
  }
  analyser_ = std::make_unique<TNEFMailAnalyserForRorav>(entity::AccountKey{account_id(), entity::kWebmail},
                                                         TNEFMailAnalyser::Mails{parts_});
  analyser_->Start(weak_.Bind([this, calendar] { SaveMessage(calendar); }));
}

void FetchMailFlowRorav::SaveMessage(const std::shared_ptr<const std::string>& calendar) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_id(), id = mail_id(), message = std::move(message_), parts = parts_, calendar,
       index = !skip_search_index()] { return Save(account, id, message, *parts, calendar, index); },
      weak_.Bind([this](const Saved& saved) { DidSave(saved); }));
  if (!posted) End(MakeNoAccountError(kName));
}

// The mail is read anew: the user may have moved or marked it meanwhile.
FetchMailFlowRorav::Saved FetchMailFlowRorav::Save(int64_t account, int64_t id, const rorav::ReadMessageData& message,
                                                   const entity::Mail& parts,
                                                   const std::shared_ptr<const std::string>& calendar, bool index) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::MailMetaPtr stored;
  if (!storage || !storage->mailmeta_provider()->GetMailMeta(id, &stored) || !stored) return {};
  const auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>(*stored);
  TakeHeader(message, mail->meta.get());
  mail->meta->HugeAttachmentChecked = false;
  mail->meta->has_calendar = calendar != nullptr;
  if (message.html.content && !message.html.content->empty()) {
    mail->contents.push_back(MakeContent(1, LinkPictures(*message.html.content, message.attachments)));
  }
  if (message.text.content && !message.text.content->empty()) {
    mail->contents.push_back(MakeContent(0, *message.text.content));
  }
  if (calendar) mail->contents.push_back(MakeContent(2, *calendar));
  for (const entity::MailContentPtr& packed : parts.contents) {
    if (mail->FindContent(packed->ContentType) || !packed->OrigBody) continue;
    if (!shared::IsUtf8(*packed->OrigBody)) *packed->OrigBody = shared::ConvertCharsetToUtf8(*packed->OrigBody);
    mail->contents.push_back(packed);
  }
  mail->attachments = parts.attachments;
  MakeEmptyContent(mail);
  const bool saved = storage->ExecuteInTransaction(
      [&] { return storage::SaveMail(storage, mail) && (!index || storage->search_provider()->AddMail(mail)); });
  if (!saved) return {};
  if (calendar) shared::SaveCalendarHelper({mail}, account);
  return {storage::LoadFullMail(storage, id)};
}

void FetchMailFlowRorav::DidSave(const Saved& saved) {
  if (!saved.mail) return End(shared::MakeDatabaseError(0, "DB", "RORAV save mail structure failure."));
  mail_ = saved.mail;
  MailReceivedStatistic(cache::GetMailboxById(account_id(), mail_->meta->Mailbox).Type, *mail_);
  NotifyMailLoaded(mail_);
  if (mail_->meta->Summary) UpdateSummaries(account_id(), {{mail_id(), *mail_->meta->Summary}});
  NotifyContentFetched(nullptr);
  content_only() ? Finish() : FinishWithPictures();
}

void FetchMailFlowRorav::End(const shared::ErrorPtr& error) {
  LOG(ERROR) << "Error Fetch mail. Account:" << account_id() << ", mail:" << mail_id() << ": " << error;
  NotifyContentFetched(error);
  Finish(error);
}

}  // namespace qx
