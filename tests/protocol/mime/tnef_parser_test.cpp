/*
 * Builds small TNEF streams byte by byte and checks what a mail looks like once such a stream is
 * unpacked. The helpers nest: numbers form properties and attributes, attributes form a stream,
 * and Message wraps the stream in base64 inside a multipart mail. Describe then runs that mail
 * through MessageParser and flattens its bodies and files into one string, so a test compares
 * order, kind, name and data at once. The last test also calls TNEFParser directly, to see that a
 * refused stream leaves nothing behind.
 */
#include "protocol/mime/tnef_parser.h"

#include <gmock/gmock.h>

#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "protocol/mime/compressed_rtf.h"
#include "protocol/mime/message_parser.h"
#include "tests/support/test_support.h"

namespace mime {
namespace {

// Writes the lowest byte first and cuts off what exceeds the size: Number(0x10000, 4) gives the
// bytes 00 00 01 00.
std::string Number(uint64_t value, int size) {
  std::string bytes;
  for (int i = 0; i < size; ++i) bytes += static_cast<char>(value >> (8 * i));
  return bytes;
}

// One attribute of a TNEF stream; level 1 message, 2 attachment.
std::string Attribute(int level, uint32_t id, const std::string& data) {
  // The checksum is the plain sum of the data bytes and wraps at 65536. The bytes are added as
  // unsigned, since a negative char would change the sum.
  uint16_t sum = 0;
  for (const char c : data) sum += static_cast<uint8_t>(c);
  return Number(level, 1) + Number(id, 4) + Number(data.size(), 4) + data + Number(sum, 2);
}

std::string Property(uint32_t tag, std::string value) {
  // The size is taken before the padding: "Hi" with its zero is stored as size 3 but fills 4
  // bytes, so that the next property starts at a multiple of four.
  const size_t size = value.size();
  value.resize((size + 3) / 4 * 4);
  return Number(tag, 4) + Number(1, 4) + Number(size, 4) + value;
}

std::string Properties(const std::vector<std::string>& properties) {
  std::string data = Number(properties.size(), 4);
  for (const std::string& property : properties) data += property;
  return data;
}

constexpr uint32_t kMessageProperties = 0x00069003, kAttachBegin = 0x00069002, kAttachTitle = 0x00018010,
                   kAttachData = 0x0006800F, kAttachProperties = 0x00069005;
const std::string kBegin = Number(0x223E9F78, 4) + Number(1, 2) + Attribute(1, 0x00089006, Number(0x10000, 4));

// The HTML body comes before the plain one here. Each kAttachBegin opens a new file. The first has
// a short title that a later property replaces, with a path in front that must not survive; the
// second has properties that make it attachment type 1 instead of 2. The explicit string lengths
// keep the closing zeros, so they must change with the literals.
const std::string kPacked =
    kBegin +
    Attribute(1, kMessageProperties,
              Properties({Property(0x10130102, "<b>Hi</b>"), Property(0x1000001E, std::string("Hi\0", 3))})) +
    Attribute(2, kAttachBegin, std::string(14, '\0')) + Attribute(2, kAttachTitle, std::string("A~1.TXT\0", 8)) +
    Attribute(2, kAttachData, "file one") +
    Attribute(2, kAttachProperties, Properties({Property(0x3707001E, std::string("../a long name.txt\0", 19))})) +
    Attribute(2, kAttachBegin, std::string(14, '\0')) + Attribute(2, kAttachTitle, std::string("b.png\0", 6)) +
    Attribute(2, kAttachData, "file two") +
    Attribute(2, kAttachProperties,
              Properties({Property(0x3712001E, std::string("pic@x\0", 6)),
                          Property(0x370E001E, std::string("image/png\0", 10))}));

const std::string kRtf = Number(0x2F, 4) + Number(0x2B, 4) + Number(0x75465A4C, 4) + Number(0xA7C7C5F1, 4) +
                         std::string("\x03\x00\x0a\x00rcpg125B2\x0a\xf3 hel\x09\x00 bw\x05\xb0ld}\x0a\x80\x0f\xa0", 31);

// The text in before goes ahead of the first boundary, so it must be empty or a whole part that
// ends with a line break.
std::string Message(const std::string& before, const std::string& packed) {
  return "Subject: S\nContent-Type: multipart/mixed; boundary=b\n\n" + before +
         "--b\nContent-Type: text/css; name=first\n\nF\n--b\nContent-Type: application/MS-TNEF; name=winmail.dat\n"
         "Content-Transfer-Encoding: base64\n\n" +
         platform::crypto::Base64Encode(packed) + "\n--b--";
}

// Bodies come first, then files, each as its type number and content. The data is read back from
// download_path, so a file that was listed but not written shows up too.
std::string Describe(const std::string& raw, const std::string& folder) {
  const auto mail = MessageParser::Create(std::make_shared<std::string>(raw), {1, entity::kPop}, folder)->ParseNow();
  std::string result;
  for (const auto& content : mail->contents) result += std::to_string(content->ContentType) + *content->OrigBody + "|";
  for (const auto& each : mail->attachments) {
    result += std::to_string(each->AttachmentType) + each->Name + "=" + test::ReadText(each->download_path) + "|";
  }
  return result;
}

TEST(TNEFParser, APackedMailLooksLikeAnyOther) {
  const test::TemporaryFolder folder;
  const std::string files = "2first=F|2a long name.txt=file one|1b.png=file two|";
  // The plain body is expected first although the stream has it second, and winmail.dat itself is
  // gone from the list.
  EXPECT_EQ(Describe(Message("", kPacked), folder.path()), "0Hi|1<b>Hi</b>|" + files);
  // Some servers append a signature.
  const std::string signature = "\r\n-- \r\nscanned", plain = Property(0x1000001E, std::string("Hi\0", 3));
  EXPECT_EQ(Describe(Message("", kPacked + signature), folder.path()), "0Hi|1<b>Hi</b>|" + files);
  const std::string without_files = kBegin + Attribute(1, kMessageProperties, Properties({plain}));
  // Without files the signature directly follows the message properties, and the packed part still
  // vanishes from the list.
  EXPECT_EQ(Describe(Message("", without_files + signature), folder.path()), "0Hi|2first=F|");
  // A body that the mail has already does not come twice.
  EXPECT_EQ(Describe(Message("--b\n\nHello\n", kPacked), folder.path()), "0Hello|1<b>Hi</b>|" + files);
}

TEST(TNEFParser, ABodyInRtfOnlyIsAFile) {
  const test::TemporaryFolder folder;
  const std::string text = "{\\rtf1\\ansi\\ansicpg1252\\pard hello world}\r\n";
  EXPECT_EQ(DecompressRTF(kRtf), text);
  const std::string packed = kBegin + Attribute(1, kMessageProperties, Properties({Property(0x10090102, kRtf)}));
  // The unpacked text takes the place of winmail.dat as a file. If the mail has a body already, as
  // below, neither of the two is listed.
  EXPECT_EQ(Describe(Message("", packed), folder.path()), "2first=F|2message.rtf=" + text + "|");
  EXPECT_EQ(Describe(Message("--b\n\nHello\n", packed), folder.path()), "0Hello|2first=F|");

  std::string forged = kRtf;
  // Bytes 4 to 7 hold the size of the unpacked text, 0x2B or 43 for the sample. A size that the
  // data cannot fill has to give an empty result.
  forged.replace(4, 4, Number(0x7FFFFFFF, 4));
  EXPECT_EQ(DecompressRTF(forged), "");
}

// Each costs a file and a row of the list.
TEST(TNEFParser, AMailOfCountlessFilesStaysPacked) {
  const test::TemporaryFolder folder;
  std::string packed = kBegin;
  for (int i = 0; i < 600; ++i) packed += Attribute(2, kAttachBegin, "") + Attribute(2, kAttachTitle, "x");
  std::string message = "Content-Type: multipart/mixed; boundary=b\n\n";
  for (int i = 0; i < 5; ++i) message += "--b\nContent-Type: application/ms-tnef\n\n" + packed + "\n";
  const auto raw = std::make_shared<std::string>(message + "--b--");
  const auto mail = MessageParser::Create(raw, {1, entity::kPop}, folder.path())->ParseNow();
  // The first part unpacks into 600 files and the other four stay one attachment each, 600 + 4. As
  // the five parts are equal, the limit must count over the whole mail and not per part.
  EXPECT_EQ(mail->attachments.size(), 604u);
}

TEST(TNEFParser, ADamagedPartStaysAsItIs) {
  const test::TemporaryFolder folder;
  // No stream at all, one that breaks off halfway, one without any content, and one with a stray
  // byte before its first real attribute.
  for (const std::string& packed : {std::string("no TNEF"), kPacked.substr(0, kPacked.size() / 2), kBegin,
                                    kBegin + "?" + kPacked.substr(kBegin.size())}) {
    EXPECT_EQ(Describe(Message("", packed), folder.path()), "2first=F|2winmail.dat=" + packed + "|");
    std::vector<entity::MailAttachmentPtr> attachments;
    std::vector<entity::MailContentPtr> contents;
    // Unpacking is all or nothing: the half stream starts with a readable body, yet neither list
    // nor folder may keep anything of it.
    EXPECT_FALSE(TNEFParser(packed, entity::kPop).Unpack(folder / "unpacked", &attachments, &contents));
    EXPECT_TRUE(platform::ListFolder(folder / "unpacked").empty() && attachments.empty() && contents.empty());
  }
}

}  // namespace
}  // namespace mime
