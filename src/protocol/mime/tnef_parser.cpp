/*
 * Unpacks a TNEF container into files on disk and records for a mail. Unpack reads and checks the
 * whole container first, then writes the files, and touches the caller's lists only after all were
 * written. Until Keep is called, WrittenFiles deletes its files when it goes out of scope, so an
 * early return leaves none of them listed or kept. Bodies are added only for kinds that the mail
 * lacks.
 */
#include "protocol/mime/tnef_parser.h"

#include <algorithm>

#include "entity/part_kinds.h"
#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/mime/compressed_rtf.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/tnef_reader.h"
#include "shared/text.h"

namespace mime {
namespace {

// Files that were written, removed again unless all went well.
class WrittenFiles {
 public:
  explicit WrittenFiles(const std::string& folder) : folder_(folder) {}
  ~WrittenFiles() {
    for (const std::string& path : paths_) platform::DeletePath(path, false);
  }
  void Keep() { paths_.clear(); }

  std::string Write(std::string_view data) {  // "" on failure
    // The file gets a new id as its name; the name from the container goes only into the
    // attachment record.
    std::string path = platform::JoinPath(folder_, platform::NewGuid());
    platform::File file;
    if (!file.Open(path, platform::File::kCreate)) return {};
    // Listed before the data is written, so that a half-written file is removed too.
    paths_.push_back(path);
    const bool written = file.Write(data);
    // Close comes first so that it runs even after a failed write; its own failure counts as well.
    return file.Close() && written ? path : "";
  }

 private:
  const std::string folder_;
  std::vector<std::string> paths_;
};

struct File {
  // Points into the TNEFContent or the unpacked RTF, which must both outlive this record.
  std::string_view data;
  std::string name, type, content_id;
};

std::vector<File> NameFiles(const std::vector<TNEFContent::File>& files) {
  std::vector<File> named;
  for (const TNEFContent::File& file : files) {
    std::string name = CleanFileName(DecodeHeaderText(file.long_name.empty() ? file.title : file.long_name));
    // An empty file with a name is kept; without either there is nothing to show.
    if (file.data.empty() && name.empty()) continue;
    // Counts the files kept so far, not those skipped: after two kept ones the name is
    // "attachment-3".
    if (name.empty()) name = "attachment-" + std::to_string(named.size() + 1);
    std::string type = platform::ToLowerAscii(shared::TrimAscii(file.type));
    if (type.find('/') == type.npos) type = "application/octet-stream";
    named.push_back({file.data, std::move(name), std::move(type), file.content_id});
  }
  return named;
}

entity::MailAttachmentPtr MakeAttachment(const File& file, entity::AccountKind account_kind, const std::string& path) {
  entity::MailAttachmentPtr attachment = entity::CreateMailAttachmentForAccountType(account_kind);
  if (!attachment) attachment = std::make_shared<entity::IMFMailAttachment>();
  // A Content-ID suggests that a body refers to the file, so it is treated as inline.
  attachment->AttachmentType = file.content_id.empty() ? entity::kListedFile : entity::kInlineFile;
  attachment->Name = file.name;
  attachment->ContentType = file.type;
  attachment->ContentId = file.content_id;
  attachment->download_path = path;
  attachment->Size = attachment->TransferredSize = file.data.size();
  return attachment;
}

entity::MailContentPtr MakeContent(std::string_view body, entity::AccountKind account_kind, entity::ContentKind type) {
  entity::MailContentPtr content = entity::CreateMailContentForAccountType(account_kind);
  if (!content) content = std::make_shared<entity::IMFMailContent>();
  content->ContentType = type;
  content->OrigBody = std::make_shared<std::string>(body);
  // With an empty Charset, GetCharset in message_tree.cpp goes by the bytes of the body.
  if (auto* record = dynamic_cast<entity::IMFMailContent*>(content.get())) record->Charset.clear();  // not told
  return content;
}

}  // namespace

bool IsTNEFContentType(std::string_view type) {
  return platform::EqualsIgnoringCase(type, "application/ms-tnef") ||
         platform::EqualsIgnoringCase(type, "application/vnd.ms-tnef");
}

bool TNEFParser::Unpack(const std::string& folder, std::vector<entity::MailAttachmentPtr>* attachments,
                        std::vector<entity::MailContentPtr>* contents) {
  if (!platform::CreateFolder(folder)) {
    LOG(ERROR) << "Create dst dir failed : " << folder;
    return false;
  }
  TNEFContent content;
  if (!ReadTNEF(data_, &content)) {
    LOG(ERROR) << "Unpack TNEF failed with error: damaged";
    return false;
  }
  std::vector<File> files = NameFiles(content.files);
  const std::string rtf = DecompressRTF(content.packed_rtf);
  if (files.empty() && content.html.empty() && content.plain.empty() && rtf.empty()) return false;
  // The limit covers the files that the mail already has together with the new ones, and is
  // checked before anything is written.
  if (mail_ && mail_->attachments.size() + files.size() > kMostPackedFiles) return false;  // others were packed, too

  // Without a mail there is no body, so whatever the container holds is added.
  const auto has_body = [this](entity::ContentKind type) { return mail_ && mail_->FindContent(type); };
  // RTF is the last resort: it becomes a file only if neither the container nor the mail has a
  // plain or HTML body.
  if (content.html.empty() && content.plain.empty() && !rtf.empty() && !has_body(entity::kPlainBody) &&
      !has_body(entity::kHtmlBody)) {
    files.push_back({.data = rtf, .name = "message.rtf", .type = "application/rtf"});
  }
  WrittenFiles written(folder);
  std::vector<entity::MailAttachmentPtr> unpacked;
  for (const File& each : files) {
    const std::string path = written.Write(each.data);
    if (path.empty()) return false;
    unpacked.push_back(MakeAttachment(each, account_kind_, path));
  }
  // From here on the files belong to the records. An earlier call would leave files behind when a
  // later write fails.
  written.Keep();
  std::ranges::move(unpacked, std::back_inserter(*attachments));
  if (!content.plain.empty() && !has_body(entity::kPlainBody))
    contents->push_back(MakeContent(content.plain, account_kind_, entity::kPlainBody));
  if (!content.html.empty() && !has_body(entity::kHtmlBody))
    contents->push_back(MakeContent(content.html, account_kind_, entity::kHtmlBody));
  return true;
}

}  // namespace mime
