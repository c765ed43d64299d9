/*
 * Holds PUDecoder and EncodePU against recorded units from a JSON file that belongs to the test
 * peers. A decoded PU and its JSON description are both turned into one line of text by the two
 * ToText functions and compared, and the unit is then encoded again and compared with the recorded
 * bytes. Further tests feed the decoder units that are malformed, as long as is allowed, or
 * wrongly packed.
 */
#include "protocol/channel/unit_codec.h"

#include <gmock/gmock.h>

#include "shared/json.h"
#include "tests/support/test_support.h"

namespace xqp {
namespace {

using shared::Json;

// Expects pairs of hex digits. A single digit at the end is dropped, and std::stoi throws where a
// pair does not begin with a digit.
std::string FromHex(const std::string& hex) {
  std::string bytes;
  for (size_t i = 0; i + 1 < hex.size(); i += 2) bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
  return bytes;
}

const Json& Vectors() {
  static const Json vectors = shared::JsonRead(test::ReadText(test::DataFile("../../peers/channel_vectors.json")));
  return vectors;
}

platform::crypto::Aes GetCipher() {
  // The key is written in hex in the file, while the vector is used as the characters that stand
  // there.
  return {.key = FromHex(Vectors().Get("session_key", std::string())), .iv = Vectors().Get("vector", std::string())};
}

// The layout has to match that of the overload below to the space. A missing status is written as
// 0, and the chunk part appears only for chunked units.
std::string ToText(const PU& unit) {
  std::string text = std::to_string(unit.service) + " " + std::to_string(unit.command) + " " +
                     std::to_string(unit.serial_id) + " " + std::to_string(unit.status.value_or(0)) +
                     (unit.chunked ? " chunk " + std::to_string(unit.GetChunkStatus()) : "");
  for (const ExtHeader& header : unit.headers) {
    text += " " + std::to_string(header.type) + "=" + platform::crypto::ToHex(header.value);
  }
  return text + " " + platform::crypto::ToHex(unit.body);
}

std::string ToText(const Json& unit) {
  // A number that the file leaves out reads as 0, just as a missing status does above.
  const auto number = [&](const char* name) { return std::to_string(unit.Get(name, 0)); };
  std::string text = number("service") + " " + number("command") + " " + number("serial") + " " + number("status") +
                     (unit.Find("chunk")->IsNull() ? "" : " chunk " + number("chunk"));
  // A header is a pair in the file, first the type and then the value, which is already in hex.
  for (const Json& header : unit.Find("headers")->items()) {
    int type = 0;
    header.items()[0].Read(&type);
    text += " " + std::to_string(type) + "=" + header.items()[1].text();
  }
  return text + " " + unit.Get("body", std::string());
}

TEST(UnitCodec, ReadsAndWritesWhatOthersDo) {
  for (const Json& expected : Vectors().Find("units")->items()) {
    const std::string about = expected.Get("about", std::string());
    SCOPED_TRACE(about);
    const std::string wire = FromHex(expected.Get("wire", std::string()));
    // Twice in a row: whole, then one byte at a time.
    PUDecoder decoder;
    decoder.SetCipher(GetCipher());
    std::vector<PU> units;
    // The first byte of the second copy comes along with the first copy. The decoder has to
    // deliver one unit and keep that byte for later.
    EXPECT_TRUE(decoder.Add(wire + wire.substr(0, 1), &units));
    ASSERT_EQ(units.size(), 1u);
    for (size_t i = 1; i < wire.size(); ++i) {
      // No unit may come out before its last byte is in.
      ASSERT_EQ(units.size(), 1u);
      ASSERT_TRUE(decoder.Add(wire.substr(i, 1), &units));
    }
    ASSERT_EQ(units.size(), 2u);
    for (const PU& unit : units) {
      EXPECT_FALSE(unit.damaged);
      EXPECT_EQ(ToText(unit), ToText(expected));
    }
    // Others may pack a body in further ways, or not at all.
    const auto is_about = [&](const char* what) { return about.find(what) != about.npos; };
    if (is_about("stored block") || is_about("two blocks") || is_about("chunk")) continue;
    platform::crypto::Cipher cipher(GetCipher(), platform::crypto::Cipher::kEncrypt);
    const bool sealed = expected.Get("session_key", false);
    EXPECT_EQ(EncodePU(units[0], sealed ? &cipher : nullptr), wire);
  }
}

TEST(UnitCodec, RefusesWhatIsNoUnitOrTooLong) {
  const auto add = [](const std::string& wire) {
    PUDecoder decoder;
    decoder.SetCipher(GetCipher());
    std::vector<PU> units;
    // -1 stands for refused. A unit that is merely unfinished would give 0, so the two cannot be
    // mistaken for each other.
    return decoder.Add(wire, &units) ? static_cast<int>(units.size()) : -1;
  };
  for (const Json& bad : Vectors().Find("bad_units")->items()) {
    EXPECT_EQ(add(FromHex(bad.Get("wire", std::string()))), -1) << bad.Get("about", std::string());
  }
  // The longest that are taken, and lengths without an end.
  EXPECT_EQ(add(FromHex("d12000000300800001"
                        "8020") +
                std::string(4096, '\1')),
            1);
  // 80 80 80 01 is 1 << 21, or 2'097'152, the same as the 2 << 20 bytes that follow.
  EXPECT_EQ(add(FromHex("d11000000300800001"
                        "80808001") +
                std::string(2 << 20, '\1')),
            1);
  // Each of the five bytes says that another follows. The decoder has to refuse at this point and
  // not wait for more.
  EXPECT_EQ(add(FromHex("d11000000300800001"
                        "8080808080")),
            -1);
}

TEST(UnitCodec, ABodyThatClaimsTooMuchIsDamagedAndTheNextUnitIsRead) {
  const std::string head = "d11400000300800001", magic = "4c5a34426c6f636b26";
  for (const char* block : {
           "05000000"
           "ffffffff"
           "00000000"
           "0102030405",  // 4 GiB of 5 bytes
           "ff000000"
           "05000000"
           "00000000"
           "0102030405",  // more than is there
           "05000000"
           "05000000"
           "00000000"
           "ff02030405",  // no such data
       }) {
    PUDecoder decoder;
    std::vector<PU> units;
    // 1a is 26: 9 bytes of magic, 12 of numbers and 5 of data. This outer length is right in each
    // case, so the decoder knows where the next unit starts even though the block inside is bad.
    EXPECT_TRUE(decoder.Add(FromHex(head + "1a" + magic + block + "d10000000300800002"), &units));
    ASSERT_EQ(units.size(), 2u);
    EXPECT_TRUE(units[0].damaged);
    EXPECT_EQ(units[1].serial_id, 2);
  }
}

}  // namespace
}  // namespace xqp
