#include "protocol/signing/seed_token.h"

#include <gtest/gtest.h>

#include "shared/service_settings.h"
#include "tests/support/test_support.h"

namespace protocol {
namespace {

using shared::Json;

TEST(SeedToken, IsThatOfTheServices) {
  const Json vectors = shared::JsonRead(test::ReadText(test::DataFile("../../peers/channel_vectors.json")));
  const Json& signatures = *vectors.Find("signatures");
  Json tables = Json::MakeArray();
  for (const Json& each : signatures.Find("factors")->items()) {
    int32_t factor = 0;
    each.Read(&factor);
    Json table = Json::MakeArray();
    for (int32_t i = 0; i < 512; ++i) table.Add((i % 2 ? -1 : 1) * (i + 1) * factor);
    tables.Add(std::move(table));
  }
  shared::SetServiceSettings(Json::Object{{"signing_tables", tables}});
  for (const Json& each : signatures.Find("tokens")->items()) {
    const auto seed = each.Get("seed", int64_t{0});
    EXPECT_EQ(each.Get("table", 0) ? MakeSeedToken1(seed) : MakeSeedToken0(seed), each.Get("token", std::string()))
        << seed;
  }
  EXPECT_EQ(MakeSeedToken0(-1), "");
  EXPECT_EQ(MakeSeedToken1(std::numeric_limits<int64_t>::min()), "");
}

}  // namespace
}  // namespace protocol
