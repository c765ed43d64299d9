#pragma once

#include "protocol/exchange/exchange_request.h"

namespace as {

struct UserInformationResponse {
  int status = 1;
};

// Asks for the user's addresses, which nobody needs: a command that every server knows, and that changes nothing there.
struct UserInformationRequestSerializer : CommandSerializer<UserInformationResponse> {
  Command command() const override { return kSettings; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;
};

}  // namespace as
