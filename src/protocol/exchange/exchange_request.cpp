/*
 * Sends one command to the server and hands its parsed answer to the callback. Start looks for a
 * relay, Fetch posts the command, DidFetch sorts out HTTP failures, and a worker thread parses the
 * body before DidRead reports. The steps that wait for a relay or a worker are bound through
 * weak_, so they do not run on a request that has been destroyed.
 */
#include "protocol/exchange/exchange_request.h"

#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/crypto/crypto.h"
#include "protocol/exchange/wbxml.h"
#include "protocol/proxy/proxy_manager.h"

namespace as {
namespace {

using http::Fetcher;

bool IsSuccess(const Fetcher& fetcher) {
  return fetcher.status() == Fetcher::kSuccess && fetcher.code() / 100 == 2;
}

void SetUp(const RequestSerializer& command, Fetcher* fetcher) {
  const entity::ActiveSyncServerConfig& server = *command.server;
  fetcher->SetStayEncrypted(true);
  fetcher->SetIdleLimit(command.GetIdleLimit());
  fetcher->AddHeader("MS-ASProtocolVersion: " + ProtocolVersionString(static_cast<uint32_t>(server.supported_version)));
  // A device that has no policy key yet says "0".
  fetcher->AddHeader("X-MS-PolicyKey: " + (server.policy_key.empty() ? "0" : server.policy_key));
  fetcher->AddHeader("Authorization: " + MakeAuthorization(server, server.user));
  RequestBody body = command.MakeBody();
  if (body.content_type == kWbxmlType) VLOG(3) << "Origin wbxml to sent: \n" << WBXMLToXML(body.data);
  fetcher->SetBody(body.content_type, std::move(body.data));
}

}  // namespace

std::string MakeAuthorization(const entity::ActiveSyncServerConfig& server, const std::string& user) {
  const std::string domain = server.verify_domain.empty() ? "" : server.verify_domain + "\\";
  return "Basic " + platform::crypto::Base64Encode(domain + user + ":" + server.pass);
}

shared::ErrorPtr MakeHttpError(const Fetcher& fetcher) {
  constexpr int kCancelled = 499;
  const int code = fetcher.status() == Fetcher::kSuccess     ? fetcher.code()
                   : fetcher.status() == Fetcher::kCancelled ? kCancelled
                                                             : 0;
  // The error is copied, so that the url and the mark of a request never sent can be added to it.
  auto error = std::make_shared<shared::Error>(*CreateStatusError(StatusOf::kHttp, code));
  error->description = fetcher.url().substr(0, fetcher.url().find('?'));  // the rest names the user
  if (!fetcher.was_sent()) error->user_info = kNeverSent;
  return error;
}

ExchangeRequest::ExchangeRequest(std::shared_ptr<const RequestSerializer> command, Reader reader, AnyCallback callback)
    : command_(std::move(command)), reader_(std::move(reader)), callback_(std::move(callback)) {}

ExchangeRequest::~ExchangeRequest() = default;

void ExchangeRequest::Start() {
  proxy::FindRelay(command_->server->user,
                   weak_.Bind([this](const platform::http::ContextPtr& relay) { Fetch(relay); }));
}

void ExchangeRequest::Fetch(const platform::http::ContextPtr& relay) {
  const entity::ActiveSyncServerConfig& server = *command_->server;
  fetch_ = std::make_unique<http::URLRequest>(
      MakeCommandURL(server.url, server.user, server.device_id, command_->command()) + command_->GetParameters(),
      http::Method::kPost);
  if (relay) fetch_->SetProxyContext(relay);
  fetch_->SetFetcherSetupCallback([this](Fetcher* fetcher) { SetUp(*command_, fetcher); });
  fetch_->SetCompletionCallback([this](Fetcher* fetcher) { DidFetch(fetcher); });
  fetch_->Start();
}

void ExchangeRequest::DidFetch(Fetcher* fetcher) {
  if (!IsSuccess(*fetcher)) {
    const bool answered = fetcher->status() == Fetcher::kSuccess;
    // When the handler returns true it has taken the request over, and the callback is not called.
    // Without an answer there is no HTTP code to repair, so the handler is passed by.
    if (answered && error_handler_ && error_handler_->HandleHttpError(*fetcher)) return;
    const AnyCallback callback = callback_;  // it may destroy this request
    return callback(nullptr, MakeHttpError(*fetcher));
  }
  // An answer may hold mails of many megabytes.
  const auto read = [reader = reader_, body = std::make_shared<const std::string>(fetcher->TakeBody())] {
    VLOG(3) << "Received WBXML: " << WBXMLToXML(*body);
    return reader(*body);
  };
  // The work holds the reader and the body itself and does not touch this request, which may be
  // gone before the worker is done. If the pool does not take the work, it is done here and now,
  // on the request's own thread.
  if (!platform::WorkerPool::PostForResult(read, weak_.Bind([this](const Outcome& outcome) { DidRead(outcome); }))) {
    DidRead(read());
  }
}

void ExchangeRequest::DidRead(const Outcome& outcome) {
  const std::string_view url = command_->server->url;
  shared::ErrorPtr error = outcome.error;
  // Neither a result nor an error means that Parse gave nothing. A result whose status is not 1 is
  // only logged and still goes to the callback, since the status means different things for
  // different commands.
  if (!outcome.result && !error) {
    LOG(WARNING) << "The answer cannot be read, query: " << url << ", command " << command_->command();
    error = shared::MakeNetError(0, "Exchange Global Status", "The answer cannot be read.");
  } else if (outcome.status != 1) {
    VLOG(1) << "ActiveSync status : " << outcome.status << " for query: " << url << ", command " << command_->command();
  }
  const AnyCallback callback = callback_;  // it may destroy this request
  callback(outcome.result, error);
}

}  // namespace as
