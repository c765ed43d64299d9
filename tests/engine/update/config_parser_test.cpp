/*
 * Checks that ConfigParser accepts a document only with a signature that fits the given public
 * key, and that it then picks the first package whose conditions suit the audience. Most documents
 * are signed by the fixture with a fixed key, one by the sign_update program. The signature is
 * made while the value of "sign" is still empty and is put between its quotes afterwards, so a
 * change anywhere else in the text makes it invalid.
 */
#include "engine/update/config_parser.h"

#include <gtest/gtest.h>

#include "platform/crypto/crypto.h"
#include "platform/crypto/signing_key.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/process.h"
#include "tests/support/test_support.h"

namespace updater {
namespace {

using shared::DottedVersion;

class ConfigParserTest : public testing::Test {
 protected:
  ConfigParser Read(const std::string& document) const { return ConfigParser(document, public_key_, audience_); }
  std::string Sign(std::string document) const {
    const std::string empty = R"("sign":"")";
    const std::string signature = platform::crypto::Base64Encode(platform::crypto::SignEd25519(private_key_, document));
    // The text must hold "sign":"" in just this spelling, without a space. That is 9 characters
    // long, so 8 past its start is the place before the closing quote.
    return document.insert(document.find(empty) + empty.size() - 1, signature);
  }

  const std::string private_key_ = std::string(32, 'k');
  // Derived from the private key, so it has to be declared after it.
  const std::string public_key_ = platform::crypto::GetEd25519PublicKey(private_key_);
  Audience audience_ = {.os_version = *DottedVersion::Parse("12.0.0"),
                        .app_version = *DottedVersion::Parse("1.2.3.4"),
                        .account_domains = {"example.org", "example.com"}};
};

TEST_F(ConfigParserTest, OnlyTheMakersOwnDocumentCounts) {
  const std::string document = Sign(R"({"sign":"","full":[{"ver":"2.0","introduction":""}]})");
  ASSERT_TRUE(Read(document).IsValid());
  EXPECT_EQ(Read(document).GetFull()->version, "2.0");
  EXPECT_FALSE(ConfigParser(document, std::string(32, 'x'), audience_).IsValid());
  EXPECT_FALSE(ConfigParser(document, "", audience_).IsValid());

  // The searched text has 7 characters, so place is the first one of the signature. Base64 has no
  // quotes, so the next quote ends it.
  const size_t place = document.find("sign\":\"") + 7, size = document.find('"', place) - place;
  const std::string signature = document.substr(place, size);
  std::string unsigned_one = document, moved = document, twice = document, newer = document;
  unsigned_one.erase(place, size);
  // The signature goes into the empty introduction, which is the last pair of quotes. The erasing
  // is done before rfind runs, so the position fits the shortened text.
  moved.erase(place, size).insert(moved.rfind("\"\"") + 1, signature);
  twice.insert(twice.rfind("\"\"") + 1, signature);
  // A Base64 signature has no dots, so "2.0" can only be found in the version.
  newer[newer.find("2.0")] = '3';
  for (const std::string& forged :
       {unsigned_one, moved, twice, newer, document.substr(0, document.size() - 1), document + " ", std::string(),
        std::string("[]"), std::string("<html></html>"), std::string(R"({"full":[{"ver":"2.0"}]})")}) {
    const ConfigParser parser = Read(forged);
    EXPECT_FALSE(parser.IsValid() || parser.HasUpdate()) << forged;
  }
}

// What the publisher's tool writes.
TEST_F(ConfigParserTest, ReadsWhatIsPublished) {
  const test::TemporaryFolder folder;
  const auto tool = [](std::vector<std::string> words) {
    const std::string programs = platform::GetKnownFolder(platform::KnownFolder::kProgram);
    words.insert(words.begin(), platform::JoinPath(programs, "sign_update"));
    return platform::RunProcess(words);
  };
  const std::string package =
      platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kProgram), "stand_in_installer");
  test::WriteText(folder / "key", platform::crypto::Base64Encode(private_key_) + "\n");
  // The draft has no version, hash or signature; the tool adds them. The introduction contains the
  // text of an empty signature, which must stay as it is and not be taken for the real place.
  test::WriteText(
      folder / "draft",
      R"({"full":[{"url":"https://example.org/x","introduction":"\"sign\":\"\" 新","file":")" + package + R"("}]})");
  ASSERT_EQ(tool({folder / "key", folder / "draft", folder / "document"}), 0);
  const ConfigParser parser = Read(test::ReadText(folder / "document"));
  ASSERT_TRUE(parser.IsValid() && parser.GetFull());
  EXPECT_EQ(parser.GetFull()->version, "9.0.0.1");
  EXPECT_EQ(parser.GetFull()->introduction, "\"sign\":\"\" 新");
  EXPECT_EQ(parser.GetFull()->sha256, platform::crypto::HashFileHex(platform::crypto::HashKind::kSha256, package));
  EXPECT_EQ(tool({"--new-key", folder / "key"}), 1);  // none is ever written over
  test::WriteText(folder / "draft", R"({"full":[{"url":"https://example.org/x","file":"/nothing"}]})");
  EXPECT_EQ(tool({folder / "key", folder / "draft", folder / "document"}), 1);
}

TEST_F(ConfigParserTest, ChoosesTheFirstPackageThatIsMeantForThisClient) {
  const struct {
    const char* conditions;
    bool passes;
  } cases[] = {
      {R"({})", true},
      {R"("text")", true},
      {R"({"update_type":"manual"})", true},
      {R"({"update_type":"auto"})", false},
      {R"({"update_type":"other"})", true},
      {R"({"os_ver":{"contain":["12:13"]}})", true},
      {R"({"os_ver":{"contain":["10 : 11.9"]}})", false},
      {R"({"os_ver":{"dismiss":["12"]}})", false},
      {R"({"app_ver":{"contain":["1.2.3.5:1.2.3.1"]}})", true},  // either order
      {R"({"app_ver":{"contain":["1.2.3.5:1.3"]}})", false},
      {R"({"app_ver":{"dismiss":["1.2"]}})", false},
      {R"({"app_ver":{"dismiss":["1.20"]}})", true},
      {R"({"app_ver":{"contain":["1:2:3", "new", 7]}})", true},  // no range at all
      {R"({"app_ver":{"contain":["1.2"],"dismiss":["1.2.3.4"]}})", false},
      {R"({"accounts":{"contain":["example.com"]}})", true},
      {R"({"accounts":{"contain":["Example.com"]}})", false},
      {R"({"accounts":{"dismiss":["example.com"]}})", true},  // there is another one
      {R"({"accounts":{"dismiss":["example.com","example.org"]}})", false},
  };
  for (const auto& [conditions, passes] : cases) {
    // The 5 is no package and has to be passed over. Version 3 has no conditions, so it is the
    // choice whenever version 2 does not fit.
    const ConfigParser parser =
        Read(Sign(std::string(R"({"sign":"","full":[5,{"ver":"2","conditions":)") + conditions + R"(},{"ver":"3"}]})"));
    ASSERT_TRUE(parser.GetFull()) << conditions;
    EXPECT_EQ(parser.GetFull()->version, passes ? "2" : "3") << conditions;
  }
}

TEST_F(ConfigParserTest, WithoutAnAccountEveryDomainFits) {
  audience_.account_domains.clear();
  // The package has no "ver" either, and still counts as an update.
  EXPECT_TRUE(Read(Sign(R"({"sign":"","full":[{"conditions":{"accounts":{"contain":["x"]}}}]})")).HasUpdate());
}

}  // namespace
}  // namespace updater
