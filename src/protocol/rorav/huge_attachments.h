#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "protocol/rorav/mail_call.h"
#include "shared/json.h"

namespace rorav {

// Files that are too large for a mail lie on a server of their own, and mails carry links to them. All operations are
// one function of it, which takes its options beside the body.

// What is told before an upload.
struct HugeFile {
  std::string path, md5;  // of the whole file, in lower case
  int64_t size = 0;
};

// What the server knows of a file, or makes of it: `fid` is empty when there is no room.
struct HugeFileInfo {
  std::string id;                     // of the upload
  std::string fid, file_name, url;    // of the file
  int64_t existing = 0, expires = 0;  // bytes that are there already; s
  bool duplicate_name = false, exists = false, has_preview = false;
  int64_t capacity = 0, size_limit = 0, space_used = 0;  // of the account
};

struct HugeAttachmentEntry {
  int64_t fid = 0, size = 0, existing = 0, created = 0, expires = 0;  // bytes and s
  std::string file_name;
  bool complete = false;
};

struct DeletedHugeAttachments {
  std::vector<int64_t> deleted;
  std::map<int64_t, std::string> failed;  // with the server's reason
};

struct HugeAttachCall : MailRequestParam {
  explicit HugeAttachCall(const char* operation);
  void SetNumber(const char* name, int64_t value) { options.Set(name, std::to_string(value)); }

  std::string operation;
  shared::Json options = shared::Json::MakeObject();
  std::string block;  // of a file
};

class HugeAttachRequest final : public MailRequest {
 public:
  explicit HugeAttachRequest(const HugeAttachCall& call);

 private:
  std::string GetBody() const override { return block_; }
  std::string GetCookie() const override { return options_; }

  const std::string options_, block_;
};

bool ReadHugeFileInfo(const std::string& json, ValueResult<HugeFileInfo>* result);
bool ReadHugeStatus(const std::string& json, ValueResult<bool>* result);  // whether it was accepted
bool ReadHugeAttachments(const std::string& json, ValueResult<std::vector<HugeAttachmentEntry>>* result);
bool ReadDeletedHugeAttachments(const std::string& json, ValueResult<DeletedHugeAttachments>* result);

}  // namespace rorav
