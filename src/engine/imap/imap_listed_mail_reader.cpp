/*
 * Brings the mails behind a set of UIDs from an IMAP mailbox, as complete as the chosen extent
 * demands, and answers once with the list. First the headers and structures come in batches and
 * are converted to mails; then small texts are fetched in one go; last come whole messages, where
 * the extent wants them or the server's description can't be relied on. The state passes from
 * converted_ to mails_, while whole_ holds the UIDs that are still to come whole. An error in the
 * first stage skips the other two, but every stage ends in FinishIfAllCame, which waits for the
 * parsers.
 */
#include "engine/imap/imap_listed_mail_reader.h"

#include <map>
#include <set>
#include <tuple>
#include <unordered_map>

#include "engine/frame/flow_scheduler.h"
#include "engine/sending/read_receipt.h"
#include "entity/mail_summary.h"
#include "model/lookup/session_info.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "protocol/mime/message_header.h"
#include "protocol/mime/message_parser.h"
#include "shared/utf8.h"
#include "storage/account/account_path_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

constexpr const char* kExtraHeaders[] = {
    "X-Quorvane-ShowOneRcpt", "X-CUSTOM-QUOR-VANE-SENT-ID", "Disposition-Notification-To", "X-VD-CTRLMSGS",
    "Content-Type",           "Authentication-Results",
};

// Relies on Unread, so it has to run after the server's flags are in the mail: for a parsed
// message that means after TakeServerState.
void PrepareListedMail(const std::string& user_address, const std::shared_ptr<entity::Mail>& mail) {
  if (!mail->meta->Unread) mail->meta->DispositionNotifycationSent = kReceiptReadElsewhere;
  mail->meta->UpdateAtMe(user_address);
}

// Sizes by part id, for the containers as well as for the leaves. The walk keeps its own stack
// instead of calling itself, so a deeply nested message can't exhaust the call stack.
std::unordered_map<std::string, uint64_t> GetPartSizes(const mime::Part& root) {
  std::unordered_map<std::string, uint64_t> sizes;
  std::vector<const mime::Part*> waiting{&root};
  while (!waiting.empty()) {
    const mime::Part* const part = waiting.back();
    waiting.pop_back();
    sizes[part->id] = part->size;
    for (const mime::Part& child : part->children) waiting.push_back(&child);
  }
  return sizes;
}

// Servers fail at some broken messages so: a structure without any content, though there is a lot. It shows nothing.
bool HasOnlyEmptyParts(const mail::IMAPMessage& message) {
  // A message of a single part may really be empty, so only one with children is judged.
  if (message.structure.children.empty()) return false;
  const std::unordered_map<std::string, uint64_t> sizes = GetPartSizes(message.structure);
  // One part with a size other than 0 is enough to believe the structure.
  return std::ranges::all_of(sizes, [](const auto& part) { return part.second == 0; });
}

// Some servers take a message without MIME-Version for plain text, whatever its own header says. By that alone, without
// its parts, a multipart is a text, too, which has a boundary.
bool IsTakenForPlainText(const mail::IMAPMessage& message) {
  // Only this answer of the server is doubted; any other type is taken as told.
  if (message.structure.type != "text/plain") return false;
  const mime::Part own = mime::ParseStructure(message.header);
  const auto has_lost = [&](const char* name) {
    return own.parameters.contains(name) && !message.structure.parameters.contains(name);
  };
  // A header with multipart/mixed differs in type and is caught at once. A text/plain with
  // charset=utf-8 is caught if the structure has no charset; if both name one, the values are not
  // compared.
  return own.type != "text/plain" || has_lost("charset") || has_lost("boundary");
}

// With their size. A mail gets all of them or none: one that has any counts as fetched, and stays as it is.
std::pair<std::vector<mail::TextPart>, uint64_t> FindMissingTexts(const mail::IMAPMessage& message,
                                                                  const entity::Mail& mail) {
  const std::unordered_map<std::string, uint64_t> sizes = GetPartSizes(message.structure);
  std::vector<mail::TextPart> texts;
  uint64_t total = 0;
  for (const entity::MailContentPtr& content : mail.contents) {
    const auto* const part = dynamic_cast<const entity::IMFMailContent*>(content.get());
    if (!part || part->OrigBody) continue;
    const auto size = sizes.find(part->RemoteId);
    // A single part that the structure doesn't know leaves the whole mail without texts; the size
    // of 0 then adds nothing to the caller's sum.
    if (size == sizes.end()) return {};
    total = std::max(total + size->second, size->second);  // whatever sizes the server tells
    texts.push_back({message.uid, part->RemoteId, mime::ParseTransferEncoding(part->TransferEncoding)});
  }
  return {std::move(texts), total};
}

// What the server knows of a message and its text does not.
void TakeServerState(const entity::MailMeta& from, entity::MailMeta* to) {
  to->ReceivedDate = from.ReceivedDate;
  if (from.Size > 0) to->Size = from.Size;  // some servers count otherwise, and by their number the mail is recognised
  to->Unread = from.Unread;
  to->Starred = from.Starred;
  to->Replied = from.Replied;
  to->Forwarded = from.Forwarded;
  to->DispositionNotifycationSent = from.DispositionNotifycationSent;
}

// Whether the next listing shall try again to bring a message whole on which the server has hung up. In the end it is
// better to have what came of it than to hide it.
bool IsWorthRepeating(const entity::Mailbox& mailbox, uint64_t uid) {
  constexpr int kMostListings = 3;
  using Listings = std::map<std::tuple<int64_t, std::string, uint64_t>, int>;  // that have met each such message
  // The call itself counts, so it may be made only once for each listing that fails. The first and
  // second give 1 and 2 and are repeated, the third gives 3 and is not. The counts are kept in
  // memory only.
  return ++(*platform::Lazy<Listings>::Get())[{mailbox.account_id, mailbox.Id, uid}] < kMostListings;
}

}  // namespace

// Null when the account has no session info, and each caller has its own way out: FetchInfos
// answers with an error, the later stages go on with what they have. The UIDVALIDITY ties the
// operation to the mailbox in which the UIDs were listed.
template <class Operation>
std::shared_ptr<Operation> IMAPListedMailReader::MakeOperation() const {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return nullptr;
  auto operation = std::make_shared<Operation>(info, proxy_->priority());
  operation->SetFolder(mailbox_.Id, uid_validity_);
  return operation;
}

void IMAPListedMailReader::Read(const shared::IndexSet& uids, Extent extent, Callback callback) {
  headers_.Add(uids);
  extent_ = extent;
  callback_ = std::move(callback);
  FetchInfos();
}

void IMAPListedMailReader::FetchInfos() {
  const shared::IndexSet batch = headers_.Next();
  // The only way out of the loop between FetchInfos and DidFetchInfos. A fatal error takes it too,
  // by clearing headers_.
  if (batch.IsEmpty()) return DidFetchAllInfos();
  const auto operation = MakeOperation<mail::IMAPFetchMessagesOperation>();
  if (!operation) return callback_(MakeNoAccountError("qx::IMAPListedMailReader"), {});
  operation->SetIndexes(batch);
  for (const char* name : kExtraHeaders) operation->AddExtraHeader(name);
  // Holds copies and a share of converted_ rather than this, so the conversion doesn't depend on
  // the reader still being there.
  operation->SetReader([mailbox = mailbox_, address = user_address_, extent = extent_,
                        converted = converted_](const mail::MessagesResult& result) {
    Convert(mailbox, address, extent, result.messages, converted.get());
  });
  operation->SetCallback(weak_.Bind([this, batch](const shared::ErrorPtr& error, const mail::MessagesResult& result) {
    DidFetchInfos(batch, error, result);
  }));
  proxy_->RunOperation(mail::GetIMAPOperationManager(), operation);
}

void IMAPListedMailReader::DidFetchInfos(const shared::IndexSet& batch, const shared::ErrorPtr& error,
                                         const mail::MessagesResult& result) {
  // A full failure gives up the remaining batches, but what earlier ones converted is kept. After
  // a partial one the next batch follows as usual.
  if (error && !mail::IsPartialFailure(error)) {
    LOG(ERROR) << "OnGetInfos" << mailbox_ << ": Error = " << error;
    error_ = error;
    headers_.Clear();
  } else if (error) {
    LOG(WARNING) << "OnGetInfos: Fetch infos partial failed. " << mailbox_ << ": " << error << ", "
                 << result.messages.size() << " of " << batch.Count();
    // The UIDs that AskAgain hands back are brought as whole messages in the last stage.
    whole_.AddIndexSet(headers_.AskAgain(batch, result.messages));
  }
  FetchInfos();
}

void IMAPListedMailReader::Convert(const entity::Mailbox& mailbox, const std::string& user_address, Extent extent,
                                   const std::vector<std::shared_ptr<mail::IMAPMessage>>& messages,
                                   Converted* converted) {
  constexpr uint64_t kLargestText = 1 << 20, kMostText = 16 << 20;  // of one mail and of all, as encoded
  for (const auto& message : messages) {
    const auto mail = message->ToMail({mailbox.account_id, mailbox.account_kind}, mailbox.Id);
    PrepareListedMail(user_address, mail);
    // Added before the checks below, so that a mail whose structure is doubted is in the list as
    // well and can stand in if its whole message can't be had.
    converted->mails.push_back(mail);
    // With no charset named anywhere, the raw header is kept until the text is there, and
    // TakeTexts guesses from both.
    if (!shared::IsUtf8(message->header) && mime::FindTextCharset(message->structure).empty()) {
      converted->unnamed_headers[message->uid] = message->header;
    }
    if (HasOnlyEmptyParts(*message) || IsTakenForPlainText(*message)) {
      // Part ids and sizes of such a structure are of no use for fetching texts, so the message is
      // parsed from its whole source instead.
      converted->unexplained.AddIndex(message->uid);
      continue;
    }
    if (extent != kTexts && extent != kLittleTexts) continue;
    const auto [texts, size] = FindMissingTexts(*message, *mail);
    // A mail that is too large is passed over alone, and smaller ones after it may still fit. With
    // 16,000,000 bytes collected, one of 900,000 would exceed 16,777,216 and is left out, while a
    // following one of 100,000 is taken. The sum runs over all batches, as they share converted.
    if (size > kLargestText || converted->text_size + size > kMostText) continue;
    converted->text_size += size;
    converted->texts.insert(converted->texts.end(), texts.begin(), texts.end());
  }
}

void IMAPListedMailReader::DidFetchAllInfos() {
  constexpr uint64_t kLittle = 256 << 10;
  // Here it is all or nothing: at 300 KiB in total no text is fetched, at 200 KiB all that were
  // collected. Texts that Convert passed over don't count.
  if (extent_ == kLittleTexts && converted_->text_size > kLittle) converted_->texts.clear();
  mails_ = std::move(converted_->mails);
  whole_.AddIndexSet(converted_->unexplained);
  // Parsed messages will replace the listed mails one by one. If an error has come before, this
  // also marks them all as not yet whole, and FinishIfAllCame drops them.
  if (extent_ == kWhole) {
    for (const auto& mail : mails_) whole_.AddIndex(storage::ParseUid(mail->meta->RemoteId));
  }
  converted_->texts.empty() || error_ ? FetchWholeMessages() : FetchTexts(std::move(converted_->texts));
}

void IMAPListedMailReader::FetchTexts(std::vector<mail::TextPart> texts) {
  const auto operation = MakeOperation<mail::IMAPFetchTextsOperation>();
  // Texts are an extra, so their lack doesn't end the reading.
  if (!operation) return FetchWholeMessages();
  operation->SetParts(std::move(texts));
  // The list is copied but its mails are shared, so bodies filled in by TakeTexts appear in mails_
  // too.
  operation->SetReader([mails = mails_, headers = std::move(converted_->unnamed_headers)](
                           const mail::TextsResult& result) { TakeTexts(result.parts, mails, headers); });
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::TextsResult&) {
    // A body that is missing is fetched when somebody wants to read the mail.
    if (error) LOG(WARNING) << "Fetch texts" << mailbox_ << ": error=" << error;
    FetchWholeMessages();
  }));
  proxy_->RunOperation(mail::GetIMAPOperationManager(), operation);
}

// They are examined and packed here, too: the store has only one thread.
void IMAPListedMailReader::TakeTexts(const std::vector<mail::TextPart>& texts, const Mails& mails,
                                     const std::map<uint32_t, std::string>& unnamed_headers) {
  std::unordered_map<std::string, entity::Mail*> by_uid;
  std::set<entity::Mail*> with_text;
  for (const auto& mail : mails) by_uid[mail->meta->RemoteId] = mail.get();
  for (const mail::TextPart& text : texts) {
    const auto mail = by_uid.find(std::to_string(text.uid));
    // A part that didn't come leaves its content without a body; a mail for which none came is not
    // touched further.
    if (!text.text || mail == by_uid.end()) continue;
    for (const entity::MailContentPtr& content : mail->second->contents) {
      auto* const part = dynamic_cast<entity::IMFMailContent*>(content.get());
      if (part && part->RemoteId == text.part_id) part->OrigBody = text.text;
    }
    with_text.insert(mail->second);
  }
  for (const auto& [uid, text] : unnamed_headers) {
    const auto mail = by_uid.find(std::to_string(uid));
    // Without a text the header stays as it was converted.
    if (mail == by_uid.end() || !with_text.contains(mail->second)) continue;
    mime::MessageHeader header;
    header.Parse(text);
    header.GuessCharset(mail->second);
  }
  // Comes after all parts and charsets are in. The set makes it once per mail, however many parts
  // it has.
  for (entity::Mail* const mail : with_text) {
    shared::ExamineMailBodies(mail);
    storage::PackTexts(mail);
  }
}

void IMAPListedMailReader::FetchWholeMessages() {
  // If only the session info is missing, the mails are delivered as they were listed; after an
  // error, those still in whole_ are held back.
  const auto operation = whole_.IsEmpty() || error_ ? nullptr : MakeOperation<mail::IMAPFetchMessageOperation>();
  if (!operation) return FinishIfAllCame();
  // Set before the start, so that a parser that is done early can't finish the reading while
  // messages are still arriving.
  fetching_whole_ = true;
  operation->SetIndexes(whole_);
  operation->SetMessageCallback(weak_.Bind([this](uint32_t uid, std::shared_ptr<const std::string> raw) {
    // Taken out on arrival, not after parsing: what remains is what a repeated fetch has to ask
    // for, and its first UID is where the last one broke.
    whole_.RemoveIndex(uid);
    ParseMessage(uid, std::move(raw));
  }));
  operation->SetCallback(
      weak_.Bind([this](const shared::ErrorPtr& error, const mail::UidResult&) { DidFetchWholeMessages(error); }));
  proxy_->RunOperation(mail::GetIMAPOperationManager(), operation);
}

void IMAPListedMailReader::ParseMessage(uint32_t uid, std::shared_ptr<const std::string> raw) {
  // Counted before Parse is called, so that the count is right even if the answer comes at once.
  ++parsing_;
  const std::string folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(mailbox_.account_id);
  mime::MessageParser::Create(std::move(raw), {mailbox_.account_id, mailbox_.account_kind}, folder)
      ->Parse(weak_.Bind([this, uid](const shared::ErrorPtr& error, std::shared_ptr<entity::Mail> mail) {
        if (error) LOG(WARNING) << "Parse mail error uid " << uid << ": " << error;
        DidParseMessage(uid, mail);
      }));
}

void IMAPListedMailReader::DidParseMessage(uint32_t uid, const std::shared_ptr<entity::Mail>& mail) {
  --parsing_;
  const std::string remote_id = std::to_string(uid);
  const auto listed = std::ranges::find_if(mails_, [&](const auto& each) { return each->meta->RemoteId == remote_id; });
  // Without a mail the parsing has failed, and the listed one, if there is one, stays in its
  // place.
  if (mail) {
    mail->meta->Mailbox = mailbox_.Id;
    mail->meta->RemoteId = remote_id;
    if (listed != mails_.end()) TakeServerState(*(*listed)->meta, mail->meta.get());
    PrepareListedMail(user_address_, mail);
    // Replaced in place to keep the order of the list. A message whose infos never came has no
    // entry yet and goes to the end.
    listed != mails_.end() ? void(*listed = mail) : mails_.push_back(mail);
  }
  FinishIfAllCame();
}

void IMAPListedMailReader::DidFetchWholeMessages(const shared::ErrorPtr& error) {
  fetching_whole_ = false;
  // Goes on behind a message that can't be fetched. Of 5, 7 and 9, let 5 come and the fetch break
  // at 7: 7 and 9 are asked for again. If it breaks at 7 once more, 7 is given up and only 9 is
  // fetched. As a UID is dropped on its second break in a row, this comes to an end.
  if (error && mail::IsPartialFailure(error) && !whole_.IsEmpty()) {
    const uint64_t uid = whole_.AllRanges().front().location;  // they come in this order
    LOG(WARNING) << "Fetch mail " << uid << " error: " << error;
    if (std::exchange(broken_at_, uid) != uid) return FetchWholeMessages();  // once it may break by chance
    whole_.RemoveIndex(uid);
    const bool hung_up = extent_ == kWhole && mail::CodeOf(error) == mail::ErrorCode::Parse;
    // The order matters: IsWorthRepeating counts, and may do so only for a message on which the
    // server has hung up. One that isn't put into broken_off_ is delivered as it was listed.
    if (hung_up && IsWorthRepeating(mailbox_, uid)) broken_off_.AddIndex(uid);
    return FetchWholeMessages();
  }
  error_ = error;
  FinishIfAllCame();
}

void IMAPListedMailReader::FinishIfAllCame() {
  // The end of the fetch and the last parsed message come in either order, and both call this; the
  // later one gets past here.
  if (fetching_whole_ || parsing_ > 0) return;
  // The next listing brings these whole; once stored they would stay without their files.
  if (error_) broken_off_.AddIndexSet(whole_);
  // A mail that is held back must not reach the caller even in its listed form, or it would count
  // as there and not be brought again.
  std::erase_if(mails_,
                [&](const auto& mail) { return broken_off_.ContainsIndex(storage::ParseUid(mail->meta->RemoteId)); });
  const Mails mails = std::exchange(mails_, {});  // the callback may delete this
  // The callback is taken out before the call, so it runs at most once. It gets its own copy of
  // the error and a local list, which stay valid if this is deleted meanwhile.
  if (const Callback callback = std::exchange(callback_, nullptr)) callback(shared::ErrorPtr(error_), mails);
}

}  // namespace qx
