/*
 * Asks a short list of candidate urls in turn for the server of a mail address, until one of them
 * settles the matter. TryNext takes the next candidate, Ask sends the request, and DidAsk sorts
 * the answer: it follows a redirect, reads a document, goes one step up in the logins or gives the
 * candidate up. One request runs at a time, in request_, and a new one replaces it. A host that is
 * named but not trusted is kept in other_host_, and becomes the result if the candidates run out.
 */
#include "protocol/exchange/autodiscover.h"

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "protocol/dav/multistatus.h"
#include "shared/address_text.h"
#include "shared/net_util.h"
#include "shared/xml.h"

namespace as {
namespace {

using http::Fetcher;
using http::Method;
using shared::xml::Element;

constexpr int kMostRedirects = 3, kMostReferrals = 5;
constexpr char kNowhere[] = "/nothing-is-here";

std::string MakeBody(const std::string& address) {
  const std::string schemas = "http://schemas.microsoft.com/exchange/autodiscover/mobilesync/";
  return R"(<?xml version="1.0" encoding="utf-8"?><Autodiscover xmlns=")" + schemas +
         R"(requestschema/2006"><Request><EMailAddress>)" + webdav::EscapeXml(address) +
         "</EMailAddress><AcceptableResponseSchema>" + schemas +
         "responseschema/2006</AcceptableResponseSchema></Request></Autodiscover>";
}

bool IsEncrypted(const std::string& url) {
  const auto parsed = platform::http::Url::Parse(url);
  return parsed && parsed->scheme() == "https";
}

std::string GetHost(const std::string& url) {
  const auto parsed = platform::http::Url::Parse(url);
  return parsed ? parsed->host() : "";
}

struct Result {
  std::string server_url, redirect_address, redirect_url;
};

// Finds the elements at whatever depth they stand. The first fitting Server with a url wins, while
// a later redirect overwrites an earlier one.
void Read(const Element& element, Result* result) {
  for (const Element& child : element.children) {
    if (child.name == "Server") {
      // The other type, "CertEnroll", hands out certificates.
      const std::string type = GetElementText(FindElement(child, "Type"));
      // A Server without a Type counts, too. One with an empty Url leaves server_url empty, so the
      // next may still fill it.
      if (result->server_url.empty() && (type.empty() || type == "MobileSync")) {
        result->server_url = GetElementText(FindElement(child, "Url"));
      }
    } else if (child.name == "Redirect" || child.name == "RedirectAddr") {
      result->redirect_address = child.text;
    } else if (child.name == "RedirectUrl") {
      result->redirect_url = child.text;
    } else {
      Read(child, result);
    }
  }
}

}  // namespace

AutoDiscover::AutoDiscover(std::string address, std::string password, Trust trust)
    : address_(std::move(address)),
      password_(std::move(password)),
      domain_(GetHost("https://" + shared::GetMailDomain(address_))),
      trust_(std::move(trust)) {}

void AutoDiscover::Start(Callback callback) {
  callback_ = std::move(callback);
  const std::string path = shared::GetMailDomain(address_) + "/Autodiscover/Autodiscover.xml";
  candidates_ = {{"https://" + path, Method::kPost, true}, {"https://Autodiscover." + path, Method::kPost}};
  if (trust_.asks_openly) candidates_.push_back({"http://Autodiscover." + path, Method::kGet});  // it may only lead on
  TryNext();
}

void AutoDiscover::TryNext() {
  if (candidates_.empty()) return Finish(other_host_.empty() ? kNotFound : kOtherHost, other_host_);
  candidate_ = std::move(candidates_.front());
  candidates_.pop_front();
  redirects_ = 0;
  Ask(candidate_.url, candidate_.method, kNoLogin);
}

// Decides who may be asked or be named as the server; the password needs more, see DidAsk. When
// the candidate's url is http, a host in the address's own domain does not suffice, since anybody
// on the line could have named it.
bool AutoDiscover::IsTrusted(const std::string& url) const {
  const bool is_named_openly = !IsEncrypted(candidate_.url);
  return trust_.hosts.contains(GetHost(url)) || (!is_named_openly && shared::IsHostOf(GetHost(url), domain_));
}

void AutoDiscover::Ask(const std::string& url, Method method, Login login) {
  request_ = std::make_unique<http::URLRequest>(url, method);
  request_->SetFetcherSetupCallback([this, method, login](Fetcher* fetcher) {
    // DidAsk must see each redirect itself, to test the new host and to ask it without a login.
    fetcher->SetStopAtRedirect(true);
    fetcher->SetStayEncrypted(true);
    if (method != Method::kPost) return;
    fetcher->SetBody("text/xml", MakeBody(address_));
    if (login == kNoLogin) return;
    const std::string user = login == kUserPart ? shared::GetMailUser(address_) : address_;
    fetcher->AddHeader("Authorization: Basic " + platform::crypto::Base64Encode(user + ":" + password_));
  });
  request_->SetCompletionCallback([this, login](Fetcher* fetcher) { DidAsk(*fetcher, login); });
  request_->Start();
}

void AutoDiscover::DidAsk(const Fetcher& fetcher, Login login) {
  const std::string url = fetcher.url();  // after a redirect: where it leads
  const int code = fetcher.code();
  LOG(INFO) << "Detect " << url << " return code : " << code;
  const bool is_redirect = code == 301 || code == 302 || code == 307 || code == 308;
  // Three redirects in a row are followed; the fourth makes redirects_ 4 and ends the candidate.
  // Any other answer sets it back to 0.
  redirects_ = is_redirect ? redirects_ + 1 : 0;
  // The http candidate gets past this only by a redirect to https; an answer of its own is
  // dropped.
  if (!IsEncrypted(url) || redirects_ > kMostRedirects) return TryNext();
  if (is_redirect) return AskElsewhere(url);
  if (code == 200) return TakeAnswer(url, std::string(fetcher.body()));
  if (code != 401) return TryNext();
  if (login == kWholeAddress) return Finish(kLoginRefused);
  const bool is_stranger = login == kNoLogin && !trust_.hosts.contains(GetHost(url));
  if (is_stranger && candidate_.may_be_website) return CheckWebsite(url);
  if (is_stranger) return Finish(kOtherHost, GetHost(url));
  // Each 401 leads one step up: no login, user part, whole address. A redirect in between starts
  // again with none, so the login is not carried to another host.
  Ask(url, Method::kPost, login == kNoLogin ? kUserPart : kWholeAddress);
}

void AutoDiscover::AskElsewhere(const std::string& url) {
  IsTrusted(url) ? Ask(url, Method::kPost, kNoLogin) : LeaveAlone(url);
}

void AutoDiscover::LeaveAlone(const std::string& url) {
  other_host_ = GetHost(url);
  TryNext();
}

// Many a website is closed to strangers, whatever they ask for, and wherever it leads them first. It has nothing to do
// with the mails.
void AutoDiscover::CheckWebsite(const std::string& url) {
  request_ = std::make_unique<http::URLRequest>(*platform::http::Url::Parse(url)->Resolve(kNowhere), Method::kGet);
  request_->SetFetcherSetupCallback([](Fetcher* fetcher) { fetcher->SetStayEncrypted(true); });
  request_->SetCompletionCallback([this, url](Fetcher* fetcher) {
    // A host that answers 401 even for a path that nobody serves is a closed website, and the next
    // candidate gets its turn. If it says 404 there, the 401 was about Autodiscover itself, and
    // the host is reported.
    const bool leads_anybody = fetcher->url() == url || shared::KeepsPath(fetcher->url(), kNowhere);
    const bool is_closed = (fetcher->code() == 401 && leads_anybody) || fetcher->status() != Fetcher::kSuccess;
    is_closed ? TryNext() : Finish(kOtherHost, GetHost(url));
  });
  request_->Start();
}

void AutoDiscover::TakeAnswer(const std::string& url, std::string_view body) {
  Result result;
  // A document that cannot be parsed leaves the result empty. An empty server_url does not count
  // as encrypted, so the next candidate follows.
  if (const auto document = shared::xml::ParseDocument(body)) Read(*document, &result);
  if (!result.redirect_address.empty() || !result.redirect_url.empty()) {
    const std::string next = result.redirect_url.empty() ? url : result.redirect_url;
    // Referrals are counted over all candidates: the sixth is not followed, which ends a circle of
    // servers that name each other. With a new address alone, the same url is asked again for that
    // address.
    if (++referrals_ > kMostReferrals || !IsEncrypted(next)) return TryNext();
    if (!result.redirect_address.empty()) address_ = result.redirect_address;
    LOG(INFO) << "Email Addr has been redirect to : " << address_;
    return AskElsewhere(next);
  }
  if (!IsEncrypted(result.server_url)) return TryNext();
  // Who was agreed to knows where the mails are.
  const bool may_have_login = IsTrusted(result.server_url) || trust_.hosts.contains(GetHost(url));
  may_have_login ? Finish(kFound, result.server_url) : LeaveAlone(result.server_url);
}

void AutoDiscover::Finish(Code code, const std::string& server) {
  const std::string address = code == kFound ? address_ : "";
  if (code == kFound) {
    LOG(INFO) << "AutoDiscover success.";
  } else {
    LOG(WARNING) << "AutoDiscover failed.";
  }
  const Callback callback = std::move(callback_);  // it may destroy this object
  callback(code, address, server);
}

}  // namespace as
