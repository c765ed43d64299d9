/*
 * Takes apart a TNEF stream, which is a signature and a key followed by a run of attributes, into
 * bodies and files. ReadTNEF walks the attributes with a ByteReader and gives those that hold
 * property lists to ReadProperties, which calls back with the values it finds. A file's attributes
 * follow the one that begins it, so they go to the last file in the list. File data and packed RTF
 * stay views into the stream, which must outlive the content; the other texts are copies.
 */
#include "protocol/mime/tnef_reader.h"

#include <optional>

#include "shared/charset.h"

namespace mime {
namespace {

constexpr uint32_t kSignature = 0x223E9F78;
enum Attribute : uint32_t {
  kBody = 0x0002800C,
  kMessageProperties = 0x00069003,
  kAttachmentBegins = 0x00069002,
  kAttachmentTitle = 0x00018010,
  kAttachmentData = 0x0006800F,
  kAttachmentProperties = 0x00069005,
};
enum Property : uint16_t {
  kPlainBody = 0x1000,
  kRtfBody = 0x1009,
  kHtmlBody = 0x1013,
  kAttachedObject = 0x3701,
  kLongFileName = 0x3707,
  kMimeTag = 0x370E,
  kContentId = 0x3712,
};
enum PropertyType : uint16_t {
  kShort = 2,
  kLong = 3,
  kFloat = 4,
  kDouble = 5,
  kCurrency = 6,
  kAppTime = 7,
  kError = 10,
  kBoolean = 11,
  kObject = 13,
  kInt64 = 20,
  kString = 30,
  kUnicode = 31,
  kSystemTime = 64,
  kGuid = 72,
  kBinary = 258,
  kSeveral = 0x1000,  // a flag
};

// Little-endian numbers and pieces. After the first one that is not there all are empty.
class ByteReader {
 public:
  explicit ByteReader(std::string_view data) : data_(data) {}
  bool ok() const { return ok_; }
  bool AtEnd() const { return data_.empty(); }
  std::string_view rest() const { return data_; }

  // Since a failure empties the rest, callers can read several fields and check ok() once. AtEnd()
  // is then true as well, so it alone does not tell success.
  std::string_view Take(size_t size) {
    if (size > data_.size()) {
      ok_ = false;
      data_ = {};
      return {};
    }
    const std::string_view piece = data_.substr(0, size);
    data_.remove_prefix(size);
    return piece;
  }
  uint32_t TakeNumber(int size) {
    const std::string_view bytes = Take(size);
    uint32_t value = 0;
    for (size_t i = bytes.size(); i > 0; --i) value = value << 8 | static_cast<uint8_t>(bytes[i - 1]);
    return value;
  }
  // With its length in front, filled up to four bytes; the last one may lack that.
  std::string_view TakeSized() {
    const std::string_view value = Take(TakeNumber(4));
    // Five bytes are followed by (4 - 1) % 4 = 3 of filling, eight by none. The limit to what is
    // left keeps a missing filling at the very end from failing the reader.
    Take(std::min((4 - value.size() % 4) % 4, data_.size()));
    return value;
  }

 private:
  std::string_view data_;
  bool ok_ = true;
};

// Short and boolean values take four bytes too, because they are filled up. An unknown type gives
// 0 and is read like one with a length.
size_t GetFixedSize(uint16_t type) {
  switch (type) {
    case kShort:
    case kLong:
    case kFloat:
    case kError:
    case kBoolean:
      return 4;
    case kDouble:
    case kCurrency:
    case kAppTime:
    case kInt64:
    case kSystemTime:
      return 8;
    case kGuid:
      return 16;
    default:
      return 0;  // a length stands before the value
  }
}

std::string_view CutAtNul(std::string_view text) {
  return text.substr(0, text.find('\0'));
}

struct Value {
  uint16_t type;
  std::string_view bytes;

  // UTF-16 is converted before it is cut, as its Latin letters contain zero bytes themselves.
  // Binary values keep their zeros.
  std::string GetBytes() const {
    if (type == kBinary) return std::string(bytes);
    std::string text;
    if (type != kUnicode) return std::string(CutAtNul(bytes));
    shared::ConvertFromCharset(bytes, "utf-16le", false, &text);
    return std::string(CutAtNul(text));
  }
  std::string GetText() const { return shared::ConvertCharsetToUtf8(GetBytes()); }
};

// Calls take(id, value) with the first value of each property that has a length.
template <class Take>
bool ReadProperties(std::string_view data, Take take) {
  ByteReader reader(data);
  for (uint32_t left = reader.TakeNumber(4); left > 0 && reader.ok(); --left) {
    const auto type = static_cast<uint16_t>(reader.TakeNumber(2)), id = static_cast<uint16_t>(reader.TakeNumber(2));
    if (id >= 0x8000) {  // a name instead of a fixed number
      reader.Take(16);
      // Kind 0 is named by another number, the others by a text with its length.
      if (reader.TakeNumber(4) == 0) {
        reader.TakeNumber(4);
      } else {
        reader.TakeSized();
      }
    }
    const auto single_type = static_cast<uint16_t>(type & ~kSeveral);
    const size_t size = GetFixedSize(single_type);
    // Types with a length carry a count even for a single value, fixed ones only with the flag.
    // Further values are still read, because the next property begins behind them.
    const uint32_t count = size == 0 || (type & kSeveral) ? reader.TakeNumber(4) : 1;
    for (uint32_t i = 0; i < count && reader.ok(); ++i) {
      const std::string_view value = size > 0 ? reader.Take(size) : reader.TakeSized();
      if (i == 0 && size == 0 && reader.ok()) take(id, Value{single_type, value});
    }
  }
  return reader.ok();
}

// Tells an attribute from appended text: 0x0D of a line end is no level, and the upper half of the
// number may be at most 9, as the 1 in 0x00018010.
bool BeginsAttribute(std::string_view rest) {
  ByteReader reader(rest);
  const uint32_t level = reader.TakeNumber(1), attribute = reader.TakeNumber(4);
  return reader.ok() && (level == 1 || level == 2) && attribute >> 16 <= 9;
}

// A plain body from here replaces that of kBody, which in turn fills only an empty one. So this
// one wins in either order, unless it is empty.
bool ReadMessageProperties(std::string_view data, TNEFContent* content) {
  return ReadProperties(data, [content](uint16_t id, const Value& value) {
    if (id == kPlainBody) content->plain = value.GetBytes();
    if (id == kHtmlBody) content->html = value.GetBytes();
    if (id == kRtfBody) content->packed_rtf = value.bytes;
  });
}

bool ReadFileProperties(std::string_view data, TNEFContent::File* file) {
  return ReadProperties(data, [file](uint16_t id, const Value& value) {
    if (id == kLongFileName) file->long_name = value.GetText();
    if (id == kMimeTag) file->type = value.GetText();
    if (id == kContentId) file->content_id = value.GetText();
    // The object fills a gap only, while kAttachmentData overwrites it when it comes later.
    if (id == kAttachedObject && file->data.empty()) file->data = value.bytes;
  });
}

}  // namespace

bool ReadTNEF(std::string_view stream, TNEFContent* content) {
  ByteReader reader(stream);
  if (reader.TakeNumber(4) != kSignature) return false;
  reader.TakeNumber(2);  // a key that nobody needs
  // Some servers append a signature, or line ends. No file may begin in it, else the stream is damaged.
  const size_t behind_files = stream.rfind(std::string_view("\x02\x02\x90\x06\x00", 5)) + 1;  // 0: it has none
  // Behind the beginning of the last file, bytes that are no attribute end the loop without an
  // error. Before it they are read like one, so that damage can fail the reader instead of hiding
  // the files that follow.
  while (!reader.AtEnd() && (BeginsAttribute(reader.rest()) || stream.size() - reader.rest().size() < behind_files)) {
    reader.TakeNumber(1);  // level: the attributes of files have numbers of their own
    const uint32_t attribute = reader.TakeNumber(4);
    const std::string_view data = reader.Take(reader.TakeNumber(4));
    reader.TakeNumber(2);  // checksum, which some senders write wrong
    if (!reader.ok() || content->files.size() > kMostPackedFiles) return false;
    if (attribute == kAttachmentBegins) content->files.emplace_back();
    if (attribute == kBody && content->plain.empty()) content->plain = CutAtNul(data);
    if (attribute == kMessageProperties && !ReadMessageProperties(data, content)) return false;
    if (content->files.empty()) continue;
    TNEFContent::File& file = content->files.back();
    if (attribute == kAttachmentTitle) file.title = shared::ConvertCharsetToUtf8(CutAtNul(data));
    if (attribute == kAttachmentData) file.data = data;
    if (attribute == kAttachmentProperties && !ReadFileProperties(data, &file)) return false;
  }
  return reader.ok();
}

}  // namespace mime
