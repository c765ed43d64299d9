#include "model/cache/merge_settings.h"

#include <gtest/gtest.h>

#include "model/cache/cloud_sync_state.h"

namespace cache {
namespace {

using shared::Json;
using shared::JsonRead;

TEST(MergeSettingsTest, WhatOnlyOneHasChangedIsKept) {
  const struct {
    const char *base, *ours, *theirs, *merged;
  } cases[] = {
      {R"({"a":"1","b":"1"})", R"({"a":"2","b":"1"})", R"({"a":"1","b":"3"})", R"({"a":"2","b":"3"})"},
      {R"({"a":"1"})", R"({"a":"2"})", R"({"a":"3"})", R"({"a":"2"})"},            // ours counts
      {"", R"({"a":"","b":"2"})", R"({"a":"1","b":""})", R"({"a":"1","b":"2"})"},  // never set is empty
      {R"({"f":{"x":true}})", R"({"f":{"x":false}})", R"({"f":{"x":true,"y":true}})", R"({"f":{"x":false,"y":true}})"},
      // Rules: one that each has made, one that we removed, one that they changed.
      {R"([{"timestamp":1},{"timestamp":2,"v":"a"}])", R"([{"timestamp":2,"v":"a"},{"timestamp":3}])",
       R"([{"timestamp":1},{"timestamp":2,"v":"b"},{"timestamp":4}])",
       R"([{"timestamp":2,"v":"b"},{"timestamp":4},{"timestamp":3}])"},
      {"", R"([{"timestamp":1,"v":"a"},{"timestamp":1,"v":"b"}])", "[]",
       R"([{"timestamp":1,"v":"a"},{"timestamp":1,"v":"b"}])"},  // made in one second
  };
  for (const auto& test : cases) {
    const Json base = *test.base ? JsonRead(test.base) : Json();
    EXPECT_EQ(shared::JsonWrite(MergeSettings(base, JsonRead(test.ours), JsonRead(test.theirs))), test.merged);
  }
}

TEST(MergeSettingsTest, AfterALogoutTheLaterChangeCountsAndNothingIsDeleted) {
  CloudSyncState state;
  state.sync_tag = "1";
  state.base = JsonRead(R"({"a":"1","b":"1","c":"1","d":[{"timestamp":1},{"timestamp":2},{"timestamp":3}]})");
  state.ForgetCopy();
  state.sync_status = CloudSyncState::kChanged;
  const Json ours = JsonRead(R"({"a":"2","b":"1","c":"","d":[{"off":true,"timestamp":1},{"timestamp":3}]})"),
             theirs = JsonRead(R"({"a":"1","b":"3","c":"1","d":[{"timestamp":1},{"timestamp":2}]})");
  EXPECT_EQ(shared::JsonWrite(state.DidDownload("2", ours, theirs)),
            R"({"a":"2","b":"3","c":"1","d":[{"off":true,"timestamp":1},{"timestamp":2},{"timestamp":3}]})");
  EXPECT_TRUE(state.MustUpload());
}

// The server takes both, and has the second one's alone.
TEST(MergeSettingsTest, UploadsThatCrossAreJoined) {
  struct Sink final : qx::CloudSettingsRequester {
    void Download(int64_t, int, const std::string&, const std::string&) override {}
    void Upload(int64_t, int, const std::string&, const std::string&, const std::string&) override {}
  } sink;
  const Json first = JsonRead(R"({"a":"mine","b":""})"), second = JsonRead(R"({"a":"","b":"mine"})");
  CloudSyncState one;
  one.sync_status = CloudSyncState::kChanged;
  one.Upload(&sink, 0, 0, "", first);
  one.DidUpload("1");
  EXPECT_EQ(shared::JsonWrite(one.DidDownload("2", first, second)), R"({"a":"mine","b":"mine"})");
  EXPECT_TRUE(one.MustUpload());
}

}  // namespace
}  // namespace cache
