#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/timer.h"
#include "protocol/http/url_request.h"
#include "shared/error.h"
#include "shared/json.h"

namespace vip {

struct VipCard {
  std::string id;
  bool has_qualification = false;
  int64_t expiry = 0;  // seconds
  int32_t type = 1, valid = 2;
};

// How many of each the user may keep.
struct VipPrivileges {
  int32_t templates = 10, classify_rules = 30, aggregations = 30;
};

std::vector<VipCard> ReadCards(const shared::Json& data);
VipPrivileges ReadPrivileges(const shared::Json& data);

bool HasService();

// One question to the service that knows the user's memberships, sealed with a key that follows from the time. Lives on
// the thread that starts it; who drops it hears nothing more.
class VipRequest {
 public:
  enum Kind { kCards, kPrivileges };
  using Callback = std::function<void(const shared::ErrorPtr& error, const shared::Json& data)>;  // later, once

  VipRequest(Kind kind, std::string cloud_token, Callback callback)
      : kind_(kind), cloud_token_(std::move(cloud_token)), callback_(std::move(callback)) {}
  void Start();

 private:
  std::string GetBodyContent() const;
  void DidRequestURL(const http::Fetcher& fetcher);
  void Finish(const shared::ErrorPtr& error, const shared::Json& data);

  const Kind kind_;
  const std::string cloud_token_;
  Callback callback_;
  bool repeated_ = false;
  int64_t time_ = 0;  // ours, or that of the server when it cannot open what we have sealed
  std::unique_ptr<http::URLRequest> request_;
  platform::Timer timer_;
};

}  // namespace vip
