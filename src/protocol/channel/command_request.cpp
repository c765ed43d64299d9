#include "protocol/channel/command_request.h"

namespace xqp {

void CommandRequest::FillPUBody(PU* unit) {
  unit->body = body_.substr(sent_, in_pieces_ ? kChunkSize : std::string::npos);
  sent_ += unit->body.size();
}

}  // namespace xqp
