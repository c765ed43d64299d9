#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "protocol/rorav/huge_attachments.h"
#include "shared/error.h"

namespace qx {

bool TakesHugeAttachments(int64_t account);  // its server has space for them
bool HasHugeAttachmentService();             // an account takes them, or one could be added that does

struct HugeAttachUploadResult {
  std::string url, fid, file_name;
  int64_t expire_time = 0;  // s
  bool preview = false, exist = false, dupname = false;
  int64_t capacity = 0, sizelimit = 0, spaceused = 0;  // of the account, also with an error
};

// Takes a file to the account's space on the server, for a link in a mail. What the server has of it already, maybe
// from an attempt of another day, is not sent again, and a line that breaks is waited for. Gone with its owner, who
// then hears nothing. UI thread.
class UploadHugeAttachment {
 public:
  using CompleteCallback = std::function<void(const HugeAttachUploadResult& result, const shared::ErrorPtr& error)>;
  using ProgressCallback = std::function<void(int64_t sent, int64_t size)>;

  UploadHugeAttachment(int64_t account, std::string path, CompleteCallback on_complete, ProgressCallback on_progress);
  ~UploadHugeAttachment();
  void Start();

 private:
  class Source;  // the file; on QX_FILE
  struct Piece {
    bool ok = false;
    std::string data;
  };

  void Hash();
  void Query();
  void DidQuery(const shared::ErrorPtr& error, const rorav::HugeFileInfo& file);
  void SendPiece();
  void DidReadPiece(Piece piece);
  void DidSendPiece(int64_t length, const shared::ErrorPtr& error, bool accepted);
  bool WaitsForLine(const shared::ErrorPtr& error);
  void SayBye();
  void Fail(uint32_t code, const char* description);
  void Finish(const shared::ErrorPtr& error);

  const int64_t account_;
  const std::string path_;
  CompleteCallback on_complete_;
  const ProgressCallback on_progress_;
  const std::shared_ptr<Source> source_;
  rorav::HugeFile asked_;
  rorav::HugeFileInfo file_;
  HugeAttachUploadResult result_;
  int64_t offset_ = 0, first_offset_ = 0;
  int64_t started_at_ = 0, moved_at_ = 0;  // TicksMs; of the first piece, and of the last that arrived
  bool renewed_ = false;                   // the session, since then
  platform::Timer retry_;
  platform::WeakBinder weak_;
};

}  // namespace qx
