#include "protocol/signing/seed_token.h"

#include <zlib.h>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "shared/service_settings.h"

namespace protocol {
namespace {

constexpr size_t kTableSize = 512;

std::string Md5(const std::string& text) {
  return platform::crypto::HashHex(platform::crypto::HashKind::kMd5, text);
}

std::string MakeSeedToken(int64_t seed, size_t table) {
  const shared::Json tables = shared::GetServiceValue("signing_tables");
  int32_t entry = 0;
  if (seed >= 0 && table < tables.items().size() && tables.items()[table].items().size() == kTableSize) {
    tables.items()[table].items()[seed % kTableSize].Read(&entry);
  }
  if (entry == 0) {
    LOG(ERROR) << "Nothing to sign a request with, seed " << seed;
    return {};
  }
  const std::string common = std::to_string(static_cast<int32_t>(seed) & entry),
                    rest = std::to_string(static_cast<int32_t>(seed % entry));
  const uLong checksum = crc32(0, reinterpret_cast<const Bytef*>(common.data()), static_cast<uInt>(common.size()));
  return Md5(std::to_string(checksum) + Md5(rest));
}

}  // namespace

std::string MakeSeedToken0(int64_t seed) {
  return MakeSeedToken(seed, 0);
}

std::string MakeSeedToken1(int64_t seed) {
  return MakeSeedToken(seed, 1);
}

}  // namespace protocol
