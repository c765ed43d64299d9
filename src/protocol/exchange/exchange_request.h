#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "entity/server_config.h"
#include "platform/base/weak.h"
#include "protocol/exchange/exchange_utils.h"
#include "protocol/http/url_request.h"

namespace as {

// Where an account's server is, and as whom it is asked.
using ServerPtr = std::shared_ptr<const entity::ActiveSyncServerConfig>;

struct RequestBody {
  std::string content_type, data;
};
inline constexpr char kWbxmlType[] = "application/vnd.ms-sync.wbxml";

std::string MakeAuthorization(const entity::ActiveSyncServerConfig& server, const std::string& user);
// An "Exchange Http Error" with HTTP's code; 0 when nothing answered, 499 when the client ends. `user_info` is
// kNeverSent when no server has heard of the request.
inline constexpr char kNeverSent[] = "never sent";
shared::ErrorPtr MakeHttpError(const http::Fetcher& fetcher);

// What a command says. Other threads read it: it does not change any more once its request has started.
struct RequestSerializer {
  virtual ~RequestSerializer() = default;
  virtual Command command() const = 0;
  virtual RequestBody MakeBody() const = 0;
  virtual std::string GetParameters() const { return ""; }  // of the command, behind its name: "&Name=value"
  virtual int GetIdleLimit() const { return 300; }          // seconds in which the server says nothing

  ServerPtr server;
};

// … and how its answer is read. Every result begins with `int status`: 1 is success but for MoveItems and Ping.
template <class T>
struct CommandSerializer : RequestSerializer {
  using Result = T;
  virtual std::optional<T> Parse(std::string_view body) const = 0;        // none: it cannot be read
  virtual shared::ErrorPtr MakeError(const T&) const { return nullptr; }  // when a status is no result but a failure
};

// Repairs what HTTP's code complains of: another server, a new policy, too many requests.
class ExchangeHTTPErrorHandler {
 public:
  virtual ~ExchangeHTTPErrorHandler() = default;
  virtual bool HandleHttpError(const http::Fetcher& fetcher) = 0;  // true: the request calls nobody any more
};

// One command to an ActiveSync server. Lives on the thread that starts it and answers there, once and never during
// Start; who destroys it hears nothing more, and the callback may do so. What began encrypted stays so.
class ExchangeRequest {
 public:
  // One of the two. The result is the callback's own: take the mails out of it instead of copying them.
  template <class T>
  using Callback = std::function<void(std::shared_ptr<T> result, const shared::ErrorPtr& error)>;

  template <class Serializer, class Answer>
  ExchangeRequest(std::shared_ptr<Serializer> command, Answer callback)
      : ExchangeRequest(command, MakeReader<typename Serializer::Result>(command),
                        MakeAnswer<typename Serializer::Result>(std::move(callback))) {}
  ~ExchangeRequest();
  ExchangeRequest(const ExchangeRequest&) = delete;

  // `handler` must outlive the request. Only answers of a server reach it, no lost connections.
  void SetErrorHandler(ExchangeHTTPErrorHandler* handler) { error_handler_ = handler; }
  void Start();  // once

 private:
  struct Outcome {
    std::shared_ptr<void> result;
    int status = 1;
    shared::ErrorPtr error;
  };
  using Reader = std::function<Outcome(std::string_view body)>;
  using AnyCallback = std::function<void(std::shared_ptr<void> result, const shared::ErrorPtr& error)>;

  template <class T>
  static Reader MakeReader(std::shared_ptr<const CommandSerializer<T>> command) {
    return [command](std::string_view body) -> Outcome {
      std::optional<T> result = command->Parse(body);
      if (!result) return {};
      const int status = result->status;
      if (const shared::ErrorPtr error = command->MakeError(*result)) return {nullptr, status, error};
      return {std::make_shared<T>(std::move(*result)), status, nullptr};
    };
  }
  template <class T>
  static AnyCallback MakeAnswer(Callback<T> callback) {
    return [callback = std::move(callback)](std::shared_ptr<void> result, const shared::ErrorPtr& error) {
      callback(std::static_pointer_cast<T>(std::move(result)), error);
    };
  }
  ExchangeRequest(std::shared_ptr<const RequestSerializer> command, Reader reader, AnyCallback callback);

  // The steps, in the order in which they run.
  void Fetch(const platform::http::ContextPtr& relay);
  void DidFetch(http::Fetcher* fetcher);
  void DidRead(const Outcome& outcome);

  const std::shared_ptr<const RequestSerializer> command_;
  const Reader reader_;
  const AnyCallback callback_;
  ExchangeHTTPErrorHandler* error_handler_ = nullptr;
  std::unique_ptr<http::URLRequest> fetch_;
  platform::WeakBinder weak_;
};

}  // namespace as
