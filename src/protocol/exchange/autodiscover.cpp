#include "protocol/exchange/autodiscover.h"

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "protocol/dav/multistatus.h"
#include "shared/address_text.h"
#include "shared/xml.h"

namespace as {
namespace {

using http::Fetcher;
using http::Method;
using shared::xml::Element;

constexpr int kMostRedirects = 3, kMostReferrals = 5;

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

struct Result {
  std::string server_url, redirect_address, redirect_url;
};

void Read(const Element& element, Result* result) {
  for (const Element& child : element.children) {
    if (child.name == "Server") {
      // The other type, "CertEnroll", hands out certificates.
      const std::string type = GetElementText(FindElement(child, "Type"));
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

void AutoDiscover::Start(Callback callback) {
  callback_ = std::move(callback);
  const std::string path = shared::GetMailDomain(address_) + "/Autodiscover/Autodiscover.xml";
  candidates_ = {{"https://" + path, Method::kPost},
                 {"https://Autodiscover." + path, Method::kPost},
                 {"http://Autodiscover." + path, Method::kGet}};  // it may only lead on
  TryNext();
}

void AutoDiscover::TryNext() {
  if (candidates_.empty()) return Finish(kNotFound);
  const Candidate next = std::move(candidates_.front());
  candidates_.pop_front();
  redirects_ = 0;
  Ask(next.url, next.method, kNoLogin);
}

void AutoDiscover::Ask(const std::string& url, Method method, Login login) {
  request_ = std::make_unique<http::URLRequest>(url, method);
  request_->SetFetcherSetupCallback([this, method, login](Fetcher* fetcher) {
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
  redirects_ = is_redirect ? redirects_ + 1 : 0;
  if (!IsEncrypted(url) || redirects_ > kMostRedirects) return TryNext();
  if (is_redirect) return Ask(url, Method::kPost, kNoLogin);
  if (code == 200) return TakeAnswer(url, std::string(fetcher.body()));
  if (code != 401) return TryNext();
  if (login == kWholeAddress) return Finish(kLoginRefused);
  Ask(url, Method::kPost, login == kNoLogin ? kUserPart : kWholeAddress);
}

void AutoDiscover::TakeAnswer(const std::string& url, std::string_view body) {
  Result result;
  if (const auto document = shared::xml::ParseDocument(body)) Read(*document, &result);
  if (!result.redirect_address.empty() || !result.redirect_url.empty()) {
    const std::string next = result.redirect_url.empty() ? url : result.redirect_url;
    if (++referrals_ > kMostReferrals || !IsEncrypted(next)) return TryNext();
    if (!result.redirect_address.empty()) address_ = result.redirect_address;
    LOG(INFO) << "Email Addr has been redirect to : " << address_;
    return Ask(next, Method::kPost, kNoLogin);
  }
  if (!IsEncrypted(result.server_url)) return TryNext();
  Finish(kFound, result.server_url);
}

void AutoDiscover::Finish(Code code, const std::string& server_url) {
  const std::string address = code == kFound ? address_ : "";
  if (code == kFound) {
    LOG(INFO) << "AutoDiscover success.";
  } else {
    LOG(WARNING) << "AutoDiscover failed.";
  }
  const Callback callback = std::move(callback_);  // it may destroy this object
  callback(code, address, server_url);
}

}  // namespace as
