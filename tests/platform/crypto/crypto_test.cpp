/*
 * Compares hashes, AES, key derivation, Base64, RSA and Ed25519 results with those of the openssl
 * program. A test writes its input into the fixture's temporary folder, Openssl runs the program
 * there and returns its output, and the two results are compared. The key files openssl makes stay
 * in that folder, so later commands of the same test can name them. Damaged or unsuitable input
 * has to give an empty optional, a null key, an empty string or false.
 */
#include "platform/crypto/crypto.h"

#include <gtest/gtest.h>

#include "platform/crypto/public_key.h"
#include "platform/crypto/signing_key.h"
#include "tests/support/test_support.h"

namespace platform::crypto {
namespace {

using test::ReadText;
using test::WriteText;

// Everything is compared with what the openssl program makes of the same data.
class CryptoTest : public testing::Test {
 protected:
  // Runs "openssl `arguments`" in the folder; its output.
  std::string Openssl(const std::string& arguments) {
    // The shell splits the arguments at blanks, so they must not hold names that need quoting.
    // Each call overwrites the files output and errors, so a test must not keep data under these
    // names.
    const std::string command = "cd " + folder_.path() + " && openssl " + arguments + " > output 2> errors";
    EXPECT_EQ(system(command.c_str()), 0) << command << "\n" << ReadText(folder_ / "errors");
    return ReadText(folder_ / "output");
  }
  test::TemporaryFolder folder_;
};

TEST_F(CryptoTest, Hashes) {
  // These hashes work in blocks of 64 bytes; 700,001 leaves 33 over, so the last block is a
  // partial one.
  std::string data = RandomBytes(700'001);
  WriteText(folder_ / "data", data);
  for (auto [kind, name] :
       {std::pair(HashKind::kMd5, "md5"), {HashKind::kSha1, "sha1"}, {HashKind::kSha256, "sha256"}}) {
    // The line begins with the digest in hex and goes on with the file name. The raw hash of an
    // empty text gives the length to keep: 16 bytes for MD5, hence 32 characters.
    const std::string expected =
        Openssl("dgst -r -" + std::string(name) + " data").substr(0, Hash(kind, "").size() * 2);
    EXPECT_EQ(HashHex(kind, data), expected);
    EXPECT_EQ(HashFileHex(kind, folder_ / "data"), expected);
    EXPECT_EQ(HashFileHex(kind, folder_ / "missing"), std::nullopt);
  }
}

TEST_F(CryptoTest, EncryptsLikeTheProgram) {
  const struct {
    const char* name;
    AesMode mode;
    int key_size;
    bool pad;
  } cases[] = {
      {"aes-128-cbc", AesMode::kCbc, 16, true},
      {"aes-256-cbc", AesMode::kCbc, 32, true},
      {"aes-128-ecb", AesMode::kEcb, 16, true},
      {"aes-256-ecb -nopad", AesMode::kEcb, 32, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Aes aes{c.mode, RandomBytes(c.key_size), c.mode == AesMode::kCbc ? RandomBytes(16) : "", c.pad};
    // 4096 is a multiple of the 16-byte block, without which the -nopad case could not be
    // encrypted.
    const std::string data = RandomBytes(4096);
    WriteText(folder_ / "data", data);
    std::string arguments = "enc -in data -K " + ToHex(aes.key) + " -" + c.name;
    // ECB has no initialization vector; its empty iv leaves the option out.
    if (!aes.iv.empty()) arguments += " -iv " + ToHex(aes.iv);
    const auto encrypted = Encrypt(aes, data);
    ASSERT_EQ(encrypted, Openssl(arguments));
    EXPECT_EQ(Decrypt(aes, *encrypted), data);
    // One byte less is no whole number of blocks.
    EXPECT_EQ(Decrypt(aes, encrypted->substr(1)), std::nullopt);
    // Some wrong keys pass the padding; none gives the data.
    int refused = 0;
    for (int i = 0; i < 50; ++i) {
      Aes wrong = aes;
      wrong.key = RandomBytes(c.key_size);
      const auto result = Decrypt(wrong, *encrypted);
      EXPECT_NE(result, data);
      refused += !result;
    }
    // Noise ends in valid padding about once in 256 times, so nearly all of the 50 keys are
    // refused and 40 leaves ample room. Without padding nothing shows that a key is wrong, so no
    // refusal can be asked for.
    EXPECT_GE(refused, c.pad ? 40 : 0);
    aes.key.pop_back();
    EXPECT_EQ(Encrypt(aes, data), std::nullopt);
  }
}

TEST_F(CryptoTest, DerivesKeys) {
  // 40 bytes are two SHA-1 outputs of 20, so the derivation has to go beyond its first block.
  const std::string expected = Openssl(
      "kdf -keylen 40 -kdfopt digest:SHA1 -kdfopt pass:secret -kdfopt salt:pepper -kdfopt iter:1234 -binary PBKDF2");
  EXPECT_EQ(DeriveKey("secret", "pepper", 1234, 40), expected);
}

TEST_F(CryptoTest, Base64) {
  // Sizes 1, 2 and 3 end in two, one and no padding characters.
  for (int size : {0, 1, 2, 3, 100, 10'000}) {
    const std::string data = RandomBytes(size);
    WriteText(folder_ / "data", data);
    const std::string text = Base64Encode(data);
    EXPECT_EQ(text, Openssl("enc -a -A -in data"));
    EXPECT_EQ(Base64Decode(text), data);
  }
  for (const char* damaged :
       {"QQ", "QQ=", "Q===", "====", "QQ==QQ==", "QQ==\n", "Q Q=", "QUI-", "QU\xc3\xa4", "=QQQ"}) {
    EXPECT_EQ(Base64Decode(damaged), std::nullopt) << damaged;
  }
}

TEST_F(CryptoTest, RsaKeysInEveryForm) {
  Openssl("genrsa -out private.pem 1024");
  const std::string pem = Openssl("rsa -in private.pem -pubout");
  std::string other_lines;
  // The same key with CR LF line ends.
  for (char character : pem) other_lines += character == '\n' ? "\r\n" : std::string(1, character);
  const std::shared_ptr<const RsaPublicKey> keys[] = {
      RsaPublicKey::FromPem(pem),
      RsaPublicKey::FromPem(other_lines),
      RsaPublicKey::FromPem(Openssl("rsa -in private.pem -RSAPublicKey_out")),
      RsaPublicKey::FromDer(Openssl("rsa -in private.pem -pubout -outform DER")),
      RsaPublicKey::FromDer(Openssl("rsa -in private.pem -RSAPublicKey_out -outform DER")),
  };
  const std::string modulus = Openssl("rsa -in private.pem -noout -modulus");
  for (const auto& key : keys) {
    ASSERT_TRUE(key);
    EXPECT_EQ("Modulus=" + key->modulus() + "\n", modulus);
    EXPECT_EQ(key->exponent(), "10001");
  }
  const std::string secret("\0secret\0", 8);
  WriteText(folder_ / "encrypted", keys[2]->Encrypt(secret).value_or(""));
  EXPECT_EQ(Openssl("pkeyutl -decrypt -inkey private.pem -in encrypted"), secret);
  // A 1024-bit key makes blocks of 128 bytes, of which the padding takes at least 11: 117 bytes
  // fit, 118 do not.
  EXPECT_EQ(keys[0]->Encrypt(std::string(118, 'x')), std::nullopt);  // too long for the key

  WriteText(folder_ / "data", secret);
  // Without a digest option the data itself is padded and signed, which is why Recover can give it
  // back.
  std::string block = Openssl("pkeyutl -sign -inkey private.pem -in data");
  EXPECT_EQ(keys[0]->Recover(block), secret);
  block[5] ^= 1;
  EXPECT_EQ(keys[0]->Recover(block), std::nullopt);

  Openssl("genpkey -algorithm ed25519 -out other.pem");
  EXPECT_EQ(RsaPublicKey::FromPem(Openssl("pkey -in other.pem -pubout")), nullptr);
  EXPECT_EQ(RsaPublicKey::FromPem(pem.substr(0, pem.size() / 2)), nullptr);
  EXPECT_EQ(RsaPublicKey::FromDer("no key"), nullptr);
}

TEST_F(CryptoTest, Ed25519Signatures) {
  Openssl("genpkey -algorithm ed25519 -out private.pem");
  const std::string der = Openssl("pkey -in private.pem -pubout -outform DER");
  // The DER form ends with the 32 raw bytes of the key; the private form below does too.
  const std::string key = der.substr(der.size() - 32);
  WriteText(folder_ / "data", "an update");
  std::string signature = Openssl("pkeyutl -sign -rawin -inkey private.pem -in data");
  EXPECT_TRUE(VerifyEd25519(key, signature, "an update"));
  EXPECT_FALSE(VerifyEd25519(key, signature, "another"));
  EXPECT_FALSE(VerifyEd25519(key.substr(1), signature, "an update"));
  EXPECT_FALSE(VerifyEd25519(key, "", "an update"));
  const std::string private_der = Openssl("pkey -in private.pem -outform DER");
  const std::string private_key = private_der.substr(private_der.size() - 32);
  EXPECT_EQ(GetEd25519PublicKey(private_key), key);
  // Ed25519 signatures are deterministic, so two programs must make the same bytes.
  EXPECT_EQ(SignEd25519(private_key, "an update"), signature);
  EXPECT_EQ(SignEd25519("no key", "an update"), "");
  signature[0] ^= 1;
  EXPECT_FALSE(VerifyEd25519(key, signature, "an update"));
}

}  // namespace
}  // namespace platform::crypto
