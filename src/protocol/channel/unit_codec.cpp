/*
 * Turns units into bytes and back. EncodePU writes the headers, packs the body if there is a
 * cipher, seals both and puts a head with their lengths in front. PUDecoder::Add collects what
 * arrives and lets Read take one unit after another from the front, checking lengths before it
 * deciphers and deciphering before it unpacks. Bad framing or a failed decipherment ends the
 * decoding for good, while a body that cannot be unpacked only marks its unit as damaged, since
 * the next one can still be found.
 */
#include "protocol/channel/unit_codec.h"

#include <lz4.h>

#include <algorithm>

#include "platform/base/log.h"

namespace xqp {
namespace {

constexpr uint16_t kSealed = 0x8000, kHasStatus = 0x4000, kHasHeaders = 0x2000, kHasBody = 0x1000, kPacked = 0x0400,
                   kChunked = 0x0200;
constexpr size_t kLongestHeaders = 4096, kLongestHeader = 1024, kLongestBody = 2 << 20;  // as they are received
constexpr size_t kLongestSentHeaders = 32639;
constexpr size_t kLongestUnpacked = 64 << 20;
constexpr size_t kMostKept = 64 * 1024;  // of the buffer, between two units

// A packed body is blocks: magic, token, length here, length of the data, checksum that nobody reads, data. These
// lengths have the low byte first.
constexpr std::string_view kMagic = "LZ4Block";
// 8 for the magic, 1 for the token and 4 each for the two lengths and the checksum.
constexpr size_t kBlockHead = 21;
constexpr char kLz4Token = 0x26, kStoredToken = 0x16;
constexpr size_t kMostShrunk = 255;  // what LZ4 can do at best

// High byte first: 0x1234 becomes 12 34.
void AddNumber(std::string* bytes, uint16_t number) {
  *bytes += static_cast<char>(number >> 8);
  *bytes += static_cast<char>(number);
}

// Seven bits to a byte, the lowest first, with the top bit set while more follow. 127 takes one
// byte; 300 becomes AC 02.
void AddLength(std::string* bytes, size_t length) {
  for (; length > 0x7F; length >>= 7) *bytes += static_cast<char>(length | 0x80);
  *bytes += static_cast<char>(length);
}

// Takes them from the front. False: not all of it is here.
bool TakeNumber(std::string_view* data, uint16_t* number) {
  if (data->size() < 2) return false;
  *number = static_cast<uint16_t>(static_cast<uint8_t>((*data)[0]) << 8 | static_cast<uint8_t>((*data)[1]));
  data->remove_prefix(2);
  return true;
}

// Enough for 35 bits. TakeLength returns false both when bytes are missing and when five of them
// bring no end; Read tells the two apart by how many there are.
constexpr size_t kMostLengthBytes = 5;
bool TakeLength(std::string_view* data, size_t* length) {
  *length = 0;
  for (size_t i = 0; i < std::min(data->size(), kMostLengthBytes); ++i) {
    const auto byte = static_cast<uint8_t>((*data)[i]);
    *length |= static_cast<size_t>(byte & 0x7F) << 7 * i;
    if (byte > 0x7F) continue;
    data->remove_prefix(i + 1);
    return true;
  }
  return false;
}

void AddLowFirst(std::string* bytes, uint32_t number) {
  for (int shift = 0; shift < 32; shift += 8) *bytes += static_cast<char>(number >> shift);
}

uint32_t ReadLowFirst(std::string_view data, size_t at) {
  uint32_t number = 0;
  for (int i = 3; i >= 0; --i) number = number << 8 | static_cast<uint8_t>(data[at + i]);
  return number;
}

// "": it does not get shorter.
std::string Pack(std::string_view body) {
  // LZ4 gets room for one byte less than the body, which for a single byte would be none. The
  // upper limit also keeps the size within an int.
  if (body.size() < 2 || body.size() > LZ4_MAX_INPUT_SIZE) return {};
  const auto size = static_cast<int>(body.size());
  std::string packed(kMagic);
  packed += kLz4Token;
  packed.resize(kBlockHead + body.size() - 1);
  // Returns 0 when the result does not fit into size - 1 bytes, so the data itself always shrinks.
  // The head is not counted: 100 bytes that shrink to 95 go out as 116.
  const int length = LZ4_compress_default(body.data(), packed.data() + kBlockHead, size, size - 1);
  if (length <= 0) return {};
  std::string lengths;
  AddLowFirst(&lengths, length);
  AddLowFirst(&lengths, size);
  // They go to offsets 9 and 13. The checksum at 17 stays zero from the resize.
  std::ranges::copy(lengths, packed.begin() + kMagic.size() + 1);
  packed.resize(kBlockHead + length);
  return packed;
}

bool Unpack(std::string_view packed, std::string* body) {
  // Built apart and assigned at the very end, because Read passes a view of the same string it
  // wants filled. On failure that string keeps its packed bytes.
  std::string out;
  if (packed.size() < kBlockHead) return false;
  while (!packed.empty()) {
    if (!packed.starts_with(kMagic)) return false;
    if (packed.size() <= kBlockHead) break;
    const char token = packed[kMagic.size()];
    const size_t length = ReadLowFirst(packed, 9), unpacked = ReadLowFirst(packed, 13);
    packed.remove_prefix(kBlockHead);
    // A block with both lengths zero marks the end, and what follows it is ignored.
    if (length == 0 && unpacked == 0) break;
    // Checked before any memory is taken: 10 bytes of data may claim at most 2550. The limit on
    // the sum holds across all blocks and keeps the size within an int.
    if (length > packed.size() || unpacked > length * kMostShrunk || out.size() + unpacked > kLongestUnpacked) {
      return false;
    }
    const std::string_view data = packed.substr(0, length);
    packed.remove_prefix(length);
    if (token == kStoredToken && length == unpacked) {
      out += data;
      continue;
    }
    const size_t begin = out.size();
    out.resize(begin + unpacked);
    const int size = static_cast<int>(unpacked);
    // The block has to yield exactly the length it promised; less counts as broken too.
    if (LZ4_decompress_safe(data.data(), out.data() + begin, static_cast<int>(length), size) != size) return false;
  }
  *body = std::move(out);
  return true;
}

std::string WriteHeaders(const std::vector<ExtHeader>& headers) {
  std::string block;
  for (const ExtHeader& header : headers) {
    AddNumber(&block, header.type);
    AddLength(&block, header.value.size());
    block += header.value;
  }
  return block;
}

// A broken one ends them; those before it count.
std::vector<ExtHeader> ReadHeaders(std::string_view block) {
  std::vector<ExtHeader> headers;
  uint16_t type = 0;
  size_t length = 0;
  while (TakeNumber(&block, &type) && TakeLength(&block, &length)) {
    // An empty value ends them as well, just as one over 1024 bytes or past the end of the block
    // does.
    if (length == 0 || length > std::min(kLongestHeader, block.size())) break;
    headers.push_back({type, std::string(block.substr(0, length))});
    block.remove_prefix(length);
  }
  return headers;
}

bool Seal(platform::crypto::Cipher* cipher, std::string* data) {
  // Nothing stays nothing, so the flags for headers and body, set before sealing, remain true.
  if (data->empty()) return true;
  auto sealed = cipher->Convert(*data);
  if (sealed) *data = std::move(*sealed);
  return sealed.has_value();
}

}  // namespace

std::optional<std::string> EncodePU(PU unit, platform::crypto::Cipher* cipher) {
  std::string headers = WriteHeaders(unit.headers), body = std::move(unit.body);
  if (headers.size() > kLongestSentHeaders) {
    LOG(ERROR) << "Headers of " << headers.size() << " bytes are too long for the channel";
    return std::nullopt;
  }
  uint16_t flags = (unit.status ? kHasStatus : 0) | (unit.chunked ? kChunked : 0) |
                   (headers.empty() ? 0 : kHasHeaders) | (body.empty() ? 0 : kHasBody);
  if (cipher) {
    flags |= kSealed;
    // Packed before it is sealed, since enciphered bytes hardly shrink. Without a cipher the body
    // goes as it is.
    if (std::string packed = Pack(body); !packed.empty()) {
      flags |= kPacked;
      body = std::move(packed);
    }
    if (!Seal(cipher, &headers) || !Seal(cipher, &body)) return std::nullopt;
  }
  std::string bytes;
  bytes.reserve(32 + headers.size() + body.size());
  bytes += '\xD1';
  for (const uint16_t number : {flags, unit.command, unit.service, unit.serial_id}) AddNumber(&bytes, number);
  if (unit.status) AddNumber(&bytes, *unit.status);
  // These are the lengths after packing and sealing. With 300 such bytes of body, no headers and
  // no status, the unit takes 9 + 2 + 300 = 311 bytes.
  if (!headers.empty()) AddLength(&bytes, headers.size());
  if (!body.empty()) AddLength(&bytes, body.size());
  return bytes.append(headers).append(body);
}

// False is final: the buffer is not cut, so another call would bring the same units again. Those
// decoded before the fault are already in the list.
bool PUDecoder::Add(std::string_view data, std::vector<PU>* units) {
  buffer_ += data;
  size_t done = 0;
  while (done < buffer_.size()) {
    PU unit;
    const std::optional<size_t> size = Read(std::string_view(buffer_).substr(done), &unit);
    if (!size) return false;
    if (*size == 0) break;
    done += *size;
    units->push_back(std::move(unit));
  }
  // Cut once for all units taken. With 511 bytes that begin with a unit of 311, the other 200 wait
  // for more data.
  buffer_.erase(0, done);
  if (buffer_.empty() && buffer_.capacity() > kMostKept) buffer_.shrink_to_fit();
  return true;
}

// Gives the size of the unit, 0 if it is not all here yet, or nothing if the stream is broken. The
// data must not be empty.
std::optional<size_t> PUDecoder::Read(std::string_view data, PU* unit) {
  // The mask ignores one bit, so D3 passes as well as D1.
  if ((data[0] & 0xFD) != 0xD1) {
    LOG(WARNING) << "The channel brings no unit";
    return std::nullopt;
  }
  const size_t all = data.size();
  data.remove_prefix(1);
  uint16_t flags = 0, status = 0;
  size_t headers = 0, body = 0;
  if (!TakeNumber(&data, &flags) || !TakeNumber(&data, &unit->command) || !TakeNumber(&data, &unit->service) ||
      !TakeNumber(&data, &unit->serial_id) || ((flags & kHasStatus) && !TakeNumber(&data, &status))) {
    return 0;
  }
  for (const auto& [present, length, most] :
       {std::tuple{flags & kHasHeaders, &headers, kLongestHeaders}, {flags & kHasBody, &body, kLongestBody}}) {
    if (!present) continue;
    const bool whole = TakeLength(&data, length);
    // With fewer than five bytes left the length may still be completed by the next read.
    if (!whole && data.size() < kMostLengthBytes) return 0;
    // Refused as soon as the length is known, so the buffer does not fill up for a body that is
    // too long.
    if (!whole || *length > most) {
      LOG(WARNING) << "A unit on the channel is too long: " << *length << " bytes";
      return std::nullopt;
    }
  }
  // Nothing has been deciphered up to here. A unit that is not whole is read again from its start
  // next time, so the cipher must see it only once.
  if (data.size() < headers + body) return 0;
  if (flags & kHasStatus) unit->status = status;
  unit->chunked = flags & kChunked;
  unit->sealed = flags & kSealed;
  std::string block;
  if ((headers > 0 && !Open(data.substr(0, headers), unit->sealed, &block)) ||
      (body > 0 && !Open(data.substr(headers, body), unit->sealed, &unit->body))) {
    LOG(ERROR) << "A unit on the channel cannot be deciphered";
    return std::nullopt;
  }
  unit->headers = ReadHeaders(block);
  if (flags & kPacked && !unit->body.empty()) {
    unit->damaged = !Unpack(unit->body, &unit->body);
    if (unit->damaged) LOG(ERROR) << "The body of a unit on the channel cannot be unpacked";
  }
  // The first difference is the length of the head: of 511 bytes 500 are left after it, and with a
  // body of 300 the unit takes 11 + 300 = 311.
  return all - data.size() + headers + body;
}

bool PUDecoder::Open(std::string_view data, bool sealed, std::string* plain) {
  if (!sealed) {
    *plain = data;
    return true;
  }
  // A sealed unit that comes before SetCipher fails like one that cannot be deciphered.
  auto opened = cipher_ ? cipher_->Convert(data) : std::nullopt;
  if (opened) *plain = std::move(*opened);
  return opened.has_value();
}

}  // namespace xqp
