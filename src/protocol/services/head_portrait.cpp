#include "protocol/services/head_portrait.h"

#include "protocol/signing/seed_token.h"
#include "shared/json.h"

namespace xqp {
namespace {

int64_t GetSeconds(const shared::Json& json, std::string_view name) {
  double value = 0;
  const shared::Json* const member = json.Find(name);
  if (!member || member->type() != shared::Json::kNumber || !member->Read(&value)) return 0;
  constexpr double kLatest = 1e15;
  return value > -kLatest && value < kLatest ? static_cast<int64_t>(value) : 0;
}

HeadPortraitItem ReadItem(const shared::Json& json) {
  HeadPortraitItem item;
  json.Get("email", &item.email);
  json.Get("Lurl", &item.large_url);
  json.Get("Surl", &item.small_url);
  json.Get("from", &item.from);
  json.Get("credible", &item.credible);
  item.time = GetSeconds(json, "time");
  return item;
}

}  // namespace

HeadPortraitRequest::HeadPortraitRequest(int32_t mode, std::string text, int64_t seed, std::string picture)
    : CommandRequest(RequestParam(kPortraitService)), mode_(mode), name_(mode == 0 ? "" : text), seed_(seed) {
  SetBody(mode == 0 ? std::move(text) : std::move(picture));
}

void HeadPortraitRequest::FillPUHeader(PU* unit) {
  unit->AddHeader(ExtHeader::kMethod, std::to_string(mode_));
  unit->AddHeader(ExtHeader::kRequestToken, protocol::MakeSeedToken0(seed_));
  unit->AddHeader(ExtHeader::kTimeToken, std::to_string(seed_));
  unit->AddHeader(ExtHeader::kPortraitName, name_);
}

std::shared_ptr<JsonResult> HeadPortraitResponse::GetResult() {
  auto result = std::static_pointer_cast<HeadPortraitResult>(Response::GetResult());
  if (!result->success) return result;
  const shared::Json answer = shared::JsonRead(body());
  answer.Get("code", &result->code);
  result->utc = GetSeconds(answer, "utc");
  if (const shared::Json* const data = answer.Find("data")) {
    for (const shared::Json& item : data->items()) {
      if (item.IsObject()) result->items.push_back(ReadItem(item));
    }
  }
  return result;
}

}  // namespace xqp
