/*
 * Walks an index from its header to its end and hands out one IndexEntry per step, also for blocks
 * that make no sound entry. Init comes first, then ScanBegin, Next until it returns false, and
 * ScanEnd. Next lets ReadEntry judge the block at offset_: a sound entry moves offset_ on by all
 * its blocks, anything else by one, so the scan finds its way again at the next good block. Views
 * of the data point into buffer_, which Read refills, so they last only until the next Read.
 */
#include "engine/import/index_file.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>

#include "platform/base/log.h"
#include "shared/charset.h"

namespace migration {
namespace {

constexpr int64_t kHeader = 128;
constexpr size_t kBlock = 512, kTexts = 0x50;
constexpr uint32_t kNoTrailer = 0, kUidTrailer = 1;

static_assert(std::endian::native == std::endian::little);
// The caller has to keep within the data. Copied, since fields lie at odd places: the eight bytes
// of mboxOffset begin at 0x16.
template <class T>
T Get(std::string_view data, size_t offset) {
  T value;
  std::memcpy(&value, data.data() + offset, sizeof(T));
  return value;
}

// Takes apart what follows the fields of an entry: its parts say themselves how long they are.
class PartReader {
 public:
  explicit PartReader(std::string_view data) : data_(data) {}

  size_t position() const { return at_; }

  // In UTF-16, up to a zero. None: it has no end.
  std::optional<std::string_view> ReadText() {
    ++part_;
    // In steps of two, so that only a whole zero character ends the text: in 41 00 00 00 the zeros
    // at 1 and 2 belong to different characters, and the text is 41 00.
    for (size_t at = at_; at + 2 <= data_.size(); at += 2) {
      if (data_[at] != 0 || data_[at + 1] != 0) continue;
      const std::string_view text = data_.substr(at_, at - at_);
      at_ = at + 2;
      return text;
    }
    return Fail(data_.size() - at_);
  }

  bool SkipData() {
    ++part_;
    if (at_ + 4 > data_.size()) return Fail(4).has_value();
    const auto size = Get<int32_t>(data_, at_);
    at_ += 4;
    // A negative size is sorted out before the cast would make it huge.
    if (size < 0 || static_cast<size_t>(size) > data_.size() - at_) return Fail(size).has_value();
    at_ += size;
    return true;
  }

 private:
  std::optional<std::string_view> Fail(int64_t size) const {
    LOG(ERROR) << "Length Error" << part_ << ", len = " << data_.size() << " , off = " << at_ << " , size = " << size;
    return std::nullopt;
  }

  const std::string_view data_;
  size_t at_ = kTexts;
  int part_ = 0;
};

void ReadFields(std::string_view data, IndexEntry* entry) {
  entry->sentTime = Get<int32_t>(data, 0x08);
  entry->receivedTime = Get<int32_t>(data, 0x0C);
  entry->deleted = data[0x10] != 0;
  entry->starred = data[0x13] != 0;
  // Three scattered bytes make one number: a 2 at 0x3E becomes 0x20000, which is kNotHere.
  entry->flags = Get<uint8_t>(data, 0x15) | Get<uint8_t>(data, 0x43) << 8 | Get<uint8_t>(data, 0x3E) << 16;
  entry->mboxOffset = Get<uint64_t>(data, 0x16);
  entry->mboxSize = Get<int32_t>(data, 0x1E);
  entry->abstractSize = Get<int32_t>(data, 0x26);
  entry->storedSize = Get<int64_t>(data, 0x2E);
}

// end: where the last one does.
bool ReadParts(std::string_view data, IndexEntry* entry, size_t* end) {
  const auto trailer = Get<uint32_t>(data, 0x3A);
  if (trailer != kNoTrailer && trailer != kUidTrailer) return false;
  PartReader parts(data);
  for (int i = 0; i < 3; ++i) {
    const std::optional<std::string_view> text = parts.ReadText();
    if (!text) return false;
    // The first text that is not empty stays, even if a later part fails: Next names a damaged
    // entry by it.
    if (entry->title.empty()) entry->title = *text;
  }
  if (!parts.SkipData()) return false;
  if (trailer == kUidTrailer) {
    const std::optional<std::string_view> uid = parts.ReadText();
    if (!uid || !shared::ConvertFromCharset(*uid, "utf-16le", false, &entry->uid)) return false;
  }
  *end = parts.position();
  return true;
}

}  // namespace

bool IndexFile::Init(const std::string& path) {
  return file_.Open(path, platform::File::kRead) && file_.size() >= kHeader;
}

void IndexFile::ScanBegin() {
  offset_ = kHeader;
  read_ = skipped_ = 0;
  end_ = file_.size();
  std::string block(kBlock, '\0');
  // Starts at the last block, whole or cut: for 1664 bytes that is 1663 - 1535 % 512 = 1152, the
  // third one. It stops at the first block with anything in it, so zeros further ahead stay below
  // end_ and count as damage.
  for (int64_t at = end_ - 1 - (end_ - 1 - kHeader) % kBlock; at >= kHeader; at -= kBlock) {
    const int64_t size = file_.ReadAt(at, block.data(), kBlock);
    if (size <= 0 || block.find_first_not_of('\0') < static_cast<size_t>(size)) break;
    end_ = at;
  }
}

bool IndexFile::Next(IndexEntry* entry) {
  const int64_t size = std::min<int64_t>(kBlock, file_.size() - offset_);  // the last one may be cut off
  if (size <= 0) return false;
  *entry = {};
  const int64_t block = (offset_ - kHeader) / static_cast<int64_t>(kBlock);
  if (ReadEntry(block, entry)) {
    ++read_;
    offset_ += static_cast<int64_t>(kBlock) * entry->blockCount;
    return true;
  }
  // One that was never used is no loss, nor one that the user had deleted. Zeros before others are what a crash leaves.
  const std::string_view data = Read(offset_, size);
  const bool is_free = offset_ >= end_;
  const bool was_deleted = data.size() == kBlock && Get<int32_t>(data, 0) == block && data[0x10] != 0;
  skipped_ += !is_free;
  offset_ += kBlock;
  *entry = {.mboxOffset = IndexEntry::kNowhere};
  if (!is_free && data.size() == kBlock) {
    ReadFields(data, entry);
    // Asked here, because deleted is set for all such places below.
    if (entry->deleted) entry->mboxOffset = IndexEntry::kNowhere;
    // Its texts may be whole, and say which mail that was.
    size_t end = 0;
    if (!ReadParts(data, entry, &end) && entry->title.empty()) entry->sentTime = entry->receivedTime = 0;
  }
  entry->id = static_cast<int32_t>(block);
  entry->deleted = true;
  entry->damaged = !is_free && !was_deleted;
  return true;
}

void IndexFile::ScanEnd() {
  LOG(INFO) << "Mail index scan end. " << read_ << " entries, " << skipped_ << " damaged places";
  offset_ = read_ = skipped_ = 0;
}

bool IndexFile::ReadEntry(int64_t block, IndexEntry* entry) {
  std::string_view data = Read(offset_, kBlock);
  if (data.empty()) return false;
  entry->id = Get<int32_t>(data, 0);
  entry->blockCount = Get<int8_t>(data, 0x11);
  // A block of zeros names 0, which is right for the first block, so the count must be above zero,
  // too.
  if (entry->blockCount <= 0 || entry->id != block) {
    LOG(ERROR) << "Error block id " << entry->id << ", blocks " << entry->blockCount;
    return false;
  }
  // The count is at most 127, so an entry has at most 65024 bytes and fits into one piece of Read.
  data = Read(offset_, kBlock * entry->blockCount);
  if (data.empty()) return false;
  ReadFields(data, entry);
  size_t end = 0;
  if (!ReadParts(data, entry, &end) || (!entry->deleted && entry->storedSize < entry->abstractSize)) {
    LOG(ERROR) << "Error abstract.";
    return false;
  }
  // With a wrong number of blocks it would hide the entries behind it.
  for (auto next = static_cast<int32_t>((end + kBlock - 1) / kBlock); next < entry->blockCount; ++next) {
    const std::string_view other = data.substr(next * kBlock, kBlock);
    if (Get<int32_t>(other, 0) == block + next && Get<int8_t>(other, 0x11) > 0) entry->blockCount = next;
  }
  return true;
}

std::string_view IndexFile::Read(int64_t offset, size_t size) {
  constexpr int64_t kPiece = 1 << 20;
  const auto is_here = [&] { return offset >= buffer_offset_ && offset + size <= buffer_offset_ + buffer_.size(); };
  if (!is_here()) {
    // The new piece begins at offset itself, so an entry that reached over the end of the old one
    // is whole in it.
    buffer_.resize(kPiece);
    buffer_.resize(std::max<int64_t>(file_.ReadAt(offset, buffer_.data(), kPiece), 0));
    buffer_offset_ = offset;
  }
  if (is_here()) return std::string_view(buffer_).substr(offset - buffer_offset_, size);
  LOG(ERROR) << "Error read file.";
  return {};
}

}  // namespace migration
