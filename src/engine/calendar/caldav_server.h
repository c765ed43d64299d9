#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "protocol/dav/caldav.h"

namespace qx {

// Where the calendars of one account are, and how the client shows who it is.
struct CalDavServer {
  // Paths. A collection is a calendar's name on the server, in the clear.
  std::string GetCollectionPath(const std::string& collection) const;
  std::string GetNewEventPath(const std::string& collection, const std::string& uid) const;
  std::string GetUpdatePath(const std::string& collection) const;  // to make the calendar, or change what it is
  std::string GetCollectionName(const std::string& href) const;    // "": it names no calendar

  // With the login. T is one of the request serializers.
  template <class T>
  std::shared_ptr<T> MakeRequest(webdav::Method method, std::string path) const {
    auto request = std::make_shared<T>();
    request->method = method;
    request->path = std::move(path);
    Fill(request.get());
    return request;
  }
  // depth "": none is named.
  std::shared_ptr<webdav::XMLRequestSerializer> MakeXmlRequest(webdav::Method method, std::string path,
                                                               std::string depth, std::string body) const;

  bool https = true, is_google = false, is_corporate = false;
  std::string host;            // "name" or "name:port"
  std::string user, password;  // one of the two
  std::string access_token;
  std::string google_prefix;        // of all paths at Google
  std::string principal, home_set;  // as the server wrote them
  uint64_t allowed_methods = 0;     // bits of webdav::AllowedMethod

 private:
  void Fill(webdav::AuthRequestSerializer* request) const;
};

// The server has said no to this one request, and may say yes to others. Without an answer, or without a login that it
// takes, there is no use in asking on.
bool IsAboutOneRequest(const shared::ErrorPtr& error);

// Requests of one synchronisation, a few at a time. Whoever drops it hears nothing more.
class DavRequests {
 public:
  DavRequests() = default;
  DavRequests(const DavRequests&) = delete;

  template <class Response>
  void Send(std::shared_ptr<const webdav::RequestSerializer> request, std::shared_ptr<Response> response,
            webdav::WebDavRequest::Callback<typename Response::Result> callback) {
    const int id = ++last_id_;
    Add(id, std::make_unique<webdav::WebDavRequest>(
                std::move(request), std::move(response),
                [this, id, callback = std::move(callback)](std::optional<typename Response::Result> result,
                                                           const shared::ErrorPtr& error) {
                  End(id, [&] { callback(std::move(result), error); });
                }));
  }
  void Send(std::shared_ptr<const webdav::RequestSerializer> request, webdav::WebDavRequest::Done done);

 private:
  void Add(int id, std::unique_ptr<webdav::WebDavRequest> request);
  void End(int id, const std::function<void()>& answer);
  void StartNext();

  int last_id_ = 0;
  std::deque<std::pair<int, std::unique_ptr<webdav::WebDavRequest>>> waiting_;
  std::map<int, std::unique_ptr<webdav::WebDavRequest>> running_;
  std::shared_ptr<char> alive_ = std::make_shared<char>();
};

}  // namespace qx
