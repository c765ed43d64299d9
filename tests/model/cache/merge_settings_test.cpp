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
      {R"([{"id":"1"},{"id":"2","v":"a"}])", R"([{"id":"2","v":"a"},{"id":"3"}])",
       R"([{"id":"1"},{"id":"2","v":"b"},{"id":"4"}])", R"([{"id":"2","v":"b"},{"id":"4"},{"id":"3"}])"},
      // What one has deleted and the other has edited stays.
      {R"([{"id":"1","v":"a"},{"id":"2","v":"a"}])", R"([{"id":"2","v":"b"}])", R"([{"id":"1","v":"b"}])",
       R"([{"id":"1","v":"b"},{"id":"2","v":"b"}])"},
      // One that both have edited is as it was edited last, but for the switch.
      {R"([{"disable":false,"id":"1","timestamp":1,"v":["a"]}])",
       R"([{"disable":true,"id":"1","timestamp":3,"v":["b"]}])",
       R"([{"disable":false,"id":"1","timestamp":4,"v":["c"]}])",
       R"([{"disable":true,"id":"1","timestamp":4,"v":["c"]}])"},
      // Also when nobody knows what both had.
      {"", R"([{"id":"1","timestamp":4},{"id":"2","timestamp":3}])",
       R"([{"id":"1","timestamp":3},{"id":"2","timestamp":4}])",
       R"([{"id":"1","timestamp":4},{"id":"2","timestamp":4}])"},
  };
  for (const auto& test : cases) {
    const Json base = *test.base ? JsonRead(test.base) : Json();
    EXPECT_EQ(shared::JsonWrite(MergeSettings(base, JsonRead(test.ours), JsonRead(test.theirs))), test.merged);
  }
}

TEST(MergeSettingsTest, AfterALogoutTheLaterChangeCountsAndNothingIsDeleted) {
  CloudSyncState state;
  state.sync_tag = "1";
  state.base = JsonRead(R"({"a":"1","b":"1","c":"1","d":[{"id":"1"},{"id":"2"},{"id":"3"}]})");
  state.ForgetCopy();
  state.sync_status = CloudSyncState::kChanged;
  const Json ours = JsonRead(R"({"a":"2","b":"1","c":"","d":[{"id":"1","off":true},{"id":"3"}]})"),
             theirs = JsonRead(R"({"a":"1","b":"3","c":"1","d":[{"id":"1"},{"id":"2"}]})");
  EXPECT_EQ(shared::JsonWrite(state.DidDownload("2", ours, theirs)),
            R"({"a":"2","b":"3","c":"1","d":[{"id":"1","off":true},{"id":"2"},{"id":"3"}]})");
  EXPECT_TRUE(state.MustUpload());
}

TEST(MergeSettingsTest, WhatTheServerTookWithoutAnAnswerIsKnownToBothSides) {
  const struct {
    const char *base, *sent, *theirs, *agreed;
  } cases[] = {
      {"", R"({"a":"1"})", R"({"a":"1"})", R"({"a":"1"})"},
      {R"({"a":"1"})", R"({"a":"2"})", R"({"a":"1","b":"9"})", R"({"a":"1"})"},  // it has never arrived
      {R"({"a":"1","b":"1"})", R"({"a":"2","b":"1"})", R"({"a":"2","b":"9"})", R"({"a":"2","b":"1"})"},
      // Edited, removed and made here, then edited there, where another one was made.
      {R"([{"id":"1","v":"a"},{"id":"2"},{"id":"3"}])", R"([{"id":"1","v":"b"},{"id":"3"},{"id":"4"}])",
       R"([{"id":"1","v":"b"},{"id":"3"},{"id":"4","v":"c"},{"id":"5"}])",
       R"([{"id":"1","v":"b"},{"id":"3"},{"id":"4"}])"},
  };
  for (const auto& test : cases) {
    const Json base = *test.base ? JsonRead(test.base) : Json();
    EXPECT_EQ(shared::JsonWrite(AddTaken(base, JsonRead(test.sent), JsonRead(test.theirs))), test.agreed);
  }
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

  // Another computer had deleted the rule that was switched on here. It comes back from there, switched off.
  const Json off = JsonRead(R"({"data":[{"disable":true,"id":"1","timestamp":1}]})"),
             on = JsonRead(R"({"data":[{"disable":false,"id":"1","timestamp":2}]})"),
             returned = JsonRead(R"({"data":[{"disable":true,"id":"1","timestamp":2}]})");
  CloudSyncState rules = {.sync_tag = "1", .sync_status = CloudSyncState::kChanged, .base = off};
  rules.Upload(&sink, 0, 0, "", on);
  rules.DidUpload("2");
  EXPECT_EQ(rules.DidDownload("3", on, returned), returned);
  EXPECT_FALSE(rules.MustUpload());
}

}  // namespace
}  // namespace cache
