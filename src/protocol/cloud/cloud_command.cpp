#include "protocol/cloud/cloud_command.h"

#include "platform/base/log.h"
#include "protocol/channel/request.h"
#include "protocol/cloud/token_registry.h"

namespace cloud {
namespace {

constexpr int32_t kDone = 200, kPartlyDone = 207;

}  // namespace

shared::ErrorPtr MakeCloudError(int64_t code) {
  const bool known = code > 0 && code <= kUnknownCloudError;
  return shared::MakeNetError(known ? static_cast<uint32_t>(code) : kUnknownCloudError, kCloudErrorDomain, "");
}

bool IsCloudError(const shared::ErrorPtr& error, uint32_t code) {
  return error && error->domain == kCloudErrorDomain && error->code == code;
}

void CloudCommandExecutor::Enqueue(int32_t kind, std::string body, CommandCallback callback) {
  queue_.push_back({kind, std::move(body), std::move(callback)});
  RunNext();
}

void CloudCommandExecutor::RunNext() {
  if (queue_.empty() || queue_.front().in_flight) return;
  Entry& entry = queue_.front();
  entry.in_flight = true;
  const CloudContext context = service_->GetContext() ? *service_->GetContext() : CloudContext();
  request_ =
      core_.Send(entry.kind, entry.body, context,
                 weak_.Bind([this, context](const CloudCommandResult& result) { OnCommandResult(context, result); }));
}

void CloudCommandExecutor::Cancel() {
  weak_.Invalidate();
  if (const auto request = request_.lock(); request && !queue_.empty()) request->Cancel();
  const CloudCommandResult cancelled = {.error = shared::MakeLogicError(0, kCloudErrorDomain, "Cancelled.")};
  for (const Entry& entry : std::exchange(queue_, {})) {
    if (entry.callback) entry.callback(cancelled);
  }
}

void CloudCommandExecutor::OnCommandResult(const CloudContext& sent, CloudCommandResult result) {
  Entry& entry = queue_.front();
  if (!result.error) {
    int32_t code = -1;
    int64_t server_time = -1;
    result.body.Get("code", &code);
    const bool wrong_clock = code == static_cast<int32_t>(kWrongClock);
    if (const shared::Json* const utc = wrong_clock ? result.body.FindPath("data.utc") : nullptr) {
      if (double seconds = -1; utc->Read(&seconds) && seconds >= 0 && seconds < 1e12) server_time = seconds;
    }
    if (code != kDone && code != kPartlyDone) {
      result.error = MakeCloudError(code);
      LOG(WARNING) << "Cloud command refused: " << shared::ToText(result.error);
    }
    if (CloudResultStorage* const storage = service_->GetResultStorage()) storage->OnResult(sent, result, server_time);
    if (wrong_clock && !entry.repeated) {
      LOG(INFO) << "Cloud command run again.";
      entry.repeated = true;
      entry.in_flight = false;
      return RunNext();
    }
  }
  LOG(INFO) << "Cloud command run callback.";
  const CommandCallback callback = std::move(entry.callback);
  queue_.pop_front();
  if (callback) callback(result);
  RunNext();
}

}  // namespace cloud
