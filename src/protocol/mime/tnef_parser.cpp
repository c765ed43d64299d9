#include "protocol/mime/tnef_parser.h"

#include <stdio.h>

extern "C" {
#include <ytnef.h>
}

#include <algorithm>
#include <memory>

#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/mime/compressed_rtf.h"
#include "protocol/mime/header_text.h"
#include "shared/charset.h"
#include "shared/text.h"

namespace mime {
namespace {

std::string_view GetBytes(const variableLength* value) {
  const bool exists = value && value != MAPI_UNDEFINED && value->data && value->size > 0;
  return exists ? std::string_view(reinterpret_cast<const char*>(value->data), value->size) : std::string_view();
}

std::string_view FindBytes(MAPIProps* properties, uint32_t id, std::initializer_list<ULONG> types) {
  for (const ULONG type : types) {
    const std::string_view bytes = GetBytes(MAPIFindProperty(properties, PROP_TAG(type, id)));
    if (!bytes.empty()) return bytes;
  }
  return {};
}

// The library tells the size of a text before its conversion; a NUL ends it earlier.
std::string_view CutAtNul(std::string_view bytes) {
  return bytes.substr(0, bytes.find('\0'));
}

std::string_view FindText(MAPIProps* properties, uint32_t id) {
  return CutAtNul(FindBytes(properties, id, {PT_UNICODE, PT_STRING8}));
}

// Files that were written, removed again unless all went well.
class Files {
 public:
  explicit Files(const std::string& folder) : folder_(folder) {}
  ~Files() {
    for (const std::string& path : paths_) platform::DeletePath(path, false);
  }
  void Keep() { paths_.clear(); }

  std::string Write(std::string_view data) {  // "" on failure
    std::string path = platform::JoinPath(folder_, platform::NewGuid());
    platform::File file;
    if (!file.Open(path, platform::File::kCreate)) return {};
    paths_.push_back(path);
    const bool written = file.Write(data);
    return file.Close() && written ? path : "";
  }

 private:
  const std::string folder_;
  std::vector<std::string> paths_;
};

struct Found {
  std::string_view data;
  std::string name, type, content_id;
};

std::vector<Found> FindAttachments(TNEFStruct* tnef) {
  std::vector<Found> all;
  for (Attachment* each = tnef->starting_attach.next; each; each = each->next) {
    Found found{.data = GetBytes(&each->FileData)};
    const std::string_view embedded = FindBytes(&each->MAPI, PR_ATTACH_DATA_OBJ, {PT_OBJECT, PT_BINARY});
    if (found.data.empty()) found.data = embedded;
    if (found.data.empty()) continue;
    std::string_view name = FindText(&each->MAPI, PR_ATTACH_LONG_FILENAME);
    if (name.empty()) name = CutAtNul(GetBytes(&each->Title));
    found.name = CleanFileName(DecodeHeaderText(name));
    if (found.name.empty()) found.name = "attachment-" + std::to_string(all.size() + 1);
    found.type = platform::ToLowerAscii(shared::TrimAscii(FindText(&each->MAPI, PR_ATTACH_MIME_TAG)));
    if (found.type.find('/') == found.type.npos) found.type = "application/octet-stream";
    found.content_id = std::string(FindText(&each->MAPI, PR_ATTACH_CONTENT_ID));
    all.push_back(std::move(found));
  }
  return all;
}

entity::MailAttachmentPtr MakeAttachment(const Found& found, uint8_t account_kind, const std::string& path) {
  entity::MailAttachmentPtr attachment = entity::CreateMailAttachmentForAccountType(account_kind);
  if (!attachment) attachment = std::make_shared<entity::IMFMailAttachment>();
  attachment->AttachmentType = found.content_id.empty() ? 2 : 1;
  attachment->Name = found.name;
  attachment->ContentType = found.type;
  attachment->ContentId = found.content_id;
  attachment->download_path = path;
  attachment->Size = attachment->TransferredSize = found.data.size();
  return attachment;
}

entity::MailContentPtr MakeContent(std::string_view body, uint8_t account_kind, uint8_t type) {
  entity::MailContentPtr content = entity::CreateMailContentForAccountType(account_kind);
  if (!content) content = std::make_shared<entity::IMFMailContent>();
  content->ContentType = type;
  content->OrigBody = std::make_shared<std::string>(body);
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
  TNEFStruct tnef = {};  // the library leaves some of it as it is
  TNEFInitialize(&tnef);
  const std::unique_ptr<TNEFStruct, decltype(&TNEFFree)> freed(&tnef, TNEFFree);
  // It only reads the data.
  auto* data = reinterpret_cast<BYTE*>(const_cast<char*>(data_.data()));
  if (const int error = TNEFParseMemory(data, static_cast<long>(data_.size()), &tnef); error != 0) {
    LOG(ERROR) << "Unpack TNEF failed with error: " << error;
    return false;
  }

  std::vector<Found> found = FindAttachments(&tnef);
  std::string_view html = FindBytes(&tnef.MapiProperties, PR_BODY_HTML, {PT_BINARY});
  if (html.empty()) html = FindText(&tnef.MapiProperties, PR_BODY_HTML);
  std::string_view plain = FindText(&tnef.MapiProperties, PR_BODY);
  if (plain.empty()) plain = CutAtNul(GetBytes(&tnef.body));
  const std::string rtf = DecompressRTF(FindBytes(&tnef.MapiProperties, PR_RTF_COMPRESSED, {PT_BINARY}));
  if (found.empty() && html.empty() && plain.empty() && rtf.empty()) return false;

  const auto has_body = [this](uint8_t type) { return mail_ && mail_->FindContent(type); };
  if (html.empty() && plain.empty() && !rtf.empty() && !has_body(0) && !has_body(1)) {
    found.push_back({.data = rtf, .name = "message.rtf", .type = "application/rtf"});
  }
  Files files(folder);
  std::vector<entity::MailAttachmentPtr> unpacked;
  for (const Found& each : found) {
    const std::string path = files.Write(each.data);
    if (path.empty()) return false;
    unpacked.push_back(MakeAttachment(each, account_kind_, path));
  }
  files.Keep();
  std::ranges::move(unpacked, std::back_inserter(*attachments));
  if (!plain.empty() && !has_body(0)) contents->push_back(MakeContent(plain, account_kind_, 0));
  if (!html.empty() && !has_body(1)) contents->push_back(MakeContent(html, account_kind_, 1));
  return true;
}

}  // namespace mime
