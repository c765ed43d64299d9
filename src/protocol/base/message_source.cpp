/*
 * Gives out the bytes of a message with complete line ends, whether they come from a string, a
 * file or a mail built on the spot. Measure goes over all stored bytes first and counts the line
 * ends to be mended, so the size is known before the first Read, which then mends them while
 * copying. The two must follow the same rules, or the size announced and the bytes given differ. A
 * built mail is collected by BuiltMessage and ends as a text source or as a temporary file that
 * its source deletes.
 */
#include "protocol/base/message_source.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "shared/paths.h"

namespace mail {
namespace {

class TextSource final : public MessageSource {
 public:
  explicit TextSource(std::shared_ptr<const std::string> text) : text_(std::move(text)) { Measure(); }

 private:
  ptrdiff_t ReadAt(uint64_t offset, char* buffer, size_t capacity) override {
    // At the very end copy gives 0, which ends Measure; an offset beyond the end would throw, but
    // the callers never pass stored_size_.
    return static_cast<ptrdiff_t>(text_->copy(buffer, capacity, offset));
  }
  const std::shared_ptr<const std::string> text_;
};

class FileSource final : public MessageSource {
 public:
  explicit FileSource(std::string path, bool temporary) : path_(std::move(path)), temporary_(temporary) {}
  ~FileSource() override {
    if (temporary_) platform::DeletePath(path_, false);
  }
  bool Open() { return file_.Open(path_, platform::File::kRead) && Measure(); }

 private:
  ptrdiff_t ReadAt(uint64_t offset, char* buffer, size_t capacity) override {
    return file_.ReadAt(static_cast<int64_t>(offset), buffer, static_cast<int64_t>(capacity));
  }
  const std::string path_;
  const bool temporary_;
  platform::File file_;
};

// Collects a message in memory until it gets large.
class BuiltMessage {
 public:
  ~BuiltMessage() {
    // Finish empties path_ when it hands the file to its source, so this deletes only a file that
    // was given up before.
    if (!path_.empty()) platform::DeletePath(path_, false);
  }
  bool Add(std::string_view piece) {
    constexpr size_t kMostInMemory = 8 << 20;
    // Exactly 8388608 bytes still stay in memory. One more moves everything to a file, and from
    // then on path_ sends even small pieces there.
    if (path_.empty() && text_.size() + piece.size() <= kMostInMemory) {
      text_ += piece;
      return true;
    }
    if (path_.empty() && !MoveToFile()) return false;
    return file_.Write(piece);
  }
  std::unique_ptr<MessageSource> Finish() {
    if (path_.empty()) return MessageSource::FromText(std::make_shared<const std::string>(std::move(text_)));
    if (!file_.Close()) return nullptr;
    auto source = std::make_unique<FileSource>(std::exchange(path_, {}), true);
    return source->Open() ? std::move(source) : nullptr;
  }

 private:
  bool MoveToFile() {
    const std::string folder = shared::GetPath(shared::paths::DIR_TMP);
    if (platform::CreateFolder(folder)) path_ = platform::CreateTemporaryFile(folder, "message-", ".eml");
    return !path_.empty() && file_.Open(path_, platform::File::kCreate) && file_.Write(std::exchange(text_, {}));
  }

  std::string text_, path_;
  platform::File file_;
};

}  // namespace

std::unique_ptr<MessageSource> MessageSource::FromText(std::shared_ptr<const std::string> text) {
  return std::make_unique<TextSource>(std::move(text));
}

std::unique_ptr<MessageSource> MessageSource::FromFile(const std::string& path) {
  auto source = std::make_unique<FileSource>(path, false);
  return source->Open() ? std::move(source) : nullptr;
}

std::unique_ptr<MessageSource> MessageSource::FromMail(const entity::Mail& mail, const mime::BuildOptions& options,
                                                       ErrorCode not_built, ErrorCode* error) {
  BuiltMessage message;
  // Tells a piece that could not be stored from a failure of the builder itself.
  bool kept = true;
  const int result =
      mime::MessageBuilder(mail, options).WriteTo([&](std::string_view piece) { return kept = message.Add(piece); });
  std::unique_ptr<MessageSource> source = result == mime::kBuilt ? message.Finish() : nullptr;
  if (source) return source;
  // A build that succeeded but left no source has failed in Finish, while closing or reopening the
  // file.
  const bool is_file = !kept || result == mime::kBuilt || result == mime::kBuildFile;
  *error = is_file ? ErrorCode::File : result == mime::kBuildMemory ? ErrorCode::Memory : not_built;
  return nullptr;
}

bool MessageSource::Measure() {
  std::vector<char> buffer(64 * 1024);
  uint64_t lone = 0;  // line ends that lack their other half
  char last = 0;
  for (;;) {
    const ptrdiff_t count = ReadAt(stored_size_, buffer.data(), buffer.size());
    if (count < 0) return false;
    if (count == 0) break;
    for (const char c : std::string_view(buffer.data(), count)) {
      // An LF counts unless a CR precedes it, and another byte counts if one does. The 6 bytes a
      // LF b CR CR c have three such places, so size_ becomes 9.
      if (c == '\n' ? last != '\r' : last == '\r') ++lone;
      if (static_cast<unsigned char>(c) >= 0x80) has_8bit_ = true;
      last = c;
    }
    stored_size_ += count;
  }
  // A CR at the very end has no next byte that would count it.
  if (last == '\r') ++lone;
  mends_ = lone > 0;
  size_ = stored_size_ + lone;
  return true;
}

ptrdiff_t MessageSource::Read(char* buffer, size_t capacity) {
  if (!mends_) {
    // The limit keeps bytes appended to a file after Measure out of the message.
    const ptrdiff_t count = ReadAt(offset_, buffer, std::min<uint64_t>(capacity, stored_size_ - offset_));
    if (count < 0 || (count == 0 && offset_ < stored_size_)) return -1;
    offset_ += count;
    return count;
  }
  // Each stored byte becomes two at most.
  std::vector<char> stored(std::min<uint64_t>(capacity / 2, stored_size_ - offset_));
  const ptrdiff_t count = stored.empty() ? 0 : ReadAt(offset_, stored.data(), stored.size());
  if (count < 0 || (count == 0 && offset_ < stored_size_)) return -1;
  char* out = buffer;
  for (const char c : std::string_view(stored.data(), count)) {
    // A CR is copied at once, but its LF waits until the next byte shows whether one is stored.
    // last_ carries this over to the next call.
    if (c == '\n' && last_ != '\r') *out++ = '\r';
    if (c != '\n' && last_ == '\r') *out++ = '\n';
    *out++ = last_ = c;
  }
  offset_ += count;
  // A final CR gets its LF in a call of its own. Setting last_ to LF makes the call after that
  // return 0.
  if (count == 0 && last_ == '\r') *out++ = last_ = '\n';
  given_ += out - buffer;
  // The file has changed since it was measured.
  return given_ > size_ || (out == buffer && given_ < size_) ? -1 : out - buffer;
}

void MessageSource::Rewind() {
  offset_ = given_ = 0;
  // A CR left over from an unfinished reading could otherwise put an LF before the first byte.
  last_ = 0;
}

}  // namespace mail
