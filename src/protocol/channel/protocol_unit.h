#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace xqp {

// What stands in the header of a unit. Numbers have the high byte first, texts no end mark.
struct ExtHeader {
  enum Type : uint16_t {
    kKeyExchange = 1,
    kKeyName = 2,
    kCompression = 4,
    kChunkStatus = 12,
    kTraceId = 20,
    kCaller = 22,
    kFunction = 256,
    kSessionId = 257,
    kCookie = 258,
    kOptions = 259,
    kWebmail = 263,
    kCloudToken = 263,  // to and from the services of the cloud account
    kTimeSign = 266,
    kCloudCommand = 267,
    kTime = 268,
    kCloudCookies = 269,
    kClientId = 270,
    kAppVersion = 271,
    kAppId = 272,
    kFormat = 273,
    kResultKind = 337,
    kResult = 338,
    kHost = 512,
    kTimeout = 513,
    kMethod = 768,
    kRequestToken = 769,
    kPortraitName = 770,
    kTimeToken = 776,
  };
  uint16_t type = 0;
  std::string value;
};

// The values of headers that are no texts.
std::string HeaderByte(uint8_t value);
std::string HeaderUint16(uint16_t value);
std::string HeaderUint32(uint32_t value);
std::string HeaderUint64(uint64_t value);

enum class ChunkStatus : uint8_t { kFollowing = 0, kFirst = 1, kLast = 2 };

// One message of the channel: a request, its answer, a push, or one piece of a long one.
struct PU {
  // Adds a header, unless the value is empty: readers take that for the end of all headers.
  void AddHeader(uint16_t type, std::string value);
  const std::string* FindHeader(uint16_t type) const;  // the first of this type; null
  uint8_t GetChunkStatus() const;                      // 0 without that header

  uint16_t service = 0, command = 0;
  uint16_t serial_id = 0;          // an answer has that of its request, a push 0
  std::optional<uint16_t> status;  // like those of HTTP; requests have none
  bool chunked = false;            // a piece; GetChunkStatus tells which
  std::vector<ExtHeader> headers;
  std::string body;
  bool damaged = false;  // a received body that cannot be unpacked
  bool sealed = false;   // it came enciphered
};

}  // namespace xqp
