#pragma once

// How something is asked over the channel. A request derives from xqp::CommandRequest (command_request.h), which sends
// a body; what it asks by headers it adds in FillPUHeader. Its answer is read by an xqp::Response (response.h):
//
//   auto request = std::make_shared<xqp::PushBindRequest>(param);
//   request->SetResponse(std::make_shared<xqp::HeartbeatResponse>());
//   request->Start([…](xqp::RequestStatus status, const std::shared_ptr<xqp::JsonResult>& result) { … });
//
// The request lives until it has answered. Nobody has to keep it, but who wants to cancel it.

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/base/task_runner.h"
#include "protocol/channel/channel_key.h"
#include "protocol/channel/pu_io_dispatcher.h"
#include "protocol/channel/response.h"

namespace xqp {

class Channel;

struct RequestParam {
  explicit RequestParam(int32_t service = 0) : service(service) {}

  std::string user_key;  // this, `service` and `second_key` choose the channel
  int32_t service;
  bool keep_alive = true;  // false: a request that is dropped by its owner is not answered any more
  int32_t acquire_flags = kCreateChannel | kReuseChannel;
  std::string second_key;
};

enum class RequestStatus { kSuccess = 0, kCancelled = 1, kFailed = 2 };

// One call to a service. Made and started on any thread with a runner, which hears the answer: exactly one, never
// during a call, with a result in any case. All else happens on QX_MAIL, the virtual functions too.
class Request : public PUIOHandler, public std::enable_shared_from_this<Request> {
 public:
  using Callback = std::function<void(RequestStatus status, const std::shared_ptr<JsonResult>& result)>;

  explicit Request(const RequestParam& param);
  ~Request() override;
  Request(const Request&) = delete;

  void SetResponse(std::shared_ptr<Response> response) { response_ = std::move(response); }  // before the start

  // Once. Without a host the locate service is asked for it; a host is "name:port".
  void Start(const std::string& host, Callback callback);
  void Start(Callback callback) { Start("", std::move(callback)); }
  bool Cancel();  // any thread. True: the answer is kCancelled; false: it is on its way already
  bool IsFinished() const { return state_ == State::kFinished; }
  bool IsCancelled() const { return state_ == State::kCancelled; }

 protected:
  virtual uint16_t Command() const { return 3; }
  virtual std::string BodyFilePath() const { return {}; }  // of an answer that is not kept in memory
  virtual void PrepareBody() {}                            // before the first unit is made
  virtual void FillPUHeader(PU*) {}                        // for each unit
  virtual void FillPUBody(PU*) {}                          // likewise: the next piece
  virtual bool HasMoreChunks() const { return false; }     // after FillPUBody: there is another piece
  virtual std::string Describe() const;                    // for the log

  void AddServiceHeader(PU* unit) const;  // the mark of the mail service, on its requests alone
  std::shared_ptr<Channel> channel() const { return channel_.lock(); }  // null once it has ended
  const std::shared_ptr<Response>& response() const { return response_; }
  const RequestParam& param() const { return param_; }
  void Fail(const std::string& domain, int32_t code);  // ends it; for a body that cannot be read

 private:
  enum class State { kRunning, kCancelled, kFinished };
  enum class ChunkState { kNone, kFirst, kMiddle, kLast };

  void DidAcquireChannel(const std::shared_ptr<Channel>& channel, int32_t code);
  void OnScheduled(uint16_t serial_id) final;
  void Send();
  void AddChunkHeader(PU* unit);
  void OnSent() final;
  void OnReceive(const PU& unit) final;
  void DidPUError(int32_t code) final;
  bool IsKeptAlive() const final { return param_.keep_alive; }
  void DidComplete(RequestStatus status, std::shared_ptr<JsonResult> result);
  void Report(RequestStatus status, std::shared_ptr<JsonResult> result);

  const RequestParam param_;
  const std::string trace_id_;
  const std::shared_ptr<platform::TaskRunner> home_;
  std::shared_ptr<Response> response_;
  Callback callback_;
  std::atomic<State> state_ = State::kRunning;

  // QX_MAIL
  std::weak_ptr<Channel> channel_;
  uint16_t serial_id_ = 0;
  ChunkState chunk_state_ = ChunkState::kNone;
};

}  // namespace xqp
