/*
 * Gets the value of one switch from the network, or failing that from the app database. Start
 * sends the request and Finish judges the answer: a usable value is written back by a database
 * task and delivered at once, while a timeout, a failure or a refusal goes to FallBack, which
 * reads the stored text. Both ways end in Deliver.
 */
#include "protocol/config/switch_query.h"

#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/app_config_provider.h"

namespace protocol {

using shared::Json;

void SwitchQuery::Start(const std::string& path, Callback callback) {
  Cancel();
  callback_ = std::move(callback);
  LOG(INFO) << kind_.name << " net query start.";
  request_.Start(kind_.service, path, std::bind_front(&SwitchQuery::Finish, this), timeout_ms_);
}

void SwitchQuery::Cancel() {
  weak_.Invalidate();
  request_.Cancel();
}

void SwitchQuery::Finish(const ServiceAnswer& answer) {
  if (answer.status == ServiceAnswer::kTimedOut) {
    LOG(INFO) << kind_.name << " net query timeout.";
    return FallBack();
  }
  LOG(INFO) << kind_.name << " net query finish.";
  if (answer.failed()) LOG(WARNING) << kind_.name << " net query rseponse code " << answer.code;
  const Json value = answer.came() ? Parse(answer.ReadRoot()) : Json();
  if (value.IsNull()) return FallBack();
  LOG(INFO) << kind_.name << " query finish.";
  // Copies what it needs and leaves the query out of it, as the callback run by Deliver may
  // destroy the query before the task runs.
  shared::PostTaskToDb([key = kind_.key, text = shared::JsonWrite(value)] {
    if (storage::AppConfigProvider* const provider = storage::GetAppConfigProvider()) provider->Set(key, text);
  });
  Deliver(value, true);
}

Json SwitchQuery::Parse(const Json& root) const {
  // A missing code reads as 0 and so counts as a refusal.
  if (const int32_t code = root.Get("code", 0); root.IsObject() && code != 200) {
    LOG(ERROR) << kind_.name << " net query parse error, code " << code << " " << kind_.message_key << " "
               << root.Get(kind_.message_key, std::string());
    return {};
  }
  const Json value = root.IsObject() ? kind_.to_stored_form(root) : Json();
  if (value.IsNull()) LOG(ERROR) << kind_.name << " net query parse root error.";
  return value;
}

void SwitchQuery::FallBack() {
  Cancel();
  LOG(INFO) << kind_.name << " db query start.";
  const auto read = [key = kind_.key] {
    std::string text;
    if (const storage::AppConfigProvider* const provider = storage::GetAppConfigProvider()) provider->Get(key, &text);
    return text;
  };
  auto reply = weak_.Bind([this](const std::string& text) {
    LOG(INFO) << kind_.name << " db query finish.";
    Deliver(text.empty() ? std::nullopt : std::optional(shared::JsonRead(text)), false);
  });
  if (!shared::PostTaskForResult(shared::QX_DB, read, reply)) reply("");
}

void SwitchQuery::Deliver(const std::optional<Json>& value, bool from_network) {
  // The member is emptied before the call, because the callback may destroy this query or start it
  // again; nothing here touches a member afterwards.
  std::exchange(callback_, nullptr)(value, from_network);
}

}  // namespace protocol
