/*
 * Checks both directions of the transfer encodings: decoding what senders really produce, and
 * choosing and applying an encoding for outgoing text. Decoding runs in one call through
 * DecodeTransfer and in pieces through TransferDecoder, where Feed is called for each piece and
 * Finish once at the end; both ways must agree. The encoding test sends its output back through
 * DecodeTransfer, so it relies on the decoder tested before it.
 */
#include "protocol/mime/transfer_encoding.h"

#include <gtest/gtest.h>

#include "protocol/mime/transfer_encoder.h"

namespace mime {
namespace {

using enum TransferEncoding;

TEST(TransferEncoding, DecodesWhateverCanBeReadHoweverItIsCut) {
  // Damaged input gives what can be read instead of an error. "SGVsb" has one full group of four
  // for "Hel", and the 6 bits of the last character make no byte. In the uuencoded case the "%"
  // stands for a line of 5 bytes, and the text around the file is dropped; without a file the text
  // itself is the result, with a line end added.
  const struct {
    TransferEncoding encoding;
    std::string text, expected;
  } cases[] = {
      {Base64, "SGVsbG8=", "Hello"},
      {Base64, "SGVs\r\nbG8", "Hello"},            // no padding
      {Base64, "S!G-V\tsbG8=", "Hello"},           // foreign characters
      {Base64, "SGVsbG8=SGVsbG8=", "HelloHello"},  // two texts in a row
      {Base64, "SGVsbG8=\r\n====", "Hello"},       // padding without a text
      {Base64, "SGVsbG8=\r\n____\r\nThe mailing list\r\nSGVsbG8=\r\n--", "HelloHello"},
      {Base64, "SGVsb", "Hel"},  // cut short
      {QuotedPrintable, "a=3D=e4=BD=A0", "a=\xE4\xBD\xA0"},
      {QuotedPrintable, "one=\r\n two=  \t\r\nthree=\nfour", "one twothreefour"},
      {QuotedPrintable, "1+1=2, =ZZ =", "1+1=2, =ZZ "},
      {QuotedPrintable, "end=4", "end=4"},
      {UUEncode, "Hello,\r\nbegin 644 a.txt\r\n%2&5L;&\\\r\n`\r\nend\r\nbye", "Hello"},
      {UUEncode, "no file at all", "no file at all\r\n"},
      {EightBit, "\xE4\xBD\xA0=3D", "\xE4\xBD\xA0=3D"},
      {Other, "=3D", "=3D"},
  };
  for (const auto& [encoding, text, expected] : cases) {
    EXPECT_EQ(DecodeTransfer(text, encoding), expected) << text;
    // Each possible cut into two pieces is tried, so the decoder has to carry over a half group, a
    // split "=3D" or a CR without its LF.
    for (size_t cut = 1; cut < text.size(); ++cut) {
      TransferDecoder decoder(encoding);
      std::string decoded;
      decoder.Feed(text.substr(0, cut), &decoded);
      decoder.Feed(text.substr(cut), &decoded);
      decoder.Finish(&decoded);
      EXPECT_EQ(decoded, expected) << text << " cut at " << cut;
    }
  }
}

// The text has 108,890 bytes and the pieces end in the middle of lines. It ends with CR LF
// already, so nothing is added to it.
TEST(TransferEncoding, ALongTextWithoutAnEncodedFileKeepsItsOrder) {
  std::string text, decoded;
  for (int line = 0; line < 10'000; ++line) text += "line " + std::to_string(line) + "\r\n";
  TransferDecoder decoder(UUEncode);
  for (size_t at = 0; at < text.size(); at += 1000) decoder.Feed(std::string_view(text).substr(at, 1000), &decoded);
  decoder.Finish(&decoded);
  EXPECT_TRUE(decoded == text);
}

// Case, hyphens and outer blanks do not matter, an empty name means 7 bit, and an unknown one
// gives Other.
TEST(TransferEncoding, KnowsTheNamesThatSendersUse) {
  const std::pair<const char*, TransferEncoding> cases[] = {
      {"7bit", SevenBit},   {"7-Bit", SevenBit}, {"", SevenBit},
      {"8BIT", EightBit},   {"binary", Binary},  {"BASE64", Base64},
      {" base64 ", Base64}, {"x-uue", UUEncode}, {"Quoted-Printable", QuotedPrintable},
      {"x", Other},
  };
  for (const auto& [name, encoding] : cases) EXPECT_EQ(ParseTransferEncoding(name), encoding) << name;
}

TEST(TransferEncoding, TextsTravelInTheLightestSafeForm) {
  const std::string chinese = "\xE4\xBD\xA0\xE5\xA5\xBD";
  // A line may have 998 characters; 999 and a blank are too many. A few foreign bytes lead to
  // quoted-printable, mostly foreign text or zeros to Base64. The German literal is split because
  // the "e" would otherwise count as a digit of \x9F.
  const struct {
    std::string text;
    TransferEncoding encoding;
  } cases[] = {
      {"Hello\r\nworld\r\n", SevenBit},
      {std::string(998, 'x') + "\n" + std::string(998, 'y'), SevenBit},
      {std::string(999, 'x') + " \n", QuotedPrintable},
      {"a lone \r stays", QuotedPrintable},
      {"Gr\xC3\xBC\xC3\x9F"
       "e aus einem Text, der sonst nur ASCII hat = und \t\nBlanks \n",
       QuotedPrintable},
      {chinese + chinese, Base64},
      {std::string("a\0\n\0", 4), Base64},
      {"", SevenBit},
  };
  for (const auto& [text, encoding] : cases) {
    EXPECT_EQ(ChooseTextEncoding(text), encoding) << text;
    std::string encoded;
    EXPECT_TRUE(EncodeText(text, encoding, [&encoded](std::string_view piece) {
      encoded += piece;
      return true;
    }));
    // The last line may lack its CR LF, then the end of the text closes it. The two lines of 998
    // pass only if the encoder turns their bare LF into CR LF; otherwise they would count as one
    // line of 1997.
    for (size_t begin = 0, end; begin < encoded.size(); begin = end + 2) {
      end = std::min(encoded.find("\r\n", begin), encoded.size());
      EXPECT_LE(end - begin, encoding == SevenBit ? 998 : 76);
    }
    std::string decoded = DecodeTransfer(encoded, encoding), expected = text;
    // Dropping the CR of each CR LF on both sides makes the line ends comparable, while a lone CR
    // stays and is still checked. Base64 has to return the exact bytes.
    if (encoding != Base64) {  // line ends may become CR LF
      for (std::string* each : {&decoded, &expected}) {
        for (size_t at; (at = each->find("\r\n")) != each->npos;) each->erase(at, 1);
      }
    }
    EXPECT_EQ(decoded, expected);
  }
}

}  // namespace
}  // namespace mime
