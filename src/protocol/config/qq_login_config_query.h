#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "protocol/config/switch_query.h"
#include "shared/json.h"

// The weights of the three ways to log in to QQ mail.
struct QQLoginConfig final : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  int32_t qqLoginA = 0, qqLoginB = 0, qqLoginC = 0;
  bool from_network = false;  // is not stored
};

// See protocol::SwitchQuery.
class QQLoginConfigQuery {
 public:
  using Callback = std::function<void(std::unique_ptr<QQLoginConfig> config)>;  // null: none came, and none is stored
  explicit QQLoginConfigQuery(int64_t timeout_ms = protocol::ServiceRequest::kTimeoutMs);

  void Start(Callback callback);

 private:
  protocol::SwitchQuery query_;
};
