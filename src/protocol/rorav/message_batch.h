#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "protocol/channel/request.h"
#include "protocol/rorav/message_info.h"
#include "protocol/rorav/request_context.h"

namespace rorav {

using Messages = std::map<std::string, ReadMessageData>;  // by id

// Reads many messages, a few at a time, without another thread being woken for each. QX_MAIL; it lives until it has
// answered. What the server refuses is left out, and so is what follows once the line or the session has ended.
class MessageBatch final : public std::enable_shared_from_this<MessageBatch> {
 public:
  using Done = std::function<void(Messages messages)>;
  MessageBatch(TokenInfoPtr token, std::vector<std::string> ids, Done done)
      : token_(std::move(token)), ids_(std::move(ids)), done_(std::move(done)) {}
  void Run();

 private:
  void DidRead(const std::string& id, bool success, xqp::JsonResult* result);

  const TokenInfoPtr token_;
  const std::vector<std::string> ids_;
  const Done done_;
  size_t next_ = 0, running_ = 0;
  Messages messages_;
};

}  // namespace rorav
