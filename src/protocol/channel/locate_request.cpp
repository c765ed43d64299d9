#include "protocol/channel/locate_request.h"

#include <charconv>

#include "protocol/channel/channel.h"
#include "shared/json.h"

namespace xqp {
namespace {

using shared::Json;

Json ToJson(const LocateQuery& query, uint16_t command) {
  Json object = Json::MakeObject();
  object.Set("appid", command);
  if (!query.srvids.empty()) object.Set("srvids", query.srvids);
  if (query.ltype != 0) object.Set("ltype", query.ltype);
  if (!query.user.empty()) object.Set("user", query.user);
  return object;
}

LocateEntry ReadEntry(const Json& object) {
  LocateEntry entry;
  object.Get("cip", &entry.cip);
  object.Get("ltype", &entry.ltype);
  object.Get("user", &entry.user);
  object.Get("appid", &entry.appid);
  const Json* const services = object.Find("srvs");
  if (!services) return entry;
  for (const auto& [name, addresses] : services->members()) {
    int32_t service = 0;
    const char* const end = name.data() + name.size();
    if (std::from_chars(name.data(), end, service).ptr == end && addresses.IsArray()) {
      addresses.Read(&entry.srvs[service]);
    }
  }
  return entry;
}

}  // namespace

void LocateRequest::PrepareBody() {
  Json::Array objects;
  for (const LocateQuery& query : queries_) objects.push_back(ToJson(query, Command()));
  SetBody(shared::JsonWrite(objects.size() == 1 ? std::move(objects[0]) : Json(std::move(objects))));
  if (const auto used = channel()) static_cast<LocateResponse*>(response().get())->SetIpv6(used->IsIpv6());
}

std::shared_ptr<JsonResult> LocateResponse::GetResult() {
  auto result = std::static_pointer_cast<LocateResult>(Response::GetResult());
  if (!result->success) return result;
  result->raw_body = body();
  const Json answer = shared::JsonRead(body());
  for (const Json& object : answer.items()) result->entries.push_back(ReadEntry(object));
  if (answer.IsObject()) {
    result->entries.push_back(ReadEntry(answer));
    result->ipv6 = ipv6_;
  }
  if (answer.IsObject() || answer.IsArray()) return result;
  return MakeError(kResponseParseErrorDomain, 1);
}

}  // namespace xqp
