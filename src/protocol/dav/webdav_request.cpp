/*
 * Sends one WebDAV request and, if the answer calls for a login, sends it a second time at most.
 * Start looks for a relay, Fetch sets up the transfer, and OnFetchComplete either fetches again or
 * hands over the answer. The request serializers add headers and body layer by layer, each calling
 * its base first; the response serializers decide what counts as success and read the result.
 * login_ links the two rounds: it holds what the last one said, which FindOtherLogin needs to
 * judge the answer.
 */
#include "protocol/dav/webdav_request.h"

#include <map>

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/http/url.h"
#include "protocol/dav/digest_login.h"
#include "protocol/proxy/proxy_manager.h"
#include "protocol/services/oauth_token_manager.h"
#include "shared/text.h"

namespace webdav {
namespace {

using http::Fetcher;

constexpr char kErrorDomain[] = "WebDav HTTP";
constexpr int kUnauthorized = 401;

std::string MakeAddress(const RequestSerializer& request) {
  return (request.https ? "https://" : "http://") + request.host + request.path;
}

// Scheme, host and port must all agree; an address that cannot be parsed is the same as none, not
// even as itself.
bool IsSameServer(const std::string& a, const std::string& b) {
  const auto one = platform::http::Url::Parse(a), other = platform::http::Url::Parse(b);
  return one && other && one->scheme() == other->scheme() && one->host() == other->host() &&
         one->port() == other->port();
}

}  // namespace

void RequestSerializer::Serialize(Fetcher* fetcher) const {
  fetcher->AddHeader("X-PRODUCT: quor_vane_pc");
  for (const std::string& line : headers) fetcher->AddHeader(line);
}

// Bearer and cloud logins are fixed headers and go out with the first request. The one with a
// password depends on the address and on what its server has asked for, so Fetch adds it through
// MakeLogin.
void AuthRequestSerializer::Serialize(Fetcher* fetcher) const {
  RequestSerializer::Serialize(fetcher);
  switch (auth_kind) {
    case AuthKind::kBasic:
      break;  // as the server wants it: MakeLogin
    case AuthKind::kBearer:
      fetcher->AddHeader("Authorization: Bearer " + access_token);
      break;
    case AuthKind::kCloud:
      fetcher->AddHeader("X-MC-EH-VERSION: 1");
      fetcher->AddHeader("X-MC-SEED-TOKEN: " + seed_token);
      fetcher->AddHeader("X-MC-EH-SEED: " + eh_seed);
      fetcher->AddHeader("X-MC-TOKEN: " + token);
      fetcher->AddHeader("X-MC-DEVICE-ID: " + device_id);
      fetcher->AddHeader("X-MC-APPVERINNER: " + app_version);
      fetcher->AddHeader("X-MC-PRODUCT: " + product);
      break;
  }
}

std::string AuthRequestSerializer::MakeLogin(const std::string& url) const {
  return HasPassword() ? MakeAuthorization(url, method, user, password) : "";
}

void DepthRequestSerializer::Serialize(Fetcher* fetcher) const {
  AuthRequestSerializer::Serialize(fetcher);
  // An empty depth sends no header at all, which leaves the choice to the server's default for the
  // method.
  if (!depth.empty()) fetcher->AddHeader("Depth: " + depth);
}

void XMLRequestSerializer::Serialize(Fetcher* fetcher) const {
  DepthRequestSerializer::Serialize(fetcher);
  fetcher->SetBody("text/xml", body);
}

void EtagRequestSerializer::Serialize(Fetcher* fetcher) const {
  AuthRequestSerializer::Serialize(fetcher);
  // Without an etag the request succeeds only if nothing exists there yet; with one, only if the
  // resource is still that version. Either way a change made elsewhere is not overwritten.
  fetcher->AddHeader(etag.empty() ? "If-None-Match: *" : "If-Match: " + etag);
}

bool ResponseSerializer::IsSuccess(const Fetcher& fetcher) const {
  const int code = fetcher.code();
  // The transfer must have succeeded as well as the code. 204 is missing here; the serializers
  // that expect it add it themselves.
  return fetcher.status() == Fetcher::kSuccess && (code == 200 || code == 201 || code == 207);
}

shared::ErrorPtr ResponseSerializer::MakeError(const Fetcher& fetcher) const {
  return std::make_shared<shared::Error>(shared::Error::kNet, fetcher.code(), kErrorDomain, fetcher.url(),
                                         fetcher.has_bad_certificate() ? kBadCertificate : "");
}

std::optional<std::vector<std::string>> OptionsResponseSerializer::Parse(const Fetcher& fetcher) const {
  std::vector<std::string> names;
  for (const std::string& line : fetcher.GetHeaders("Allow")) {
    // The header may come more than once: "GET, PUT" and "REPORT" on two lines give three names.
    for (const std::string_view name : shared::SplitAndTrim(line, ',')) names.emplace_back(name);
  }
  return names;
}

bool PutResponseSerializer::IsSuccess(const Fetcher& fetcher) const {
  return ResponseSerializer::IsSuccess(fetcher) || fetcher.code() == 204;
}

std::optional<std::string> PutResponseSerializer::Parse(const Fetcher& fetcher) const {
  return fetcher.GetHeader("ETag");
}

bool DeleteResponseSerializer::IsSuccess(const Fetcher& fetcher) const {
  // 404 counts as success, since a resource that is already gone is what was wanted.
  return ResponseSerializer::IsSuccess(fetcher) || fetcher.code() == 204 || fetcher.code() == 404;
}

std::optional<bool> DeleteResponseSerializer::Parse(const Fetcher& fetcher) const {
  const int code = fetcher.code();
  // These need no body. Otherwise, for a 207 or a 200 with content, the multistatus tells what
  // became of the resource.
  if (code == 204 || code == 404 || (code == 200 && fetcher.body().empty())) return true;
  const auto responses = ReadMultistatus(fetcher.body());
  if (!responses) return std::nullopt;
  // Only the first response counts. One without a status of its own has the default 200 and passes
  // as deleted; an empty list gives 0 and does not.
  const int status = responses->empty() ? 0 : responses->front().status;
  const bool gone = status == 200 || status == 204 || status == 404;
  if (!gone) LOG(ERROR) << "CardDAV delete vcard error " << status;
  return gone;
}

std::string CurrentUserPrincipalResponseSerializer::Read(const std::vector<MultistatusResponse>& responses) const {
  for (const MultistatusResponse& response : responses) {
    for (const shared::xml::Element& property : response.properties) {
      if (property.name != "current-user-principal" && property.name != "principal-URL") continue;
      // A property without an href, as for a user who is not logged in, does not end the search;
      // the next one may have it.
      if (std::string href = FindHref(property); !href.empty()) return href;
    }
  }
  return "";
}

WebDavRequest::WebDavRequest(std::shared_ptr<const RequestSerializer> request,
                             std::shared_ptr<const ResponseSerializer> response, Answer answer)
    : request_(std::move(request)), response_(std::move(response)), answer_(std::move(answer)) {}

void WebDavRequest::Start() {
  // The relay may be found later, so the callback is bound weakly in case this request is gone by
  // then.
  proxy::FindRelay(request_->GetUser(), weak_.Bind([this](const platform::http::ContextPtr& relay) {
    // Kept in a member, because a second Fetch needs the same relay.
    relay_ = relay;
    Fetch(MakeAddress(*request_));
  }));
}

void WebDavRequest::Fetch(const std::string& url) {
  fetch_ = std::make_unique<http::URLRequest>(url, request_->method);
  fetch_->SetUseSystemProxy(platform::CommandLine::ForProcess().Has("webdav-use-system-proxy"));
  if (relay_) fetch_->SetProxyContext(relay_);
  // The callbacks are set before Start, so that no step of the transfer can miss them.
  fetch_->SetFetcherSetupCallback([this](Fetcher* fetcher) {
    fetcher->SetStayEncrypted(true);
    request_->Serialize(fetcher);
    // Made for the address of the fetcher and stored even when empty: FindOtherLogin tells by it
    // whether this round had a login.
    login_ = request_->MakeLogin(fetcher->url());
    if (!login_.empty()) fetcher->AddHeader("Authorization: " + login_);
  });
  fetch_->SetCompletionCallback([this](Fetcher* fetcher) { OnFetchComplete(fetcher); });
  fetch_->Start();
}

// Where to ask once more, with the login that this answer calls for; "": nowhere.
std::string WebDavRequest::FindOtherLogin(const Fetcher& fetcher) const {
  const std::string address = MakeAddress(*request_);
  const bool is_here = IsSameServer(fetcher.url(), address);
  // If server A has led to B and B answers 401, the second request goes to A again, with the
  // login, and B's challenges are ignored.
  const std::string url = is_here ? fetcher.url() : address;  // elsewhere may be a page for people to log in
  const int code = fetcher.code();
  // Tokens cannot be said in another way, so these requests end with their first answer.
  if (!request_->HasPassword()) return "";
  if (code == kUnauthorized && is_here) {
    // login_ is passed along so that a refusal of the very same login is not answered by repeating
    // it.
    return TakeChallenges(url, login_, fetcher.GetHeaders("WWW-Authenticate")) ? url : "";
  }
  const bool reads = request_->method == Method::kPropfind || request_->method == Method::kReport ||
                     request_->method == Method::kGet || request_->method == Method::kOptions;
  // A PROPFIND with 207 may be repeated, as it only reads; a DELETE with 204 may not. After a 4xx
  // the change was refused, so each method may try again. A 500 is never repeated here.
  const bool answered = code / 100 == 4 || (code / 100 == 2 && reads);  // what has been changed is not changed again
  // TakeSilence comes last, because it is to be told only of an answer that really came without a
  // login.
  return login_.empty() && answered && TakeSilence(url) ? url : "";
}

void WebDavRequest::OnFetchComplete(Fetcher* fetcher) {
  // again_ is set by the first completion, whatever it brings, so there is no third request even
  // if the second is refused too.
  if (!std::exchange(again_, true)) {
    // Fetch replaces fetch_, whose callback is still running; nothing may follow it here, hence
    // the return.
    if (const std::string url = FindOtherLogin(*fetcher); !url.empty()) return Fetch(url);
  }
  // A plain RequestSerializer has no kind of login, and the cast gives null for it.
  const auto* const login = dynamic_cast<const AuthRequestSerializer*>(request_.get());
  if (fetcher->code() == kUnauthorized && login && login->auth_kind == AuthKind::kBearer) {
    oauth::OAuthTokenManager::GetInstance()->ForgetToken(login->access_token);  // the next try has a new one
  }
  const Answer answer = answer_;  // it may destroy this request
  // Both serializer calls are done before the answer runs, so response_ is no longer needed if the
  // request is destroyed in it. A null error means success.
  answer(fetcher, response_->IsSuccess(*fetcher) ? nullptr : response_->MakeError(*fetcher));
}

// Carries 0 in place of an HTTP code, for an answer whose body could not be read although its code
// may have been a success.
shared::ErrorPtr WebDavRequest::MakeUnreadableError(const Fetcher& fetcher) {
  return shared::MakeNetError(0, kErrorDomain, "parse multistatus failed: " + fetcher.url());
}

uint64_t ParseAllowedMethods(const std::vector<std::string>& names) {
  static const std::map<std::string_view, AllowedMethod> kMethods = {{"GET", kAllowGet},
                                                                     {"HEAD", kAllowHead},
                                                                     {"POST", kAllowPost},
                                                                     {"PUT", kAllowPut},
                                                                     {"DELETE", kAllowDelete},
                                                                     {"MOVE", kAllowMove},
                                                                     {"REPORT", kAllowReport},
                                                                     {"PROPFIND", kAllowPropfind},
                                                                     {"PROPPATCH", kAllowProppatch},
                                                                     {"MKCALENDAR", kAllowMkcalendar}};
  uint64_t allowed = 0;
  for (const std::string& name : names) {
    // "GET", "LOCK", "PUT" give kAllowGet | kAllowPut: unknown names are skipped and repeated ones
    // change nothing. The comparison heeds case, as HTTP methods do.
    if (const auto method = kMethods.find(name); method != kMethods.end()) allowed |= method->second;
  }
  return allowed;
}

}  // namespace webdav
