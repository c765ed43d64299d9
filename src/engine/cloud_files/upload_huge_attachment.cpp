/*
 * Sends a local file to an account's space in pieces and ends with its link. Source opens, hashes
 * and reads the file on QX_FILE; the server is then asked by MD5 and size what it already has, and
 * SendPiece, DidReadPiece and DidSendPiece repeat from that offset. A lost channel or session
 * leads back to Query, whose answer sets offset_ anew. Finish closes the exchange with the server
 * and gives the result to the owner.
 */
#include "engine/cloud_files/upload_huge_attachment.h"

#include <algorithm>

#include "engine/usage/perf_stat.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/crypto/crypto.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/channel/pu_io_dispatcher.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

// A file of 1300000 bytes goes as 524288, 524288 and 251424.
constexpr int64_t kPieceSize = 512 * 1024;
constexpr const char* kDomain = "UploadAttach";

}  // namespace

// An account that is not Enterprise needs a RoravServerConfig, an Enterprise one needs the flag in
// its settings. Where the config or the settings are missing, the answer is no.
bool TakesHugeAttachments(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config || !config->Enterprise) return config && config->RoravServerConfig;
  return config->WebMailSettings && config->WebMailSettings->supportsVelmarkHugeAttachment;
}

bool HasHugeAttachmentService() {
  return (xqp::HasChannelServices() && !shared::GetServiceTexts("mail_domains").empty()) ||
         std::ranges::any_of(cache::GetAccounts(),
                             [](const auto& account) { return TakesHugeAttachments(account->meta.id); });
}

// Reads little at a time, so that nobody else waits long for the thread.
class UploadHugeAttachment::Source {
 public:
  explicit Source(std::string path) : path_(std::move(path)) {}

  bool Open() {
    if (!file_.Open(path_, platform::File::kRead)) return false;
    // Taken before the hashing, so that Read also notices a change made while the hash was being
    // computed.
    changed_at_ = GetChangeTime();
    size_ = file_.size();
    return size_ >= 0;
  }
  // False: it cannot be read. `hash_` is there when all was added.
  bool HashSome() {
    // At most 8 MB for each task; a file of 20 MB takes three, and Hash posts the next while the
    // hash is empty.
    constexpr int64_t kAtOnce = 8 << 20;
    std::string buffer(kPieceSize / 2, '\0');
    for (int64_t end = std::min(hashed_ + kAtOnce, size_); hashed_ < end;) {
      const int64_t count = file_.ReadAt(hashed_, buffer.data(), std::min<int64_t>(buffer.size(), end - hashed_));
      // Nothing read before the expected end means that the file shrank, and the loop would not
      // get any further.
      if (count <= 0) return false;
      hasher_.Add({buffer.data(), static_cast<size_t>(count)});
      hashed_ += count;
    }
    // An empty file skips the loop and gets its hash in the first call.
    if (hashed_ == size_) hash_ = platform::crypto::ToHex(hasher_.Finish());
    return true;
  }
  // A file that was changed since it was hashed is another one.
  Piece Read(int64_t offset) {
    Piece piece{.data = std::string(std::min(kPieceSize, size_ - offset), '\0')};
    const int64_t count = file_.ReadAt(offset, piece.data.data(), static_cast<int64_t>(piece.data.size()));
    // The server knows the file by the MD5 of the old content, so a short read or a new change
    // time makes the piece useless.
    piece.ok = count == static_cast<int64_t>(piece.data.size()) && GetChangeTime() == changed_at_;
    return piece;
  }
  const std::string& hash() const { return hash_; }
  int64_t size() const { return size_; }

 private:
  int64_t GetChangeTime() const {
    const auto info = platform::GetFileInfo(path_);
    return info ? info->modified_ms : -1;
  }

  const std::string path_;
  platform::File file_;
  platform::crypto::Hasher hasher_{platform::crypto::HashKind::kMd5};
  std::string hash_;
  int64_t size_ = 0, hashed_ = 0, changed_at_ = 0;
};

UploadHugeAttachment::UploadHugeAttachment(int64_t account, std::string path, CompleteCallback on_complete,
                                           ProgressCallback on_progress)
    : account_(account),
      path_(std::move(path)),
      on_complete_(std::move(on_complete)),
      on_progress_(std::move(on_progress)),
      source_(std::make_shared<Source>(path_)) {}

UploadHugeAttachment::~UploadHugeAttachment() {
  // on_complete_ is still set only if Finish has not run; the server must then be told here.
  if (on_complete_) SayBye();
}

void UploadHugeAttachment::Start() {
  const auto did_open = [this](bool ok) { ok ? Hash() : Fail(1, "Calculate Hash failed"); };
  // The task holds its own reference to the source, which therefore outlives an owner that goes
  // away meanwhile.
  shared::PostTaskForResult(
      shared::QX_FILE, [source = source_] { return source->Open(); }, weak_.Bind(did_open));
}

void UploadHugeAttachment::Hash() {
  const auto did_hash = [this](const std::pair<bool, std::string>& result) {
    if (!result.first) return Fail(1, "Calculate Hash failed");
    if (result.second.empty()) return Hash();
    asked_ = {.path = path_, .md5 = result.second, .size = source_->size()};
    // Patience starts after the hashing, which may take long for a big file.
    moved_at_ = platform::TicksMs();
    Query();
  };
  shared::PostTaskForResult(
      shared::QX_FILE,
      [source = source_] {
        const bool ok = source->HashSome();
        return std::pair(ok, source->hash());
      },
      weak_.Bind(did_hash));
}

void UploadHugeAttachment::Query() {
  rorav::Core::GetInstance()->QueryHugeAttach(
      account_, asked_,
      weak_.Bind([this](const shared::ErrorPtr& error, const rorav::HugeFileInfo& file) { DidQuery(error, file); }));
}

void UploadHugeAttachment::DidQuery(const shared::ErrorPtr& error, const rorav::HugeFileInfo& file) {
  if (WaitsForLine(error)) return;
  // Copied before the error is looked at, because Finish hands out result_ with an error too.
  file_ = file;
  result_.capacity = file.capacity;
  result_.sizelimit = file.size_limit;
  result_.spaceused = file.space_used;
  if (error) return Finish(error);
  // Both comparisons are strict: with a capacity of 1000 and 900 used, a file of 100 does not fit.
  // Room matters only while the server has given no fid.
  const bool has_room = asked_.size < file.size_limit && asked_.size < file.capacity - file.space_used;
  if (file.fid.empty() && !has_room) return Fail(0, "Not enough space for this attach.");
  result_.url = file.url;
  result_.fid = file.fid;
  result_.file_name = file.file_name.empty() ? platform::NameOf(path_) : file.file_name;
  result_.expire_time = file.expires;
  result_.preview = file.has_preview;
  result_.exist = file.exists;
  result_.dupname = file.duplicate_name;
  if (file.exists || file.existing == asked_.size) return Finish(nullptr);
  if (file.existing < 0 || file.existing > asked_.size) return Fail(3, "Error do RANGE.");  // of another file
  offset_ = file.existing;
  // Announces where the rest begins and how long it is: with 524288 of 1300000 bytes there, 775712
  // are still to come.
  rorav::Core::GetInstance()->RangeHugeAttach(account_, file_, offset_, asked_.size - offset_,
                                              weak_.Bind([this](const shared::ErrorPtr& fault, bool accepted) {
                                                if (WaitsForLine(fault)) return;
                                                if (fault) return Finish(fault);
                                                if (!accepted) return Fail(3, "Error do RANGE.");
                                                // Set once and kept when a break leads here again,
                                                // so the time covers the whole upload. What the
                                                // server had before is not counted as sent.
                                                if (started_at_ == 0)
                                                  started_at_ = platform::TicksMs(), first_offset_ = offset_;
                                                SendPiece();
                                              }));
}

void UploadHugeAttachment::SendPiece() {
  // Reports what was accepted before this piece. After the last piece Finish follows, without a
  // report of the full size.
  if (on_progress_) on_progress_(offset_, asked_.size);
  shared::PostTaskForResult(
      shared::QX_FILE, [source = source_, offset = offset_] { return source->Read(offset); },
      weak_.Bind([this](Piece piece) { DidReadPiece(std::move(piece)); }));
}

void UploadHugeAttachment::DidReadPiece(Piece piece) {
  if (!piece.ok) {
    LOG(ERROR) << "View huge attachment failed";
    return Fail(2, "Get attachment data failed");
  }
  // Must be taken before the data is moved away.
  const auto length = static_cast<int64_t>(piece.data.size());
  rorav::Core::GetInstance()->UploadHugeAttach(account_, file_, std::move(piece.data),
                                               weak_.Bind([this, length](const shared::ErrorPtr& error, bool accepted) {
                                                 DidSendPiece(length, error, accepted);
                                               }));
}

void UploadHugeAttachment::DidSendPiece(int64_t length, const shared::ErrorPtr& error, bool accepted) {
  if (WaitsForLine(error)) return;
  if (error) return Finish(error);
  if (!accepted) return Fail(3, "Error UPLOAD.");
  // Only an accepted piece moves the offset, restarts the patience and allows another renewal of
  // the session.
  moved_at_ = platform::TicksMs();
  renewed_ = false;
  offset_ += length;
  if (offset_ < asked_.size) return SendPiece();
  result_.exist = true;
  Finish(nullptr);
}

// The server then says how much it has got. A session may end during a long upload, or a sleep: the next one goes on.
bool UploadHugeAttachment::WaitsForLine(const shared::ErrorPtr& error) {
  // True means that a new Query is on its way and the caller must stop; false leaves the error to
  // the caller. A broken channel is tried every 3 seconds, for up to 10 minutes since the last
  // progress.
  constexpr int64_t kPauseMs = 3000, kPatienceMs = 600'000;
  if (!error) return false;
  if (error->domain == rorav::kMailErrorDomain && error->code == rorav::kInvalidSession) {
    // A second invalid session without an accepted piece in between is final, otherwise the two
    // could alternate forever.
    if (std::exchange(renewed_, true)) return false;
    Query();
    return true;
  }
  if (error->domain != xqp::kChannelErrorDomain) return false;
  if (platform::TicksMs() - moved_at_ > kPatienceMs) return false;
  retry_.Start(kPauseMs, [this] { Query(); });
  return true;
}

void UploadHugeAttachment::SayBye() {
  // The id is emptied along with the call, so the server hears this once for each id.
  if (!file_.id.empty()) rorav::Core::GetInstance()->ByeHugeAttachment(account_, std::exchange(file_.id, ""));
}

void UploadHugeAttachment::Fail(uint32_t code, const char* description) {
  Finish(std::make_shared<shared::Error>(shared::Error::kNone, code, kDomain, description));
}

void UploadHugeAttachment::Finish(const shared::ErrorPtr& error) {
  LOG(INFO) << "Huge attachment : upload finish.";
  if (error) LOG(WARNING) << "With error occurred: " << error;
  // Only a success that sent pieces is recorded, in KB and in bytes per millisecond: 10485760
  // bytes in 2000 ms give 10240 and 5242. The max avoids a division by zero.
  if (const int64_t ms = platform::TicksMs() - started_at_; !error && started_at_ != 0) {
    const int64_t sent = asked_.size - first_offset_;
    PerfStat::GetInstance()->RecordHugeAttachUpload(static_cast<int32_t>(sent >> 10),
                                                    static_cast<int32_t>(sent / std::max<int64_t>(ms, 1)));
  }
  SayBye();
  std::exchange(on_complete_, nullptr)(result_, error);  // the owner may end this
}

}  // namespace qx
