/*
 * Builds the WebDAV and CardDAV requests to one address book, without starting them. Make fills in
 * host, path and sign-in from the shared parameters; Find adds an XML body for questions about the
 * book, while Put and Delete address one card by its href. The parameters are read when a request
 * is built, so a path or token that changes later counts only for those built after it.
 */
#include "engine/contacts/contact_sync_context.h"

#include <tuple>

namespace qx {

using http::Method;

namespace {

struct CardRequestSerializer final : webdav::EtagRequestSerializer {
  void Serialize(http::Fetcher* fetcher) const override {
    EtagRequestSerializer::Serialize(fetcher);
    fetcher->SetBody("text/vcard; charset=utf-8", card);
  }
  std::string card;
};

}  // namespace

template <class Serializer>
std::shared_ptr<Serializer> ContactSyncRequests::Make(Method method, const std::string& href) const {
  auto request = std::make_shared<Serializer>();
  request->method = method;
  request->https = param_->https;
  request->host = param_->host;
  // href is relative to the book: "/book/" and "a1.vcf" give "/book/a1.vcf". Find passes "" and so
  // addresses the book itself.
  request->path = param_->path + href;
  request->user = param_->user;
  request->password = param_->password;
  request->access_token = param_->access_token;
  if (!param_->access_token.empty()) request->auth_kind = webdav::AuthKind::kBearer;
  // Comes after the access token, so that the cloud account's sign-in wins over it. The seed and
  // its token belong together and are taken from one call of GetTimestampSign.
  if (const auto& cloud = param_->cloud) {
    request->auth_kind = webdav::AuthKind::kCloud;
    std::tie(request->eh_seed, request->seed_token) = cloud->GetTimestampSign();
    request->token = cloud->token;
    request->device_id = cloud->device_id;
    request->app_version = cloud->version_number;
    request->product = cloud->app_id;
  }
  return request;
}

// Sends an XML body to param_->path. Without a result the callback gets a default
// Response::Result, which can look like an answer that found nothing, so it must look at the error
// first.
template <class Response>
ContactSyncRequests::Request ContactSyncRequests::Find(
    const std::string& depth, const std::string& body, std::shared_ptr<Response> response,
    std::function<void(typename Response::Result, const shared::ErrorPtr&)> callback, Method method) const {
  const auto request = Make<webdav::XMLRequestSerializer>(method, "");
  request->depth = depth;
  request->body = body;
  return std::make_unique<webdav::WebDavRequest>(
      request, std::move(response),
      [callback = std::move(callback)](std::optional<typename Response::Result> result, const shared::ErrorPtr& error) {
        callback(result ? std::move(*result) : typename Response::Result(), error);
      });
}

// Depth 0 asks about the path itself, depth 1 also about what lies directly in it. This and the
// next two look for the address book, but all go to param_->path: what one of them finds serves
// the next only once it has been put there.
ContactSyncRequests::Request ContactSyncRequests::CurrentUserPrincipal(TextCallback path) const {
  return Find("0", carddav::CurrentUserPrincipalBody(),
              std::make_shared<webdav::CurrentUserPrincipalResponseSerializer>(), std::move(path));
}

ContactSyncRequests::Request ContactSyncRequests::AddressbookHomeSet(TextCallback path) const {
  return Find("0", carddav::AddressbookHomeSetBody(), std::make_shared<carddav::AddressbookHomeSetResponseSerializer>(),
              std::move(path));
}

ContactSyncRequests::Request ContactSyncRequests::ResourceType(TextCallback path) const {
  return Find("1", carddav::ResourceTypeBody(), std::make_shared<carddav::AddressbookResponseSerializer>(),
              std::move(path));
}

ContactSyncRequests::Request ContactSyncRequests::GetState(StateCallback state) const {
  return Find("0", carddav::StateBody(), std::make_shared<carddav::StateResponseSerializer>(), std::move(state));
}

ContactSyncRequests::Request ContactSyncRequests::QueryEtags(CardsCallback cards) const {
  return Find("1", carddav::EtagQueryBody(), std::make_shared<carddav::EtagListResponseSerializer>(param_->path),
              std::move(cards), Method::kReport);
}

ContactSyncRequests::Request ContactSyncRequests::GetEtags(CardsCallback cards) const {
  return Find("1", carddav::EtagBody(), std::make_shared<carddav::EtagListResponseSerializer>(param_->path),
              std::move(cards));
}

ContactSyncRequests::Request ContactSyncRequests::Multiget(const std::vector<std::string>& hrefs,
                                                           CardsCallback cards) const {
  std::vector<std::string> paths;
  // The body gets whole paths, while callers give relative hrefs as they do for Put and Delete.
  for (const std::string& href : hrefs) paths.push_back(param_->path + href);
  return Find("1", carddav::MultigetBody(paths), std::make_shared<carddav::MultigetResponseSerializer>(param_->path),
              std::move(cards), Method::kReport);
}

ContactSyncRequests::Request ContactSyncRequests::Put(const std::string& href, const std::string& etag,
                                                      const std::string& card, TextCallback new_etag) const {
  const auto request = Make<CardRequestSerializer>(Method::kPut, href);
  request->etag = etag;
  request->card = card;
  return std::make_unique<webdav::WebDavRequest>(
      request, std::make_shared<webdav::PutResponseSerializer>(),
      [new_etag = std::move(new_etag)](const std::optional<std::string>& etag, const shared::ErrorPtr& error) {
        // This etag is the one that the server has answered with, and hides the one that was sent.
        // A server may accept a card without naming an etag: "" without an error is no failure.
        new_etag(etag.value_or(""), error);
      });
}

ContactSyncRequests::Request ContactSyncRequests::Delete(const std::string& href, const std::string& etag,
                                                         DeletedCallback callback) const {
  const auto request = Make<webdav::AuthRequestSerializer>(Method::kDelete, href);
  // With If-Match the server deletes only the version that we know, and refuses when the card has
  // changed. With an empty etag the request sets no such condition.
  if (!etag.empty()) request->headers.push_back("If-Match: " + etag);
  return std::make_unique<webdav::WebDavRequest>(
      request, std::make_shared<webdav::DeleteResponseSerializer>(),
      [callback = std::move(callback)](std::optional<bool> deleted, const shared::ErrorPtr& error) {
        callback(deleted.value_or(false), error);
      });
}

}  // namespace qx
