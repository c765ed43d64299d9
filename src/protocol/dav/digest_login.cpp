#include "protocol/dav/digest_login.h"

#include <map>
#include <mutex>
#include <optional>

#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
#include "platform/crypto/crypto.h"
#include "platform/http/url.h"
#include "shared/text.h"

namespace webdav {
namespace {

using platform::crypto::HashKind;
using platform::http::Method;
using platform::http::Url;
using Parameters = std::map<std::string, std::string>;

struct Challenge {
  Parameters parameters;
  int used = 0;  // requests with this nonce
};

struct Challenges {
  std::mutex mutex;
  std::map<std::string, Challenge> by_server;
};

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
  return kNames.at(method);
}

// Of the scheme "Digest" in a header that may name several; none: it does not.
std::optional<Parameters> ReadDigest(std::string_view header) {
  const size_t scheme = platform::ToLowerAscii(header).find("digest ");
  if (scheme == header.npos) return std::nullopt;
  header.remove_prefix(scheme + 7);
  Parameters parameters;
  while (!header.empty()) {
    const size_t equals = header.find('=');
    const std::string name = platform::ToLowerAscii(shared::TrimAscii(header.substr(0, equals)));
    if (equals == header.npos || name.find(' ') != name.npos) break;  // the next scheme
    header.remove_prefix(equals + 1);
    std::string value;
    if (header.starts_with('"')) {
      size_t i = 1;
      for (; i < header.size() && header[i] != '"'; ++i) {
        if (header[i] == '\\' && i + 1 < header.size()) ++i;
        value += header[i];
      }
      header.remove_prefix(std::min(header.size(), i + 1));
    } else {
      value = shared::TrimAscii(header.substr(0, header.find(',')));
    }
    parameters[name] = std::move(value);
    header.remove_prefix(std::min(header.size(), std::min(header.find(','), header.size()) + 1));
  }
  return parameters.contains("nonce") ? std::optional(std::move(parameters)) : std::nullopt;
}

std::optional<HashKind> GetHashKind(const Parameters& parameters) {
  const auto found = parameters.find("algorithm");
  const std::string name = found == parameters.end() ? "md5" : platform::ToLowerAscii(found->second);
  if (name == "sha-256") return HashKind::kSha256;
  return name == "md5" ? std::optional(HashKind::kMd5) : std::nullopt;
}

std::string Quote(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

std::string AnswerChallenge(const Challenge& challenge, const std::string& uri, const char* method,
                            const std::string& user, const std::string& password) {
  Parameters parameters = challenge.parameters;
  const HashKind kind = *GetHashKind(parameters);
  const auto hash = [kind](const std::string& text) { return platform::crypto::HashHex(kind, text); };
  const std::string secret = hash(user + ":" + parameters["realm"] + ":" + password);
  const std::string what = hash(std::string(method) + ":" + uri);
  std::string answer = "Digest username=" + Quote(user) + ", realm=" + Quote(parameters["realm"]) +
                       ", nonce=" + Quote(parameters["nonce"]) + ", uri=" + Quote(uri);
  if (parameters.contains("algorithm")) answer += ", algorithm=" + parameters["algorithm"];
  if (parameters.contains("opaque")) answer += ", opaque=" + Quote(parameters["opaque"]);
  if (!parameters.contains("qop")) {
    return answer + ", response=" + Quote(hash(secret + ":" + parameters["nonce"] + ":" + what));
  }
  char count[9];
  std::snprintf(count, sizeof count, "%08x", challenge.used);
  const std::string own = platform::crypto::ToHex(platform::crypto::RandomBytes(8));
  return answer + ", qop=auth, nc=" + count + ", cnonce=" + Quote(own) +
         ", response=" + Quote(hash(secret + ":" + parameters["nonce"] + ":" + count + ":" + own + ":auth:" + what));
}

}  // namespace

std::string MakeAuthorization(const std::string& address, Method method, const std::string& user,
                              const std::string& password) {
  const std::optional<Url> url = Url::Parse(address);
  Challenges* const challenges = platform::Lazy<Challenges>::Get();
  const std::lock_guard lock(challenges->mutex);
  const auto known = url ? challenges->by_server.find(GetServer(*url)) : challenges->by_server.end();
  if (known == challenges->by_server.end()) return "Basic " + platform::crypto::Base64Encode(user + ":" + password);
  ++known->second.used;
  const std::string uri = url->path() + (url->query().empty() ? "" : "?" + url->query());
  return AnswerChallenge(known->second, uri, GetName(method), user, password);
}

bool TakeChallenges(const std::string& address, const std::vector<std::string>& headers) {
  const std::optional<Url> url = Url::Parse(address);
  if (!url) return false;
  std::optional<Parameters> best;
  for (const std::string& header : headers) {
    std::optional<Parameters> parameters = ReadDigest(header);
    if (!parameters || !GetHashKind(*parameters)) continue;
    if (!best || GetHashKind(*parameters) == HashKind::kSha256) best = std::move(parameters);
  }
  Challenges* const challenges = platform::Lazy<Challenges>::Get();
  const std::lock_guard lock(challenges->mutex);
  if (!best) return challenges->by_server.erase(GetServer(*url)) > 0;  // it takes the password now
  challenges->by_server[GetServer(*url)] = {.parameters = std::move(*best)};
  return true;
}

}  // namespace webdav
