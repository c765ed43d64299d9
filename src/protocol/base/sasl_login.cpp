/*
 * Conducts the login to a mail server, building the XOAUTH2 response itself and leaving passwords
 * to the SASL library. The constructor lays out the password and the callbacks, Start chooses
 * among the offered mechanisms and gives the first response, and Step turns each challenge into an
 * answer, in Base64 both ways. For passwords Start must have succeeded before Step, since it makes
 * the connection. The SessionInfo is kept by reference and has to outlive the login.
 */
#include "protocol/base/sasl_login.h"

#include <sasl/sasl.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/text.h"

namespace mail {

using platform::crypto::Base64Decode;
using platform::crypto::Base64Encode;

// Holds what the library is given pointers to, so it must last as long as the connection. secret
// points into secret_bytes, which therefore must not be resized once the constructor has set it.
struct SaslLogin::Conversation {
  const SessionInfo& info;
  const std::string access_token;
  sasl_conn_t* connection = nullptr;
  sasl_secret_t* secret = nullptr;
  std::vector<char> secret_bytes;
  std::array<sasl_callback_t, 4> callbacks{};
};

namespace {

int GiveUser(void* context, int, const char** result, unsigned* size) {
  const std::string& user = static_cast<const SessionInfo*>(context)->user();
  *result = user.c_str();
  // The library may ask without wanting the length.
  if (size) *size = static_cast<unsigned>(user.size());
  return SASL_OK;
}

int GivePassword(sasl_conn_t*, void* context, int, sasl_secret_t** secret) {
  *secret = static_cast<sasl_secret_t*>(context);
  return SASL_OK;
}

// The library knows by the id which arguments a callback takes.
template <class Function>
int (*ToCallback(Function function))() {
  return reinterpret_cast<int (*)()>(reinterpret_cast<void (*)()>(function));
}

bool StartLibrary() {
  // Runs once, while other threads that come here wait. A failure is remembered too, so later
  // logins do not try again.
  static const bool started = [] {
    // An installation has the ways to log in beside it. The library looks for them when it starts.
    const std::string own = platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kLibrary), "lib/sasl2");
    if (platform::IsFolder(own)) sasl_set_path(SASL_PATH_TYPE_PLUGIN, const_cast<char*>(own.c_str()));
    const int result = sasl_client_init(nullptr);
    if (result != SASL_OK) LOG(ERROR) << "sasl_client_init: " << sasl_errstring(result, nullptr, nullptr);
    return result == SASL_OK;
  }();
  return started;
}

// Those of `wanted` that are offered, in the order of `wanted`.
std::string Choose(std::string_view offered, std::initializer_list<const char*> wanted) {
  std::string chosen;
  // Whole names are compared, and the spelling of `wanted` is kept: "cram-md5 PLAIN SCRAM-SHA-1"
  // gives "SCRAM-SHA-1 CRAM-MD5" for the digests.
  for (const char* mechanism : wanted) {
    for (const std::string_view each : shared::SplitAndTrim(offered, ' ')) {
      if (platform::EqualsIgnoringCase(each, mechanism)) chosen += (chosen.empty() ? "" : " ") + std::string(mechanism);
    }
  }
  return chosen;
}

}  // namespace

SaslLogin::SaslLogin(const SessionInfo& info, std::string_view access_token)
    : conversation_(new Conversation{.info = info, .access_token = std::string(access_token)}) {
  const std::string& password = info.password();
  // sasl_secret_t ends in an array of one byte, and the password runs on behind it. resize fills
  // with zeros, so a zero follows the password.
  conversation_->secret_bytes.resize(sizeof(sasl_secret_t) + password.size() + 1);
  conversation_->secret = reinterpret_cast<sasl_secret_t*>(conversation_->secret_bytes.data());
  conversation_->secret->len = password.size();
  std::ranges::copy(password, conversation_->secret_bytes.begin() + offsetof(sasl_secret_t, data));
  void* const user = const_cast<SessionInfo*>(&info);
  // The same user name serves as the one who logs in and the one on whose behalf.
  conversation_->callbacks = {{{SASL_CB_USER, ToCallback(&GiveUser), user},
                               {SASL_CB_AUTHNAME, ToCallback(&GiveUser), user},
                               {SASL_CB_PASS, ToCallback(&GivePassword), conversation_->secret},
                               {SASL_CB_LIST_END, nullptr, nullptr}}};
}

SaslLogin::~SaslLogin() {
  // Comes before the wiping, because the connection holds a pointer to the secret until it is
  // disposed of.
  if (conversation_->connection) sasl_dispose(&conversation_->connection);
  std::ranges::fill(conversation_->secret_bytes, 0);
}

bool SaslLogin::Start(std::string_view offered, bool encrypted, std::string* mechanism,
                      std::optional<std::string>* first) {
  const SessionInfo& info = conversation_->info;
  // The literal in the response is split after \x01 because the a of auth is a hex digit and would
  // be read as part of the escape.
  if (info.uses_oauth()) {
    *mechanism = "XOAUTH2";
    *first = Base64Encode("user=" + info.user() +
                          "\x01"
                          "auth=Bearer " +
                          conversation_->access_token + "\x01\x01");
    return !Choose(offered, {"XOAUTH2"}).empty();
  }
  // Servers also offer digests for which they hold no password, so over TLS the plain ones come first.
  const std::string digests = Choose(offered, {"SCRAM-SHA-256", "SCRAM-SHA-1", "CRAM-MD5"});
  std::string plain = Choose(offered, {"PLAIN"});
  if (plain.empty()) plain = Choose(offered, {"LOGIN"});
  // With PLAIN and CRAM-MD5 offered, an encrypted connection takes PLAIN and another one CRAM-MD5.
  // Without digests it is plain in either case, and if that is empty too, there is no login.
  const std::string wanted = (encrypted && !plain.empty()) || digests.empty() ? plain : digests;
  if (wanted.empty() || !StartLibrary()) return false;

  static constexpr const char* kServices[] = {"imap", "pop", "smtp"};
  // Kind 1 gives imap and 3 gives smtp, so the names must stay in the order of the kinds.
  int result = sasl_client_new(kServices[static_cast<int>(info.kind()) - 1], info.host().c_str(), nullptr, nullptr,
                               conversation_->callbacks.data(), 0, &conversation_->connection);
  sasl_security_properties_t security{};  // no layer of its own below or above TLS
  // The flag has to be off for the plain ones, or the library would rule them out.
  security.security_flags = wanted == digests ? SASL_SEC_NOPLAINTEXT : 0;
  if (result == SASL_OK) result = sasl_setprop(conversation_->connection, SASL_SEC_PROPS, &security);
  const char* said = nullptr;
  const char* chosen = nullptr;
  unsigned size = 0;
  if (result == SASL_OK) {
    // `wanted` may list several digests; the library picks one that it has and names it in chosen.
    result = sasl_client_start(conversation_->connection, wanted.c_str(), nullptr, &said, &size, &chosen);
  }
  if (result != SASL_OK && result != SASL_CONTINUE) {
    LOG(WARNING) << "No login by " << wanted << ": " << sasl_errstring(result, nullptr, nullptr);
    return false;
  }
  *mechanism = chosen;
  first->reset();
  // No first response leaves the optional empty, while one of zero bytes becomes an empty string.
  // The caller can tell the two apart.
  if (said) *first = Base64Encode({said, size});
  return true;
}

bool SaslLogin::Step(std::string_view challenge, std::string* answer) {
  answer->clear();
  // With OAuth a challenge is the reason of a refusal, which comes once it is answered.
  if (conversation_->info.uses_oauth()) return true;
  const std::optional<std::string> said = Base64Decode(shared::TrimAscii(challenge));
  if (!said) return false;
  const char* out = nullptr;
  unsigned size = 0;
  const int result = sasl_client_step(conversation_->connection, said->data(), static_cast<unsigned>(said->size()),
                                      nullptr, &out, &size);
  // SASL_CONTINUE means that the library expects another challenge. Neither it nor SASL_OK says
  // that the server has accepted the login.
  if (result != SASL_OK && result != SASL_CONTINUE) {
    LOG(WARNING) << "Login: " << sasl_errstring(result, nullptr, nullptr);
    return false;
  }
  if (out) *answer = Base64Encode({out, size});
  return true;
}

}  // namespace mail
