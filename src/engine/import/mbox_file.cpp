/*
 * Finds and reads single messages in the mbox files of an old folder, and puts attachments that
 * were kept in separate files back into the mails. Open comes first, since the other methods of
 * MboxFile look up their file in the list that it fills. ReadMail fetches the bytes through
 * ReadMessage, checks that they look like a message, and then lets the MIME parser ask for each
 * external attachment. FindUnlisted and FindSize do not rely on the index for this: they scan the
 * files for the places where messages begin.
 */
#include "engine/import/mbox_file.h"

#include <algorithm>
#include <initializer_list>
#include <map>

#include "engine/import/old_paths.h"
#include "engine/import/unlisted_messages.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "protocol/base/error_code.h"
#include "protocol/mime/message_header.h"
#include "protocol/mime/message_parser.h"
#include "shared/charset.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace migration {
namespace {

// For example, (2 << 56) | 100 is byte 100 of files_[2]. Sorting by the whole value therefore
// orders by file first and by place second.
constexpr int kOffsetBits = 56;  // above them is the number of the file
constexpr uint64_t kOffsetMask = (uint64_t{1} << kOffsetBits) - 1;
constexpr std::string_view kExternalPart = "X-ZMIME-ATTACHMENT:", kPath = "path=\"";

// Between the quotation marks.
std::string_view GetAttachmentPath(std::string_view header) {
  // The path counts only behind the field's name. Without the field `begin` becomes npos as well,
  // and a path whose closing quotation mark is missing counts as none.
  const size_t field = header.find(kExternalPart);
  const size_t begin = field == header.npos ? field : header.find(kPath, field);
  if (begin == header.npos) return {};
  const std::string_view rest = header.substr(begin + kPath.size());
  const size_t end = rest.find('"');
  return end == rest.npos ? std::string_view() : rest.substr(0, end);
}

// Where the index lies there may be a piece out of the midst of messages, with a line that looks like a field.
bool IsMessage(const std::string& text) {
  mime::MessageHeader header;
  return header.Parse(text) && std::ranges::any_of(std::initializer_list<const char*>{"From", "To", "Date", "Subject",
                                                                                      "Message-ID", "Received"},
                                                   [&](const char* name) { return !header.Get(name).empty(); });
}

constexpr const char* kFolders[] = {"attachment", "attaches"};

// What lies behind the folder of attachments, or the name alone: the whole may have been copied from anywhere.
std::string_view CutTail(std::string_view path, std::string_view folder) {
  std::string_view rest = path;
  // Takes one component after another: "d:\old\attachment\7\a.pdf" gives "7\a.pdf" for
  // "attachment". If no component matches, `rest` has shrunk to "a.pdf".
  for (size_t end; (end = rest.find('\\')) != rest.npos; rest.remove_prefix(end + 1)) {
    if (platform::EqualsIgnoringCase(rest.substr(0, end), folder)) return rest.substr(end + 1);
  }
  return rest;
}

std::string FindFile(const std::string& account_folder, const std::string& path) {
  // Refused before any lookup: ".." could lead out of the attachment folder, and a UNC path to
  // another machine.
  if (IsUrlOrUncPath(path) || path.contains("..")) return {};
  const std::string normalised = NormalizePath(path);
  const std::string_view name = std::string_view(normalised).substr(normalised.rfind('\\') + 1);
  for (const char* folder_name : kFolders) {
    const std::string folder = FindOldPath(account_folder, folder_name);
    if (folder.empty() || name.empty()) continue;
    // The tail with its subfolders is tried before the bare name, which finds a file that lies
    // directly in the folder. Both are tried in "attachment" before "attaches" gets its turn.
    for (const std::string_view tail : {CutTail(normalised, folder_name), name}) {
      const std::string found = FindOldPath(folder, tail);
      if (!found.empty() && !platform::IsFolder(found)) return found;
    }
  }
  return {};
}

}  // namespace

std::string FindAttachmentFile(const std::string& account_folder, std::string_view header) {
  const std::string path(GetAttachmentPath(header));
  std::string found;
  if (!shared::IsUtf8(path)) found = FindFile(account_folder, path);  // copied byte for byte
  return found.empty() ? FindFile(account_folder, DecodeOldText(path)) : found;
}

int64_t MeasureMessages(const std::string& account_folder, const std::string& name) {
  const std::string path = platform::FindIgnoringCase(account_folder, name);
  platform::File file;
  return !path.empty() && file.Open(path, platform::File::kRead) ? file.size() : 0;
}

bool MboxFile::Open(const std::string& name) {
  // Stops at the first number whose file is missing or cannot be opened. So files_ has no gaps,
  // and the number in an offset is its index there: "in.mbox" is 0, "in.mbox_ext1" is 1.
  for (int number = 0;; ++number) {
    const std::string path =
        platform::FindIgnoringCase(account_folder_, number == 0 ? name : name + "_ext" + std::to_string(number));
    auto file = std::make_unique<platform::File>();
    if (path.empty() || !file->Open(path, platform::File::kRead)) break;
    files_.push_back(std::move(file));
  }
  if (files_.empty()) LOG(ERROR) << "File is not exist. " << name;
  return !files_.empty();
}

bool MboxFile::Holds(const IndexEntry& entry) const {
  const uint64_t number = entry.mboxOffset >> kOffsetBits;
  const auto offset = static_cast<int64_t>(entry.mboxOffset & kOffsetMask);
  return number < files_.size() && entry.mboxSize > 0 && offset + entry.mboxSize <= files_[number]->size();
}

std::vector<IndexEntry> MboxFile::FindUnlisted(uint64_t begin, uint64_t end, const std::function<bool()>& stop) const {
  constexpr int64_t kSecond = 1000;
  std::vector<IndexEntry> found;
  // Goes file by file from `begin` to `end`. From byte 500 of file 0 to byte 200 of file 1, it
  // scans file 0 from 500 to its end; then `begin` becomes byte 0 of file 1, and `last` is 200.
  for (uint64_t number = begin >> kOffsetBits; number < files_.size() && begin < end; begin = ++number << kOffsetBits) {
    platform::File* const file = files_[number].get();
    constexpr size_t kPiece = 8 << 20;
    const int64_t last = end >> kOffsetBits == number ? static_cast<int64_t>(end & kOffsetMask) : file->size();
    MessageFinder finder(file, static_cast<int64_t>(begin & kOffsetMask), last, kPiece, stop);
    const auto place = [number](int64_t offset) { return number << kOffsetBits | static_cast<uint64_t>(offset); };
    for (MessageFinder::Found message; finder.Next(&message);) {
      mime::MessageHeader header;
      entity::MailMeta meta;
      header.Parse(message.text);
      header.FillMailMeta(&meta);
      const bool is_lost = EndsInHeader(message.text, header.size());
      const bool has_text = !shared::TrimAscii(message.text.substr(header.size())).empty();
      if (!has_text && !is_lost) continue;  // its server has the rest
      found.push_back({.damaged = is_lost,
                       .cut = message.is_cut,
                       .sentTime = static_cast<int32_t>(meta.OrigDate / kSecond),
                       .receivedTime = static_cast<int32_t>(header.GetReceivedDate() / kSecond),
                       .flags = IndexEntry::kRead,
                       .mboxOffset = place(message.offset),
                       .mboxSize = static_cast<int32_t>(message.text.size())});
      if (is_lost || message.is_cut) shared::ConvertUtf8ToCharset(meta.Subject, "utf-16le", &found.back().title);
    }
    for (const int64_t offset : finder.remains()) found.push_back({.damaged = true, .mboxOffset = place(offset)});
  }
  // Remains were added behind the messages of their file, so the order by place has to be
  // restored.
  std::ranges::sort(found, {}, &IndexEntry::mboxOffset);
  return found;
}

bool MboxFile::FindSize(IndexEntry* entry, uint64_t next) const {
  constexpr int64_t kPiece = 64 << 10;
  const uint64_t number = entry->mboxOffset >> kOffsetBits;
  const auto offset = static_cast<int64_t>(entry->mboxOffset & kOffsetMask);
  if (number >= files_.size() || offset >= files_[number]->size()) return false;
  platform::File* const file = files_[number].get();
  const int64_t end = next >> kOffsetBits == number ? static_cast<int64_t>(next & kOffsetMask) : file->size();
  MessageFinder::Found message;
  // The first look covers 64 KiB at most and settles whether a message begins exactly at the
  // offset, so a wrong place costs little. The second goes up to `end` and gives the text whose
  // length counts.
  for (const int64_t most : {kPiece, end - offset}) {  // there may be none for gigabytes
    if (!MessageFinder(file, offset, std::min(end, offset + most), kPiece).Next(&message) || message.offset != offset)
      return false;
  }
  const auto size = static_cast<int32_t>(message.text.size());
  // If the file ends before the size that the index claims, the message was cut off and the entry
  // stays as it is. In a file of 1000 bytes, a text of 100 found at 900 is cut if the entry says
  // 250; if it says 80, the size becomes 100.
  const bool is_cut = offset + size == file->size() && entry->mboxSize > size;
  if (!is_cut) entry->mboxSize = size;
  return !is_cut;
}

std::shared_ptr<const std::string> MboxFile::ReadMessage(const IndexEntry& entry) const {
  constexpr int64_t kLargest = 500 << 20;
  const uint64_t number = entry.mboxOffset >> kOffsetBits;
  const auto offset = static_cast<int64_t>(entry.mboxOffset & kOffsetMask);
  const int64_t size = entry.mboxSize;
  if (number >= files_.size()) {
    LOG(ERROR) << "Can't find file, offset " << entry.mboxOffset;
    return nullptr;
  }
  // This and the test of the bounds come before the buffer is made, so a size beyond the limit or
  // the file allocates nothing.
  if (size > kLargest) {
    LOG(WARNING) << "ReadMail: Single mail is huge, skip it. Size = " << size;
    return nullptr;
  }
  if (!Holds(entry)) {
    LOG(ERROR) << "Can't read file, offset" << entry.mboxOffset << ", size " << size;
    return nullptr;
  }
  auto text = std::make_shared<std::string>(size, '\0');
  if (files_[number]->ReadAt(offset, text->data(), size) == size) return text;
  LOG(ERROR) << "Can't read file, offset" << entry.mboxOffset << ", size " << size;
  return nullptr;
}

MboxFile::Message MboxFile::ReadMail(const IndexEntry& entry) const {
  Message message;
  std::shared_ptr<const std::string> text = ReadMessage(entry);
  if (!text || !IsMessage(*text)) return message;
  const auto parser = mime::MessageParser::Create(std::move(text), account_, receive_folder_);
  constexpr int64_t kSecond = 1000;
  // Index times are in seconds, the parser's in milliseconds: 1500000000 becomes 1500000000000. A
  // receive time of 0 is taken as unknown, and the sent time stands in.
  parser->SetReceivedDate(kSecond * (entry.receivedTime != 0 ? entry.receivedTime : entry.sentTime));
  std::map<std::string, std::string> found;  // as the message names them
  parser->SetExternalPartHandler([](std::string_view header) { return header.find(kExternalPart) != header.npos; },
                                 [&](std::string_view header) {
                                   std::string path = FindAttachmentFile(account_folder_, header);
                                   const std::string name(GetAttachmentPath(header));
                                   // An attachment without a file is noted as lost at once. For
                                   // the others the map keeps the message's own name, since the
                                   // parser later reports unread files by their path.
                                   path.empty() ? message.lost_files.push_back(name) : void(found[path] = name);
                                   return path;
                                 });
  message.mail = parser->ParseNow();
  for (const std::string& path : parser->unread_files()) message.lost_files.push_back(found[path]);
  message.cannot_write = parser->error() && mail::CodeOf(parser->error()) == mail::ErrorCode::File;
  return message;
}

}  // namespace migration
