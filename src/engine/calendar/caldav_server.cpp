/*
 * Builds the paths and the login of requests to one CalDAV server, and sends requests a few at a
 * time. Google has its own layout of paths; elsewhere they are made from home_set, which must end
 * in a slash. In DavRequests each request gets an id, waits in a queue, moves to running_ when
 * there is room, and leaves it in End, which then lets the next one start.
 */
#include "engine/calendar/caldav_server.h"

#include "platform/crypto/crypto.h"
#include "shared/text.h"
#include "shared/url_text.h"

namespace qx {
namespace {

constexpr size_t kMostAtOnce = 6;
constexpr size_t kLongestName = 200;  // of a file

std::string_view WithoutLastSlash(std::string_view path) {
  if (path.ends_with('/')) path.remove_suffix(1);
  return path;
}

}  // namespace

std::string CalDavServer::GetCollectionPath(const std::string& collection) const {
  const std::string name = shared::PercentEncode(collection);
  return is_google ? google_prefix + name + "/events/" : home_set + name + "/";
}

// The Uid may be that of a stranger's invitation, and servers decode a path before they look at its parts.
std::string CalDavServer::GetNewEventPath(const std::string& collection, const std::string& uid) const {
  const bool is_name = !uid.starts_with('.') && uid.size() <= kLongestName && std::ranges::all_of(uid, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           std::string_view("-._@+").find(c) != std::string_view::npos;
  });
  const std::string name = is_name ? uid : platform::crypto::HashHex(platform::crypto::HashKind::kSha1, uid);
  return GetCollectionPath(collection) + shared::PercentEncode(name) + ".ics";
}

std::string CalDavServer::GetUpdatePath(const std::string& collection) const {
  const std::string name = shared::PercentEncode(collection);
  if (!is_google) return home_set + name;
  const std::string_view home = WithoutLastSlash(home_set);
  return std::string(home.substr(0, home.rfind('/') + 1)) + name + "/events";
}

std::string CalDavServer::GetCollectionName(const std::string& href) const {
  std::vector<std::string_view> parts = shared::SplitAndTrim(webdav::GetHrefPath(href), '/');
  std::erase(parts, "");
  // Elsewhere the last part is the name: "/dav/u/work/" gives "work". Without any parts, size() -
  // 1 wraps round to the largest size_t, which fails the test below and gives "".
  const size_t index = is_google ? 2 : parts.size() - 1;  // /caldav/v2/name/events/
  return index < parts.size() ? shared::PercentDecode(parts[index]) : "";
}

std::shared_ptr<webdav::XMLRequestSerializer> CalDavServer::MakeXmlRequest(webdav::Method method, std::string path,
                                                                           std::string depth, std::string body) const {
  auto request = MakeRequest<webdav::XMLRequestSerializer>(method, std::move(path));
  request->depth = std::move(depth);
  request->body = std::move(body);
  return request;
}

void CalDavServer::Fill(webdav::AuthRequestSerializer* request) const {
  request->https = https;
  request->host = host;
  // A token goes before a password if both are set.
  request->auth_kind = access_token.empty() ? webdav::AuthKind::kBasic : webdav::AuthKind::kBearer;
  request->user = user;
  request->password = password;
  request->access_token = access_token;
}

bool IsAboutOneRequest(const shared::ErrorPtr& error) {
  constexpr uint32_t kNoLogin = 401;
  constexpr uint32_t kAfterLast = 600;  // without an answer it is beyond all codes
  // A 404 gives true, while 401 and codes from 600 on give false. Errors that are not of the
  // network give true as well.
  return error->category != shared::Error::kNet || (error->code < kAfterLast && error->code != kNoLogin);
}

void DavRequests::Send(std::shared_ptr<const webdav::RequestSerializer> request, webdav::WebDavRequest::Done done) {
  const int id = ++last_id_;
  Add(id, std::make_unique<webdav::WebDavRequest>(
              std::move(request),
              [this, id, done = std::move(done)](const shared::ErrorPtr& error) { End(id, [&] { done(error); }); }));
}

void DavRequests::Add(int id, std::unique_ptr<webdav::WebDavRequest> request) {
  waiting_.emplace_back(id, std::move(request));
  StartNext();
}

// The answer may drop this object.
void DavRequests::End(int id, const std::function<void()>& answer) {
  const std::weak_ptr<char> alive = alive_;
  // Taking the request out first makes room for one that the answer itself may send. Held in a
  // local variable, it also lives on through the answer, even if that drops this object.
  const auto ended = running_.extract(id);
  answer();
  // Members may be gone by now, so only the local weak pointer is asked.
  if (!alive.expired()) StartNext();
}

void DavRequests::StartNext() {
  while (!waiting_.empty() && running_.size() < kMostAtOnce) {
    auto [id, request] = std::move(waiting_.front());
    waiting_.pop_front();
    // The request is in running_ before it starts, so End finds it there however soon the answer
    // comes.
    running_.emplace(id, std::move(request)).first->second->Start();
  }
}

}  // namespace qx
