/*
 * Takes a raw message apart and makes a mail of it: meta data from the header, bodies in memory,
 * attachments as files. ParseNow is the whole path; Parse runs it on another thread and brings the
 * answer back. AddParts gives a part to a body, to a file or, for TNEF, to an unpacking that waits
 * until the other parts are placed. Parts are offsets into raw_, so the tree and raw_ must be
 * replaced together. When an attachment cannot be written, the mail's folder is deleted and the
 * caller gets an error instead of half a mail.
 */
#include "protocol/mime/message_parser.h"

#include <algorithm>

#include "entity/part_kinds.h"
#include "entity/reading_number.h"
#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/crash_mark.h"
#include "protocol/mime/authentication_results.h"
#include "protocol/mime/message_tree.h"
#include "protocol/mime/tnef_parser.h"
#include "shared/flowed_text.h"
#include "shared/html_text.h"
#include "shared/thread_manager.h"

namespace mime {
namespace {

// Of the mail sessions, which the callers know already.
constexpr uint32_t kParseError = 3, kCancelled = 21, kFileError = 35;

// The offsets count from the start of the text the part was parsed from, so raw must be that text.
std::string_view GetText(std::string_view raw, const Part& part) {
  return raw.substr(part.body, part.end - part.body);
}

// Decodes in pieces, so that a large attachment needs little memory.
bool WriteDecoded(std::string_view text, TransferEncoding encoding, platform::File* file, uint64_t* size) {
  constexpr size_t kPiece = 256 * 1024;
  // One decoder serves all pieces, since a piece may end in the middle of an encoded group.
  TransferDecoder decoder(encoding);
  std::string decoded;
  for (size_t at = 0; at < text.size(); at += kPiece) {
    decoded.clear();
    decoder.Feed(text.substr(at, kPiece), &decoded);
    // The last piece also brings out what the decoder still holds. 600 KB are fed as 256, 256 and
    // 88, with Finish in the third round. An empty text never gets here and leaves an empty file.
    if (at + kPiece >= text.size()) decoder.Finish(&decoded);
    if (!file->Write(decoded)) return false;
    *size += decoded.size();
  }
  return true;
}

// What cannot be read is left out; is_whole tells. False: it cannot be written.
bool CopyInto(const std::string& path, platform::File* file, uint64_t* size, bool* is_whole) {
  // ReadPieces also stops when the lambda returns false, so its result alone cannot tell a failed
  // write from a failed read.
  bool written = true;
  *is_whole = ReadPieces(path, [&](std::string_view piece) {
    written = file->Write(piece);
    *size += piece.size();
    return written;
  });
  return written;
}

// Mails of a webmail account are kept in UTF-8, without the marks of the transport.
void ConvertText(const Part& part, std::string* text) {
  const auto find = [&](const char* name) {
    const auto found = part.parameters.find(name);
    return found == part.parameters.end() ? std::string() : found->second;
  };
  const std::string charset = find("charset");
  std::string converted;
  // The result is a view either of the text itself or of converted. Comparing the data pointers
  // below tells which, and a text that needed no conversion is left in place.
  const std::string_view utf8 =
      shared::ConvertHtmlToUtf8(*text, platform::EqualsIgnoringCase(charset, "us-ascii") ? "" : charset, &converted);
  if (platform::EqualsIgnoringCase(find("format"), "flowed") && !part.IsHTML()) {
    *text = shared::JoinFlowedLines(utf8, platform::EqualsIgnoringCase(find("delsp"), "yes"));
  } else if (utf8.data() != text->data()) {
    *text = std::move(converted);
  }
}

}  // namespace

std::shared_ptr<MessageParser> MessageParser::Create(std::shared_ptr<const std::string> raw, entity::AccountKey account,
                                                     std::string folder) {
  // The constructor is private, which make_shared could not call. Parse needs a shared_ptr as
  // owner for shared_from_this.
  return std::shared_ptr<MessageParser>(new MessageParser(std::move(raw), account, std::move(folder)));
}

MessageParser::MessageParser(std::shared_ptr<const std::string> raw, entity::AccountKey account, std::string folder)
    : raw_(std::move(raw)), account_(account), parent_folder_(std::move(folder)) {}

void MessageParser::SetExternalPartHandler(std::function<bool(std::string_view header)> test,
                                           std::function<std::string(std::string_view header)> find) {
  // Both must be set together: FindExternal calls the second as soon as the first says yes.
  is_external_ = std::move(test);
  find_external_ = std::move(find);
}

void MessageParser::Parse(Callback callback) {
  // Keeps the parser alive until the answer is given, even if the caller lets go of it. Its fields
  // have no lock, so nothing may be set on it while the task runs.
  const auto self = shared_from_this();
  const bool posted = shared::PostTaskForResult(
      shared::QX_SEARCH, [self] { return self->ParseNow(); },
      [self, callback](std::shared_ptr<entity::Mail> mail) { callback(self->error_, std::move(mail)); });
  if (posted) return;
  // If the task cannot be posted, the callback still comes later and not from within Parse, with
  // an error and no mail.
  shared::PostTaskToCurrentThread(
      [callback] { callback(shared::MakeNetError(kCancelled, "MIME", "The client is ending"), nullptr); });
}

std::shared_ptr<entity::Mail> MessageParser::ParseNow() {
  error_ = nullptr;
  unread_files_.clear();
  folder_.clear();
  const uint64_t size = raw_->size();
  MessageHeader header;
  // Parse stands first because the header is needed in either case. Unless only_messages_ is set,
  // a text without fields is accepted as a mail that is all body.
  if (!header.Parse(*raw_) && only_messages_) {
    error_ = shared::MakeNetError(kParseError, "MIME", "This is no message");
    return nullptr;
  }
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->account_id = account_.id;
  mail->meta->account_kind = account_.kind;
  mail->meta->Size = static_cast<int64_t>(size);
  mail->meta->Unread = true;
  const uint64_t number = entity::GetReadingNumber(*raw_);
  // Asked before this run sets its own mark for the same number.
  if (platform::CrashMark::IsSuspect(number)) {
    TakeAsText(header, mail.get());
    return mail;
  }
  const platform::CrashMark mark(number);
  Part root = ParseStructure(*raw_);
  const std::string charset = FindTextCharset(root);
  header.FillMailMeta(mail->meta.get(), charset);
  // Used only if the message has neither date; FillMailMeta has then put the present time there.
  if (received_date_ != 0 && mail->meta->OrigDate == 0 && header.GetReceivedDate() == 0) {
    mail->meta->ReceivedDate = received_date_;
  }

  // DecodeWholeMultipart may replace raw_. Without this second owner the old text could be gone
  // while GuessCharset and MarkForged still read the header.
  const std::shared_ptr<const std::string> raw = raw_;  // the header points into it
  DecodeWholeMultipart(&root);
  if (AddParts(root, mail.get())) {
    // Comes after AddParts, because the guess reads the bodies and sets their charset.
    if (charset.empty()) header.GuessCharset(mail.get());
    MarkForged(header, mail.get());
    return mail;
  }
  if (!folder_.empty()) platform::DeletePath(folder_, true);
  error_ = shared::MakeNetError(kFileError, "MIME", "An attachment cannot be written");
  return nullptr;
}

// A message that has ended the client while it was taken apart: nothing of it is lost, its text is all of it.
void MessageParser::TakeAsText(const MessageHeader& header, entity::Mail* mail) const {
  header.FillAsWritten(mail->meta.get());
  // The dates in the header are not read here, so the one that was handed in or the present time
  // has to do.
  mail->meta->ReceivedDate = received_date_ != 0 ? received_date_ : platform::NowMs();
  const entity::MailContentPtr text = entity::CreateMailContentForAccountType(account_.kind);
  text->ContentType = entity::kPlainBody;
  text->OrigBody = std::make_shared<std::string>(*raw_);
  mail->contents = {text};
}

// Some relays encode a multipart as a whole, which the format forbids: no delimiter can be seen then.
void MessageParser::DecodeWholeMultipart(Part* root) {
  const bool encoded =
      root->encoding == TransferEncoding::Base64 || root->encoding == TransferEncoding::QuotedPrintable;
  // Only these two encodings change the text, and without a boundary parameter there is nothing to
  // suggest a multipart.
  if (root->kind != Part::Kind::Single || !encoded || !root->parameters.contains("boundary")) return;
  auto decoded = std::make_shared<std::string>(raw_->substr(root->header, root->body - root->header));
  // The body behind this header is decoded by now; with the field left in, it would be taken as
  // encoded once more.
  RemoveHeader(decoded.get(), "Content-Transfer-Encoding");
  *decoded += DecodeTransfer(GetText(*raw_, *root), root->encoding);
  Part inner = ParseStructure(*decoded);
  // If no parts come to light, root and raw_ stay as they were and the part is treated as a single
  // one.
  if (inner.kind == Part::Kind::Single) return;
  *root = std::move(inner);
  // The new offsets count from this text. Moving the pointer leaves the string itself in place.
  raw_ = std::move(decoded);
}

bool MessageParser::AddParts(const Part& root, entity::Mail* mail) {
  bool saved = true;
  std::vector<std::pair<const Part*, entity::MailAttachment*>> packed;
  const auto take = [&](const Part& part, entity::MailContent* content, entity::MailAttachment* attachment) {
    if (content) {
      content->OrigBody = std::make_shared<std::string>(GetData(part));
      // An IMFMailContent keeps its bytes and charset as they came; the other kinds are stored as
      // UTF-8.
      if (!dynamic_cast<entity::IMFMailContent*>(content)) ConvertText(part, content->OrigBody.get());
    } else if (IsTNEFContentType(part.type)) {
      packed.emplace_back(&part, attachment);  // once it is known which bodies the mail has
    } else {
      // After the first failure no further file is written, though the walk through the structure
      // goes on.
      saved = saved && Save(part, attachment);
    }
  };
  FillMailFromStructure(root, account_.kind, mail, take);
  for (const auto& [part, attachment] : packed) {
    // A TNEF part that cannot be unpacked is saved as an ordinary attachment; only if that fails
    // as well is the mail given up.
    saved = saved && (UnpackTNEF(*part, attachment, mail) || Save(*part, attachment));
  }
  mail->UpdateHasAttachments();
  return saved;
}

std::optional<std::string> MessageParser::FindExternal(const Part& part) const {
  if (!is_external_) return std::nullopt;
  const std::string_view header = std::string_view(*raw_).substr(part.header, part.body - part.header);
  // No value means that the content is in raw_. An empty path is something else: the part lies
  // outside, but its file is lost.
  if (!is_external_(header)) return std::nullopt;
  return find_external_(header);
}

std::string MessageParser::GetData(const Part& part) {
  constexpr int64_t kLongestText = 64 << 20;
  const std::optional<std::string> external = FindExternal(part);
  if (!external) return DecodeTransfer(GetText(*raw_, part), part.encoding);
  std::optional<std::string> text = platform::ReadFile(*external, kLongestText);
  // A file that was named but not read is noted, and the body stays empty; the mail does not fail
  // for it. A lost file has no path to note.
  if (!text && !external->empty()) unread_files_.push_back(*external);
  return std::move(text).value_or("");
}

bool MessageParser::MakeFolder() {
  // One folder serves the whole mail and is made at the first need, so a mail without attachments
  // leaves none behind.
  if (!folder_.empty()) return true;
  if (parent_folder_.empty()) return false;  // the account was removed meanwhile
  folder_ = platform::JoinPath(parent_folder_, platform::NewGuid());
  return platform::CreateFolder(folder_);
}

bool MessageParser::Save(const Part& part, entity::MailAttachment* attachment) {
  if (!MakeFolder()) return false;
  const std::string path = platform::JoinPath(folder_, platform::NewGuid());
  platform::File file;
  if (!file.Open(path, platform::File::kCreate)) return false;
  uint64_t size = 0;
  const std::optional<std::string> external = FindExternal(part);
  bool is_whole = true;
  const bool written = external ? CopyInto(*external, &file, &size, &is_whole)
                                : WriteDecoded(GetText(*raw_, part), part.encoding, &file, &size);
  // is_whole can turn false only in CopyInto, so external has a value whenever it is looked into
  // here. What could be read is kept as the attachment.
  if (!is_whole && !external->empty()) unread_files_.push_back(*external);
  // Close stands first so that the file is closed after a failed write, too.
  if (!file.Close() || !written) {
    LOG(ERROR) << "Writing an attachment failed: " << path;
    return false;
  }
  attachment->download_path = path;
  attachment->Size = attachment->TransferredSize = size;
  return true;
}

bool MessageParser::UnpackTNEF(const Part& part, const entity::MailAttachment* packed, entity::Mail* mail) {
  if (!MakeFolder()) return false;
  const std::string data = GetData(part);
  std::vector<entity::MailAttachmentPtr> attachments;
  std::vector<entity::MailContentPtr> contents;
  if (!TNEFParser(data, account_.kind, mail).Unpack(folder_, &attachments, &contents)) return false;
  // packed must still be in the list, as its place is erased without a further check.
  const auto place = std::ranges::find(mail->attachments, packed, &entity::MailAttachmentPtr::get);
  // The unpacked files take the place of their container: [a, w, c] with x and y from w becomes
  // [a, x, y, c]. packed may be destroyed by this and must not be used afterwards.
  mail->attachments.insert(mail->attachments.erase(place), attachments.begin(), attachments.end());
  mail->contents.insert(mail->contents.end(), contents.begin(), contents.end());
  return true;
}

}  // namespace mime
