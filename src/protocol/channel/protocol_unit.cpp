#include "protocol/channel/protocol_unit.h"

#include <algorithm>

namespace xqp {
namespace {

std::string HighByteFirst(uint64_t value, int size) {
  std::string bytes;
  while (size-- > 0) bytes += static_cast<char>(value >> 8 * size);
  return bytes;
}

}  // namespace

std::string HeaderByte(uint8_t value) {
  return HighByteFirst(value, 1);
}

std::string HeaderUint16(uint16_t value) {
  return HighByteFirst(value, 2);
}

std::string HeaderUint32(uint32_t value) {
  return HighByteFirst(value, 4);
}

std::string HeaderUint64(uint64_t value) {
  return HighByteFirst(value, 8);
}

void PU::AddHeader(uint16_t type, std::string value) {
  if (!value.empty()) headers.push_back({type, std::move(value)});
}

const std::string* PU::FindHeader(uint16_t type) const {
  const auto found = std::ranges::find(headers, type, &ExtHeader::type);
  return found == headers.end() ? nullptr : &found->value;
}

uint8_t PU::GetChunkStatus() const {
  const std::string* const value = FindHeader(ExtHeader::kChunkStatus);
  return value && (value->size() == 1 || value->size() == 2) ? static_cast<uint8_t>(value->back()) : 0;
}

}  // namespace xqp
