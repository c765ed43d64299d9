/*
 * Chooses and writes the Authorization header, Basic or Digest, and remembers for each server
 * which of them it wants. TakeChallenges parses the offers of a server and stores the choice, and
 * MakeAuthorization later builds the header from it; until something is stored for a server, it
 * returns an empty string. TakeSilence stores the choice of Basic where there was no challenge to
 * read, for https only. All three share one table behind a mutex, keyed by scheme, host and port.
 */
#include "protocol/dav/digest_login.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>

#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
#include "platform/crypto/crypto.h"
#include "platform/http/url.h"
#include "shared/quoted_text.h"
#include "shared/text.h"

namespace webdav {
namespace {

using platform::crypto::HashKind;
using platform::http::Method;
using platform::http::Url;
using shared::Quote;
using Parameters = std::map<std::string, std::string>;

struct Challenge {
  Parameters parameters;
  int used = 0;  // requests with this nonce
};

// What each server wants to hear; without a challenge the password.
struct Logins {
  std::mutex mutex;
  // Three cases: no entry means that nothing is known yet, an empty optional means Basic, and a
  // challenge means Digest.
  std::map<std::string, std::optional<Challenge>> by_server;
};

struct Offer {
  std::string scheme;  // in small letters
  Parameters parameters;
};

// The scheme is part of the key, so what is settled for https never applies to http on the same
// host.
std::string GetServer(const Url& url) {
  return url.scheme() + "://" + url.host() + ":" + std::to_string(url.port());
}

const char* GetName(Method method) {
  static const std::map<Method, const char*> kNames = {{Method::kGet, "GET"},
                                                       {Method::kPost, "POST"},
                                                       {Method::kHead, "HEAD"},
                                                       {Method::kDelete, "DELETE"},
                                                       {Method::kPut, "PUT"},
                                                       {Method::kPatch, "PATCH"},
                                                       {Method::kOptions, "OPTIONS"},
                                                       {Method::kPropfind, "PROPFIND"},
                                                       {Method::kReport, "REPORT"},
                                                       {Method::kMkcalendar, "MKCALENDAR"},
                                                       {Method::kProppatch, "PROPPATCH"}};
  // Throws for a method that the table lacks, so a new one has to be added above.
  return kNames.at(method);
}

// A header may name several: scheme, parameters, the next scheme.
void ReadOffers(std::string_view header, std::vector<Offer>* offers) {
  constexpr std::string_view kBetween = " \t,";
  const auto take = [&header](size_t size) {
    // The find functions return npos when nothing matches; cut to size, that takes the whole rest.
    size = std::min(size, header.size());
    const std::string_view taken = header.substr(0, size);
    header.remove_prefix(size);
    return taken;
  };
  while (true) {
    take(header.find_first_not_of(kBetween));
    if (header.empty()) return;
    std::string name = platform::ToLowerAscii(take(header.find_first_of(" \t,=")));
    take(header.find_first_not_of(" \t"));
    // Only the equals sign tells a parameter from a scheme. In Digest realm="a b", qop="auth",
    // Basic realm="x" the words Digest and Basic have none after them and open an offer each;
    // realm and qop go to the offer opened last.
    if (!header.starts_with('=')) {
      offers->push_back({.scheme = std::move(name)});
      continue;
    }
    take(1);
    take(header.find_first_not_of(" \t"));
    std::string value;
    if (header.starts_with('"')) {
      size_t i = 1;
      for (; i < header.size() && header[i] != '"'; ++i) {
        // A backslash makes the next character literal, so an escaped quote does not end the
        // value.
        if (header[i] == '\\' && i + 1 < header.size()) ++i;
        value += header[i];
      }
      take(i + 1);
    } else {
      value = take(header.find_first_of(kBetween));
    }
    if (!offers->empty()) offers->back().parameters[name] = std::move(value);
  }
}

// No algorithm means MD5, as the Digest scheme has it. An unknown one gives nothing, and
// ChooseDigest passes over that offer.
std::optional<HashKind> GetHashKind(const Parameters& parameters) {
  const auto found = parameters.find("algorithm");
  const std::string name = found == parameters.end() ? "md5" : platform::ToLowerAscii(found->second);
  if (name == "sha-256") return HashKind::kSha256;
  return name == "md5" ? std::optional(HashKind::kMd5) : std::nullopt;
}

std::string AnswerChallenge(const Challenge& challenge, const std::string& uri, const char* method,
                            const std::string& user, const std::string& password) {
  Parameters parameters = challenge.parameters;
  // Can be dereferenced because ChooseDigest lets only known algorithms into a stored challenge.
  const HashKind kind = *GetHashKind(parameters);
  const auto hash = [kind](const std::string& text) { return platform::crypto::HashHex(kind, text); };
  const std::string secret = hash(user + ":" + parameters["realm"] + ":" + password);
  const std::string what = hash(std::string(method) + ":" + uri);
  std::string answer = "Digest username=" + Quote(user) + ", realm=" + Quote(parameters["realm"]) +
                       ", nonce=" + Quote(parameters["nonce"]) + ", uri=" + Quote(uri);
  if (parameters.contains("algorithm")) answer += ", algorithm=" + parameters["algorithm"];
  if (parameters.contains("opaque")) answer += ", opaque=" + Quote(parameters["opaque"]);
  // Without qop the older, shorter form applies: no count and no nonce of our own go into the
  // hash.
  if (!parameters.contains("qop")) {
    return answer + ", response=" + Quote(hash(secret + ":" + parameters["nonce"] + ":" + what));
  }
  // Eight hex digits and the final zero. MakeAuthorization counts up before it calls, so the first
  // request with a nonce sends 00000001.
  char count[9];
  std::snprintf(count, sizeof count, "%08x", challenge.used);
  const std::string own = platform::crypto::ToHex(platform::crypto::RandomBytes(8));
  return answer + ", qop=auth, nc=" + count + ", cnonce=" + Quote(own) +
         ", response=" + Quote(hash(secret + ":" + parameters["nonce"] + ":" + count + ":" + own + ":auth:" + what));
}

std::string MakeBasic(const std::string& user, const std::string& password) {
  return "Basic " + platform::crypto::Base64Encode(user + ":" + password);
}

// Of several algorithms the best one that we know.
std::optional<Challenge> ChooseDigest(const std::vector<Offer>& offers) {
  const Offer* best = nullptr;
  for (const Offer& offer : offers) {
    if (offer.scheme != "digest" || !offer.parameters.contains("nonce") || !GetHashKind(offer.parameters)) continue;
    // The first usable offer stands until one with SHA-256 comes; a later MD5 offer does not
    // displace it.
    if (!best || GetHashKind(offer.parameters) == HashKind::kSha256) best = &offer;
  }
  return best ? std::optional(Challenge{.parameters = best->parameters}) : std::nullopt;
}

}  // namespace

std::string MakeAuthorization(const std::string& address, Method method, const std::string& user,
                              const std::string& password) {
  const std::optional<Url> url = Url::Parse(address);
  if (!url) return "";
  Logins* const logins = platform::Lazy<Logins>::Get();
  const std::lock_guard lock(logins->mutex);
  const auto known = logins->by_server.find(GetServer(*url));
  if (known == logins->by_server.end()) return "";
  std::optional<Challenge>& digest = known->second;
  if (!digest) return MakeBasic(user, password);
  // Counted under the lock, so that two threads cannot send the same count with one nonce.
  ++digest->used;
  // The hash covers the query too, so this has to match the target that is requested.
  const std::string uri = url->path() + (url->query().empty() ? "" : "?" + url->query());
  return AnswerChallenge(*digest, uri, GetName(method), user, password);
}

bool TakeChallenges(const std::string& address, const std::string& said, const std::vector<std::string>& headers) {
  const std::optional<Url> url = Url::Parse(address);
  if (!url) return false;
  std::vector<Offer> offers;
  for (const std::string& header : headers) ReadOffers(header, &offers);
  const auto offers_scheme = [&](const char* scheme) { return std::ranges::count(offers, scheme, &Offer::scheme) > 0; };
  const bool encrypted = url->scheme() == "https";
  // A refusal that names no scheme at all counts as asking for the password.
  const bool takes_password = offers.empty() || offers_scheme("basic");
  const bool wants_digest = offers_scheme("digest");
  std::optional<Challenge> digest = ChooseDigest(offers);

  Logins* const logins = platform::Lazy<Logins>::Get();
  const std::lock_guard lock(logins->mutex);
  const auto known = logins->by_server.find(GetServer(*url));
  const bool knows_digest = known != logins->by_server.end() && known->second;
  // Digest is taken on a plain connection, or where the server does not accept Basic. Over https
  // with both on offer, the code goes on to Basic, since the connection itself hides the password.
  if (digest && !(encrypted && takes_password)) {
    logins->by_server[GetServer(*url)] = std::move(digest);
    return true;
  }
  // Whoever stands between may have taken the better offer away.
  if (!takes_password || (!encrypted && (wants_digest || knows_digest))) return false;
  // Reached over http only if Digest was neither offered now nor stored before.
  logins->by_server[GetServer(*url)] = std::nullopt;
  // If the refused request already carried Basic, the same password would only be refused again.
  return !said.starts_with("Basic ");
}

bool TakeSilence(const std::string& address) {
  const std::optional<Url> url = Url::Parse(address);
  if (!url || url->scheme() != "https") return false;
  Logins* const logins = platform::Lazy<Logins>::Get();
  const std::lock_guard lock(logins->mutex);
  // Adds an empty entry, meaning Basic, only where there is none; a stored challenge stays as it
  // is.
  logins->by_server.try_emplace(GetServer(*url));
  return true;
}

}  // namespace webdav
