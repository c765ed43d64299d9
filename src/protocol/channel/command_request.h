#pragma once

#include <string>

#include "protocol/channel/request.h"

namespace xqp {

// A request with a body, which goes in pieces when it is long. Who derives sets the body in its constructor, or in
// PrepareBody when it is costly to make; a body that lies in a file overrides FillPUBody and HasMoreChunks instead.
class CommandRequest : public Request {
 public:
  static constexpr size_t kChunkSize = 256 * 1024;

  explicit CommandRequest(const RequestParam& param) : Request(param) {}
  void SetBody(std::string body) { body_ = std::move(body); }  // before it is sent

 protected:
  void FillPUBody(PU* unit) override;
  bool HasMoreChunks() const override { return sent_ < body_.size(); }

  void SetInOnePiece() { in_pieces_ = false; }
  size_t body_size() const { return body_.size(); }

 private:
  std::string body_;
  bool in_pieces_ = true;
  size_t sent_ = 0;
};

}  // namespace xqp
