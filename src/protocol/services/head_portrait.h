#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "protocol/channel/command_request.h"

namespace xqp {

// Asks for the portraits of senders. seed: the time in seconds; with another clock than the server's the answer has the
// code 406 and the server's time, to be asked with.
class HeadPortraitRequest final : public CommandRequest {
 public:
  // mode 0: `text` is the question. Else it names whose picture `picture` is.
  HeadPortraitRequest(int32_t mode, std::string text, int64_t seed, std::string picture = {});

 private:
  void FillPUHeader(PU* unit) override;

  const int32_t mode_;
  const std::string name_;
  const int64_t seed_;
};

struct HeadPortraitItem {
  std::string email, large_url, small_url, from;
  int64_t time = 0;  // seconds
  bool credible = false;
};

struct HeadPortraitResult : JsonResult {
  int32_t code = 0;
  int64_t utc = 0;
  std::vector<HeadPortraitItem> items;
};

class HeadPortraitResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override;

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<HeadPortraitResult>(); }
};

}  // namespace xqp
