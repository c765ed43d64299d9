/*
 * Runs the photo cache against a local HTTP server and checks what is downloaded, kept, announced
 * and removed. Heard notes the last path announced for each key, and downloads_ counts what
 * reaches the server. The portrait service is replaced by functions that keep their callbacks, so
 * the tests decide when an answer comes and can look at what waits meanwhile. A second client on
 * the same profile shows what outlasts a restart.
 */
#include "model/cache/photo_cache.h"

#include <gtest/gtest.h>

#include "engine/people/portrait_service.h"
#include "model/cache/cache_manager.h"
#include "model/notify/delegates.h"
#include "model/settings/sys_setting.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/version.h"
#include "tests/engine/offline_account.h"
#include "tests/peers/http_server.h"
#include "tests/support/becomes.h"

namespace cache {
namespace {

// A picture of one point. Readers pass over what stands behind its end.
const std::string kGif = *platform::crypto::Base64Decode("R0lGODlhAQABAIAAAP///wAAACwAAAAAAQABAAACAkQBADs=");
// 74 bytes that ask for 3.6 GB.
const std::string kBomb = *platform::crypto::Base64Decode(
    "iVBORw0KGgoAAAANSUhEUgAAdTAAAHUwCAYAAABmJ/i6AAAAEUlEQVR42mNgGAWjYBQMdwAAA+gAAc5JTFgAAAAASUVORK5CYII=");

// The last file that was announced for each URL, address or merchant.
struct Heard {
  // An address that is not found yet is left out here, because the real answer may still follow.
  // The other events are noted even with an empty path, which stands for failure.
  Heard() {
    events.OnImageReady = events.OnPhotoReady =
        events.OnMerchPhotoReady = [this](const std::string& name, const std::string& path) { files[name] = path; };
    events.OnPhotoLoaded = [this](bool not_found, const std::string& address, const std::string& path) {
      if (!not_found) files[address] = path;
    };
  }
  // Waits for the key and not for a path, so a failure, told as an empty path, ends the wait as
  // well.
  std::string WaitFor(const std::string& key) {
    EXPECT_TRUE(test::RunUntil([&] { return files.contains(key); })) << key;
    return files[key];
  }
  // Stands before events, so the handlers are gone before the map they write to.
  std::map<std::string, std::string> files;
  notify::PhotoNotificationDelegate events;
};

class PhotoCacheTest : public testing::Test {
 protected:
  PhotoCacheTest() {
    shared::SetAppVersionGetter([] { return "1.2.3.4"; });
  }

  const test::TemporaryFolder profile_;
  // Declared before server_, whose handler counts here, so it exists as long as the server can
  // answer.
  std::atomic<int> downloads_ = 0;
  // The target is appended to the picture, so a stored file tells which URL it came from. "/huge"
  // begins with a valid picture and has 11 MB behind it, and "/missing" sends a picture with code
  // 404: the size and the code alone must be enough to refuse them.
  test::HttpServer server_{[this](const test::HttpRequest& request) -> test::HttpAnswer {
    ++downloads_;
    if (request.target == "/page") return {.body = "<html>"};
    if (request.target == "/broken") return {.body = "GIF89a"};
    if (request.target == "/bomb") return {.body = kBomb};
    if (request.target == "/huge") return {.body = kGif + std::string(11 << 20, 'x')};
    return {.code = request.target == "/missing" ? 404 : 200, .body = kGif + request.target};
  }};
};

TEST_F(PhotoCacheTest, EachPictureIsFetchedOnceAndNothingElseIsKept) {
  const test::Client client(profile_.path());
  Heard heard;
  PhotoCache* photos = GetPhotoCache();
  constexpr int kCount = 30;  // more than run at a time
  // The query has a dot too. The extension must come from the path, giving ".gif" and not ".c".
  const auto url = [&](int i) { return server_.Url("/" + std::to_string(i) + ".gif?a=b.c"); };
  // i / 2 runs 0, 0, 1, 1 and so on, so each URL is asked for twice in a row while its download
  // may still be under way.
  for (int i = 0; i < 2 * kCount; ++i) EXPECT_FALSE(photos->EnsureCloudPhoto(url(i / 2)));
  for (int i = 0; i < kCount; ++i) EXPECT_TRUE(heard.WaitFor(url(i)).ends_with(".gif"));
  EXPECT_EQ(downloads_, kCount);
  EXPECT_TRUE(photos->EnsureCloudPhoto(url(0)));

  // The file URL names a picture that is really there, so it can fail for its scheme alone. Each
  // bad source must still be announced, or whoever waits for it would wait for ever.
  for (const std::string& bad :
       {server_.Url("/page"), server_.Url("/huge"), server_.Url("/missing"), server_.Url("/broken"),
        server_.Url("/bomb"), "file://" + heard.files[url(0)], std::string("../../app.db")}) {
    photos->EnsureCloudPhoto(bad);
    EXPECT_EQ(heard.WaitFor(bad), "") << bad;
  }
  const std::string scaled = photos->GetPhotoPath(url(0), PhotoCache::kCloud, 2);
  EXPECT_TRUE(scaled.ends_with("_22x22.png")) << scaled;
  test::WriteText(scaled, "small");
  photos->RemovePhotoFiles(PhotoCache::kCloudFiles, url(0));
  photos->RemovePhotoFiles(2, url(1));
  // Thirty pictures and the scaled one make 31 files, and the two calls above take away two of
  // them. The count also shows that the bad sources left nothing behind.
  EXPECT_EQ(platform::ListFolder(platform::FolderOf(scaled)).size(), kCount - 1u);
}

TEST_F(PhotoCacheTest, APortraitIsAskedForOnceAndKnownAfterARestart) {
  {
    test::Client client(profile_.path());
    Heard heard;
    // The callbacks are held here, so a query stays open until the test answers it.
    std::vector<qx::PortraitService::PortraitsCallback> queries;
    *qx::PortraitService::GetInstance() = {[&](const auto&, auto answer) { queries.push_back(answer); },
                                           [&](const auto&, auto answer) { answer(true, server_.Url("/shop")); }};
    for (const char* address : {"Li@example.org", "li@example.org"}) GetPhotoCache()->RequestContactPhoto(address);
    ASSERT_TRUE(test::RunUntil([&] { return !queries.empty(); }));
    int loaded = 0;
    notify::PhotoNotificationDelegate others;
    others.OnPhotoLoaded = [&](bool, const std::string&, const std::string&) { ++loaded; };
    // Asked while the first query is open: li is already part of it, and the other two must wait
    // for its end.
    for (const char* address : {"a@example.org", "li@example.org", "b@example.org"}) {
      GetPhotoCache()->RequestContactPhoto(address);
    }
    ASSERT_TRUE(test::Becomes([&] { return loaded; }, 2));
    ASSERT_EQ(queries.size(), 1u);
    // The answer sets off the next query, which adds to this vector and may move its elements. The
    // callback is therefore taken out before it is called.
    std::exchange(queries[0], {})(true, {{"li@example.org", "", server_.Url("/old"), 5}});
    ASSERT_EQ(queries.size(), 2u);  // the other two, together
    std::exchange(queries[1], {})(true, {});
    EXPECT_EQ(heard.WaitFor("a@example.org") + heard.WaitFor("b@example.org"), "");
    const std::string old = heard.WaitFor("li@example.org");
    EXPECT_EQ(test::ReadText(old), kGif + "/old");

    // Without this WaitFor would return the old path at once.
    heard.files.clear();
    // The last number decides: 6 replaces the 5 from above, and a second picture with 6 is not
    // newer and is passed over.
    GetPhotoCache()->UpdateContactPhotos({{"li@example.org", "", server_.Url("/new"), 6}});
    GetPhotoCache()->UpdateContactPhotos({{"li@example.org", "", server_.Url("/stale"), 6}});
    EXPECT_EQ(test::ReadText(heard.WaitFor("li@example.org")), kGif + "/new");
    EXPECT_FALSE(platform::PathExists(old));
    // The service had left it out; the picture is older than that.
    GetPhotoCache()->UpdateContactPhotos({{"a@example.org", "", server_.Url("/back"), 5}});
    EXPECT_EQ(test::ReadText(heard.WaitFor("a@example.org")), kGif + "/back");
    GetPhotoCache()->RequestHeadPortrait("17");
    EXPECT_EQ(test::ReadText(heard.WaitFor("17")), kGif + "/shop");
  }
  const test::Client client(profile_.path());
  Heard heard;
  GetPhotoCache()->RequestContactPhoto("LI@example.org");
  EXPECT_EQ(test::ReadText(heard.WaitFor("li@example.org")), kGif + "/new");
  // The four are /old, /new, /back and /shop. The stale picture was never fetched, and the restart
  // was served from the disk.
  EXPECT_EQ(downloads_, 4);
}

TEST_F(PhotoCacheTest, NobodyWaitsToBeAskedForAfterTheUserHasSwitchedPortraitsOff) {
  test::Client client(profile_.path());
  std::vector<qx::PortraitService::PortraitsCallback> queries;
  *qx::PortraitService::GetInstance() = {[&](const auto&, auto answer) { queries.push_back(answer); }, {}};
  int loaded = 0;
  notify::PhotoNotificationDelegate events;
  events.OnPhotoLoaded = [&](bool, const std::string&, const std::string&) { ++loaded; };
  const auto show_photos = [](bool on) {
    config::SysSettingConfigValue flags = config::GetSysSetting();
    flags.ShowMailPhoto = on;
    config::StoreSysSetting(flags);
  };
  for (const char* address : {"a@example.org", "b@example.org"}) {
    GetPhotoCache()->RequestContactPhoto(address);
    // Waits until the count has grown past its present value, so a has been looked up before b is
    // asked for.
    ASSERT_TRUE(test::Becomes([&] { return loaded; }, testing::Gt(loaded)));
  }
  ASSERT_EQ(queries.size(), 1u);
  show_photos(false);
  // This would be the moment to ask for b, but portraits are off by now, so no query may follow.
  queries[0](true, {});
  EXPECT_EQ(queries.size(), 1u);
  show_photos(true);
  // b must not have stayed noted as waiting, or this request would lead to nothing.
  GetPhotoCache()->RequestContactPhoto("b@example.org");
  EXPECT_EQ(queries.size(), 2u);
}

}  // namespace
}  // namespace cache
