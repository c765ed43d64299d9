/*
 * Makes and shows Ed25519 keys, and turns a draft of an update into a signed document. For
 * signing, each package in the draft has its file replaced by what is read from it: version and
 * checksums. The finished JSON is signed while its "sign" is still empty, and the signature is
 * then put between those quotes. So whoever checks it has to take the signature out again to get
 * the same bytes. Problems end in Fail, whose 1 becomes the exit code.
 */
#include <cstdio>

#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/crypto/crypto.h"
#include "platform/crypto/signing_key.h"
#include "platform/files/files.h"
#include "platform/system/process.h"
#include "shared/json.h"

// See tools/sign-update.
namespace {

using platform::crypto::HashFileHex;
using platform::crypto::HashKind;
using shared::Json;

constexpr int64_t kLongestText = 1 << 20;  // what a client reads

int Fail(const std::string& text) {
  fprintf(stderr, "%s\n", text.c_str());
  return 1;
}

int MakeKey(const std::string& file) {
  // Checked before anything is written, so that an old key is never replaced.
  if (platform::PathExists(file)) return Fail(file + " is there already. Whoever loses a key can publish no more.");
  // An Ed25519 private key is 32 random bytes, which make 44 characters of Base64. Only the public
  // key made from it is printed.
  const std::string key = platform::crypto::RandomBytes(32);
  if (!platform::WriteFile(file, platform::crypto::Base64Encode(key) + "\n")) return Fail(file + " cannot be written");
  printf("%s\n", platform::crypto::Base64Encode(platform::crypto::GetEd25519PublicKey(key)).c_str());
  return 0;
}

// A file that is missing or is not Base64 gives an empty string. Callers notice by asking for the
// public key, which is then empty too. The one line break removed is that which MakeKey writes.
std::string ReadKey(const std::string& file) {
  std::string text = platform::ReadFile(file, kLongestText).value_or("");
  if (text.ends_with('\n')) text.pop_back();
  return platform::crypto::Base64Decode(text).value_or("");
}

int ShowPublicKey(const std::string& file) {
  const std::string key = platform::crypto::GetEd25519PublicKey(ReadKey(file));
  if (key.empty()) return Fail(file + " holds no key");
  printf("%s\n", platform::crypto::Base64Encode(key).c_str());
  return 0;
}

// What the package itself says, in place of "file". "": done, else what is wrong.
std::string Complete(Json* package) {
  const std::string file = package->Get("file", std::string()), version = platform::GetProgramVersion(file);
  const auto md5 = HashFileHex(HashKind::kMd5, file), sha256 = HashFileHex(HashKind::kSha256, file);
  // A file that cannot be read is told apart from one without a version, so this check comes
  // first.
  if (!md5 || !sha256) return "\"file\" names nothing that can be read: " + file;
  if (version.empty()) return file + " has no version, so no client would run it";
  if (package->Get("url", std::string()).empty()) return "There is no \"url\" for " + file;
  package->Remove("file");
  package->Set("ver", version);
  package->Set("md5", *md5);
  package->Set("sha256", *sha256);
  return {};
}

int Sign(const std::string& key_file, const std::string& draft_file, const std::string& target) {
  const std::string key = ReadKey(key_file);
  // Tried before the draft is read, so that a wrong key file is reported before any package is
  // hashed.
  if (platform::crypto::GetEd25519PublicKey(key).empty()) return Fail(key_file + " holds no key");
  const Json draft = shared::JsonRead(platform::ReadFile(draft_file, kLongestText).value_or(""));
  if (!draft.IsObject()) return Fail(draft_file + " is no JSON object");
  Json document = Json::MakeObject();
  document.Set("sign", "");
  // Only these two lists are taken over. One that the draft lacks is left out, and other members
  // of the draft are dropped.
  for (const char* kind : {"incremental", "full"}) {
    const Json* const packages = draft.Find(kind);
    if (!packages) continue;
    Json completed = Json::MakeArray();
    // A copy, since Complete changes it and the draft is const.
    for (Json package : packages->items()) {
      if (const std::string wrong = Complete(&package); !wrong.empty()) return Fail(wrong);
      completed.Add(std::move(package));
    }
    document.Set(kind, std::move(completed));
  }
  std::string text = shared::JsonWrite(document);
  const std::string signature = platform::crypto::Base64Encode(platform::crypto::SignEd25519(key, text));
  constexpr std::string_view empty = R"("sign":"")";  // no text can hold it: its quotes would be escaped
  // The pattern is 9 characters long, so the signature goes in 8 behind its start, between the two
  // quotes. Nothing else in the text may change after signing.
  text.insert(text.find(empty) + empty.size() - 1, signature);
  // Measured last, because the signature adds 88 characters to the text.
  if (static_cast<int64_t>(text.size()) > kLongestText) return Fail("The document is longer than a client reads");
  return platform::WriteFile(target, text) ? 0 : Fail(target + " cannot be written");
}

}  // namespace

int main(int argc, char** argv) {
  platform::CommandLine::Start(argc, argv);
  platform::ExitManager exit_manager;
  const platform::CommandLine& line = platform::CommandLine::ForProcess();
  const std::vector<std::string>& words = line.arguments();
  // The number of words decides along with the option. What fits none of the three forms gets the
  // usage text and exit code 1.
  if (line.Has("new-key") && words.size() == 1) return MakeKey(words[0]);
  if (line.Has("public-key") && words.size() == 1) return ShowPublicKey(words[0]);
  if (words.size() == 3) return Sign(words[0], words[1], words[2]);
  return Fail("sign_update --new-key KEY, --public-key KEY, or KEY DRAFT DOCUMENT");
}
