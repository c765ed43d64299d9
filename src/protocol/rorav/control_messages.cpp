#include "protocol/rorav/control_messages.h"

#include <zlib.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "platform/base/ascii.h"
#include "platform/crypto/crypto.h"
#include "protocol/mime/transfer_encoding.h"
#include "shared/service_settings.h"
#include "shared/text.h"

namespace rorav {
namespace {

constexpr std::string_view kBegin = "=?B?";
constexpr size_t kChecksumSize = 4, kLongestLine = 75;

// Both have to equal those of the server.
struct Keys {
  platform::crypto::Aes cipher{.mode = platform::crypto::AesMode::kEcb};
  std::string checksum_prefix;
};

std::string ToBytes(uint64_t number) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
  return bytes;
}

const Keys& GetKeys() {
  static const Keys keys = [] {
    Keys read;
    read.cipher.key = shared::GetServiceText("mentions.key");
    const std::string prefix = shared::GetServiceText("mentions.checksum_prefix");
    uint32_t number = 0;
    std::from_chars(prefix.data(), prefix.data() + prefix.size(), number, 16);
    read.checksum_prefix = ToBytes(number);
    return read;
  }();
  return keys;
}

// The text is read as the pairs of a web address are: "&" would end the list.
std::string Escape(const std::string& address) {
  std::string escaped;
  for (const char c : address) {
    if (c == '&' || c == '%') {
      escaped += c == '&' ? "%26" : "%25";
    } else {
      escaped += c;
    }
  }
  return escaped;
}

std::string GetChecksum(std::initializer_list<std::string_view> texts) {
  uLong sum = crc32(0, nullptr, 0);
  for (const std::string_view text : texts) {
    sum = crc32(sum, reinterpret_cast<const Bytef*>(text.data()), static_cast<uInt>(text.size()));
  }
  return ToBytes(sum);
}

}  // namespace

bool EncodeControlMessages(const std::vector<std::string>& mentioned, std::string_view from, std::string_view date,
                           std::string* value) {
  std::string text = "at=";
  for (const std::string& address : mentioned) text.append(text.size() > 3 ? "%2C" : "").append(Escape(address));
  const Keys& keys = GetKeys();
  const std::optional<std::string> sealed = platform::crypto::Encrypt(keys.cipher, text);
  if (!sealed) return false;

  *value = kBegin;
  size_t column = std::string_view("X-VD-CTRLMSGS: ").size() + kBegin.size();
  for (const char c : platform::crypto::Base64Encode(GetChecksum({keys.checksum_prefix, date, from, text}) + *sealed)) {
    if (column > kLongestLine) {
      *value += "\r\n ";
      column = 1;
    }
    *value += c;
    ++column;
  }
  return true;
}

bool DecodeControlMessages(std::string_view value, std::vector<std::string>* mentioned) {
  mentioned->clear();
  std::string text(value);
  std::erase_if(text, shared::IsAsciiSpace);
  if (text.size() <= kBegin.size() || !platform::EqualsIgnoringCase(text.substr(0, kBegin.size()), kBegin))
    return false;
  const std::optional<std::string> bytes = platform::crypto::Base64Decode(text.substr(kBegin.size()));
  if (!bytes || bytes->size() <= kChecksumSize) return false;
  const std::optional<std::string> open = platform::crypto::Decrypt(GetKeys().cipher, bytes->substr(kChecksumSize));
  if (!open) return false;

  for (const std::string_view pair : shared::SplitAndTrim(*open, '&')) {
    if (!pair.starts_with("at=")) continue;
    const std::string list = mime::DecodePercents(pair.substr(3));
    for (const std::string_view address : shared::SplitAndTrim(list, ',')) {
      if (!address.empty()) mentioned->emplace_back(address);
    }
    break;
  }
  return !mentioned->empty();
}

}  // namespace rorav
