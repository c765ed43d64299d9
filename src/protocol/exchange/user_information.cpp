#include "protocol/exchange/user_information.h"

#include "protocol/exchange/wbxml.h"

namespace as {

RequestBody UserInformationRequestSerializer::MakeBody() const {
  WbxmlWriter body;
  body.Add("Settings:Settings", [&] { body.Add("Settings:UserInformation", [&] { body.Add("Settings:Get"); }); });
  return {kWbxmlType, body.Take()};
}

std::optional<UserInformationResponse> UserInformationRequestSerializer::Parse(std::string_view body) const {
  std::optional<Element> root = ReadWbxml(body);
  if (!root || root->tag != Tag("Settings:Settings")) return {};
  UserInformationResponse response;
  root->Read("Settings:Status", &response.status);
  return response;
}

}  // namespace as
