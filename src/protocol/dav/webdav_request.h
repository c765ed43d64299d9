#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/weak.h"
#include "protocol/dav/multistatus.h"
#include "protocol/http/url_request.h"
#include "shared/error.h"

namespace webdav {

using http::Method;

// What a request to a WebDAV server says.
struct RequestSerializer {
  virtual ~RequestSerializer() = default;
  virtual void Serialize(http::Fetcher* fetcher) const;                       // headers and body
  virtual std::string MakeLogin(const std::string& url) const { return ""; }  // "Authorization" with a password
  virtual bool HasPassword() const { return false; }
  virtual std::string GetUser() const { return ""; }  // some reach their server only through a relay

  Method method = Method::kGet;
  bool https = true;
  std::string host;                  // "name" or "name:port"
  std::string path;                  // escaped, from "/"
  std::vector<std::string> headers;  // more of them: "Name: value"
};

enum class AuthKind { kBasic = 0, kBearer = 1, kCloud = 2 };

struct AuthRequestSerializer : RequestSerializer {
  void Serialize(http::Fetcher* fetcher) const override;
  std::string MakeLogin(const std::string& url) const override;
  bool HasPassword() const override { return auth_kind == AuthKind::kBasic; }
  std::string GetUser() const override { return user; }

  AuthKind auth_kind = AuthKind::kBasic;
  std::string user, password;                                               // kBasic
  std::string access_token;                                                 // kBearer
  std::string eh_seed, seed_token, token, device_id, app_version, product;  // kCloud
};

struct DepthRequestSerializer : AuthRequestSerializer {
  void Serialize(http::Fetcher* fetcher) const override;
  std::string depth;  // "": not sent
};

struct XMLRequestSerializer : DepthRequestSerializer {
  void Serialize(http::Fetcher* fetcher) const override;
  std::string body;
};

// Changes a resource only in the state that we know; "": only when there is none yet.
struct EtagRequestSerializer : AuthRequestSerializer {
  void Serialize(http::Fetcher* fetcher) const override;
  std::string etag;
};

// user_info of the error when nothing was asked, since the server has no valid certificate.
inline constexpr char kBadCertificate[] = "certificate";

// Reads an answer. One whose body is read derives from ResultSerializer.
struct ResponseSerializer {
  virtual ~ResponseSerializer() = default;
  virtual bool IsSuccess(const http::Fetcher& fetcher) const;              // a whole answer with 200, 201 or 207
  virtual shared::ErrorPtr MakeError(const http::Fetcher& fetcher) const;  // Net, with HTTP's code
};

template <class T>
struct ResultSerializer : ResponseSerializer {
  using Result = T;
  virtual std::optional<T> Parse(const http::Fetcher& fetcher) const = 0;  // none: it cannot be read
};

// What reads a multistatus: it gets whole ones only.
template <class T>
struct XMLResponseSerializer : ResultSerializer<T> {
  std::optional<T> Parse(const http::Fetcher& fetcher) const final {
    const auto responses = ReadMultistatus(fetcher.body());
    return responses ? std::optional(Read(*responses)) : std::nullopt;
  }
  virtual T Read(const std::vector<MultistatusResponse>& responses) const = 0;
};

// The names in the header "Allow".
struct OptionsResponseSerializer : ResultSerializer<std::vector<std::string>> {
  std::optional<Result> Parse(const http::Fetcher& fetcher) const override;
};

// The new ETag; "": the server does not say it.
struct PutResponseSerializer : ResultSerializer<std::string> {
  bool IsSuccess(const http::Fetcher& fetcher) const override;
  std::optional<Result> Parse(const http::Fetcher& fetcher) const override;
};

// Whether the resource is gone, be it already before.
struct DeleteResponseSerializer : ResultSerializer<bool> {
  bool IsSuccess(const http::Fetcher& fetcher) const override;
  std::optional<Result> Parse(const http::Fetcher& fetcher) const override;
};

// The address of the user's principal; "" for none.
struct CurrentUserPrincipalResponseSerializer : XMLResponseSerializer<std::string> {
  std::string Read(const std::vector<MultistatusResponse>& responses) const override;
};

// One exchange with a WebDAV server. Lives on the thread that starts it and answers there, once; who destroys it hears
// nothing more, and the callback may do so.
class WebDavRequest {
 public:
  using Done = std::function<void(const shared::ErrorPtr& error)>;
  template <class T>
  using Callback = std::function<void(std::optional<T> result, const shared::ErrorPtr& error)>;  // one of the two

  // For an answer of which only the success counts.
  WebDavRequest(std::shared_ptr<const RequestSerializer> request, Done done)
      : WebDavRequest(std::move(request), std::make_shared<ResponseSerializer>(),
                      [done = std::move(done)](http::Fetcher*, const shared::ErrorPtr& error) { done(error); }) {}
  template <class Response>
  WebDavRequest(std::shared_ptr<const RequestSerializer> request, std::shared_ptr<Response> response,
                Callback<typename Response::Result> callback)
      : WebDavRequest(std::move(request), response,
                      [response, callback = std::move(callback)](http::Fetcher* fetcher, shared::ErrorPtr error) {
                        std::optional<typename Response::Result> result;
                        if (!error) result = response->Parse(*fetcher);
                        if (!error && !result) error = MakeUnreadableError(*fetcher);
                        callback(std::move(result), error);
                      }) {}
  WebDavRequest(const WebDavRequest&) = delete;

  void Start();  // once

 private:
  using Answer = std::function<void(http::Fetcher* fetcher, const shared::ErrorPtr& error)>;
  WebDavRequest(std::shared_ptr<const RequestSerializer> request, std::shared_ptr<const ResponseSerializer> response,
                Answer answer);
  static shared::ErrorPtr MakeUnreadableError(const http::Fetcher& fetcher);
  void Fetch(const std::string& url);
  void OnFetchComplete(http::Fetcher* fetcher);
  std::string FindOtherLogin(const http::Fetcher& fetcher) const;

  const std::shared_ptr<const RequestSerializer> request_;
  const std::shared_ptr<const ResponseSerializer> response_;
  const Answer answer_;
  platform::http::ContextPtr relay_;
  std::unique_ptr<http::URLRequest> fetch_;
  std::string login_;   // as this request said it
  bool again_ = false;  // it is not asked a third time
  platform::WeakBinder weak_;
};

// What an "Allow" names, as bits. Other methods, and names in lower case, have none.
enum AllowedMethod : uint64_t {
  kAllowGet = 1,
  kAllowHead = 2,
  kAllowPost = 4,
  kAllowPut = 8,
  kAllowDelete = 16,
  kAllowMove = 32,
  kAllowReport = 64,
  kAllowPropfind = 128,
  kAllowProppatch = 256,
  kAllowMkcalendar = 512,
};
uint64_t ParseAllowedMethods(const std::vector<std::string>& names);

}  // namespace webdav
