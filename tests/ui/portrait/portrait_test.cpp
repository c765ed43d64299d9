/*
 * Drives the portrait window and the upload code behind it with generated two-coloured pictures.
 * PortraitTest opens the window with a callback that merely records the path it is handed, so
 * cropping and refusals are checked without any upload. PortraitUploadTest adds an account and
 * scripted channel services: a typical test places an order with the services, clicks, waits with
 * RunUntil, then reads the caches or counts the requests. An order has to be placed before the
 * click it is meant for, since it applies to the next matching request.
 */
#include <gmock/gmock.h>

#include "engine/people/portrait_service.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "platform/files/files.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "shared/service_settings.h"
#include "tests/peers/channel_services.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/msgbox/msg_box.h"
#include "ui/portrait/crop_area.h"
#include "ui/portrait/photo_chooser.h"
#include "ui/portrait/picture_uploader.h"
#include "ui/portrait/portrait_window.h"
#include "ui/portrait/upload_wait.h"
#include "ui/utils/image_util.h"

namespace test {
namespace {

using ui::PortraitWindow;

// Red at the left, blue at the right.
std::string MakePicture(const std::string& path, int width, int height) {
  // The ending of the path picks the file format. Halves round down, so with a width of 1000
  // columns 0 to 499 are red. The path is handed back so that a call can stand wherever a path is
  // expected.
  const auto picture = platform::Image::Make(width, height);
  for (int i = 0; i < width * height; ++i) picture->pixels()[i] = i % width < width / 2 ? 0xFFFF0000 : 0xFF0000FF;
  EXPECT_TRUE(shared::win::SaveBitmap(picture, path, shared::win::GetImageTypeFromPath(path)));
  return path;
}

// Stands in for whoever would use the finished portrait. The callback given to the window holds
// this fixture, so the window must not call it once the test is over.
class PortraitTest : public WindowTest {
 protected:
  PortraitWindow* Show(ui::PortraitChoice choice) {
    // Replaces any use the caller has set. The path is stored before done is called, so it is
    // already there if done closes the window at once.
    choice.use = [this](const std::string& path, const ui::PortraitChoice::Done& done) {
      used_ = path;
      done(true);
    };
    ui::ShowPortraitWindow(host_->GetHandle(), std::move(choice));
    return FindOpen<PortraitWindow>();
  }
  static void Open(PortraitWindow* window, const std::string& path) {
    window->Open(path);
    // A failing ASSERT leaves only this helper: the failure is recorded, but the calling test runs
    // on.
    ASSERT_TRUE(RunUntil([&] { return IsShown(window, "box_crop"); }));
  }
  platform::ImagePtr Use(PortraitWindow* window) {
    Click(window, "btn_ok");
    // For a second window in the same test used_ still holds the first path, so it is the closing
    // of the window that ends the wait.
    EXPECT_TRUE(RunUntil([&] { return !used_.empty() && !FindOpen<PortraitWindow>(); }));
    return shared::win::LoadBitmapFromFile(used_);
  }

  const TemporaryFolder folder_;
  HostWindow* const host_ = HostWindow::Open();
  std::string used_;
};

TEST_F(PortraitTest, ThePartInTheCircleIsUsed) {
  PortraitWindow* window = Show({.most_side = 600});
  SavePicture(window->GetHandle(), "portrait_empty");
  Open(window, MakePicture(folder_ / "wide.png", 1000, 400));
  SavePicture(window->GetHandle(), "portrait_crop");
  // The square is bounded by the short side of the picture: 1000 by 400 gives 400, and a most_side
  // of 600 does not enlarge it.
  platform::ImagePtr portrait = Use(window);
  EXPECT_EQ(portrait->width(), 400);
  EXPECT_EQ(portrait->height(), 400);

  window = Show({.most_side = 320});
  // Here the largest square is 480, more than most_side allows, so the portrait is scaled down to
  // 320.
  Open(window, MakePicture(folder_ / "large.bmp", 700, 480));
  const auto* const crop = window->FindControl<ui::CropArea>("crop");
  window->FindControl("crop")->SetFocus();
  for (int i = 0; i < 40; ++i) act::Press(platform::kKeyLeft);  // it does not leave the circle
  EXPECT_EQ(crop->GetPart(), (platform::Rect{0, 0, 480, 480}));
  portrait = Use(window);
  EXPECT_EQ(portrait->width(), 320);
  // Row 160, column 10 of the portrait. Scaled back by 480 / 320 this is column 15 of the picture,
  // far to the left of column 350 where blue begins.
  EXPECT_EQ(portrait->pixels()[160 * 320 + 10] >> 16 & 0xFF, 0xFE);  // red, as JPEG keeps it
}

TEST_F(PortraitTest, PicturesThatCannotBeUsedAreRefused) {
  PortraitWindow* const window = Show({.only_jpeg = true});
  const std::string hint = TextOf(window, "formats");
  // The first is refused as a PNG where only JPEG may be used, the second for its height of 63,
  // though it is a JPEG. A refusal is told in the place of the hint.
  for (const std::string& path :
       {MakePicture(folder_ / "a.png", 100, 100), MakePicture(folder_ / "small.jpg", 300, 63)}) {
    window->Open(path);
    EXPECT_TRUE(RunUntil([&] { return TextOf(window, "formats") != hint; })) << path;
    window->Open(folder_ / "missing.jpg");  // says nothing
    EXPECT_FALSE(IsShown(window, "box_crop"));
  }
  std::string file = ReadText(MakePicture(folder_ / "full.jpg", 100, 100));
  // Growing the string appends zero bytes behind the end of the JPEG data, which decoders ignore.
  // So the picture stays whole and only the file size, 1048577 bytes, is at issue.
  file.resize((1 << 20) + 1);
  platform::WriteFile(folder_ / "full.jpg", file);
  // Calls the window directly, because the helper would wait for a crop box that does not come.
  window->Open(folder_ / "full.jpg");
  ASSERT_TRUE(FindOpen<ui::MsgBox>());
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::MsgBox>(); }));
  // One byte less, exactly 1 MiB, is accepted: the limit itself still counts as allowed.
  file.resize(1 << 20);
  platform::WriteFile(folder_ / "full.jpg", file);
  Open(window, folder_ / "full.jpg");
}

class PortraitUploadTest : public PortraitTest {
 protected:
  // Members are built before this body runs, so the services can already name their settings and
  // the account exists before the session manager starts.
  PortraitUploadTest() {
    platform::SetLoopbackCounts(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
  }
  // The base class cleans up first, while the session manager has not yet been told to stop. The
  // services are a member and outlive this method. The settings are emptied so that they do not
  // reach the next test.
  void TearDown() override {
    PortraitTest::TearDown();
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    shared::SetServiceSettings({});
  }
  // Empty as long as the cache knows no portrait for the address, which is how the tests see that
  // nothing was stored.
  std::string GetPortraitUrl() {
    std::string url, large;
    cache::GetPhotoCache()->GetPhotoInfo("anna@mail.example", &url, &large);
    return url;
  }
  // Stops before btn_ok, so that a test can place its orders first.
  PortraitWindow* Choose() {
    ui::ChooseEmailPhoto(account_);
    auto* const window = FindOpen<PortraitWindow>();
    Open(window, MakePicture(folder_ / "anna.jpg", 200, 200));
    return window;
  }

  ChannelServices services_;
  const int64_t account_ = AddAccount("anna@mail.example");
};

TEST_F(PortraitUploadTest, AnAddressGetsItsPortraitAtTheSecondTry) {
  PortraitWindow* const window = Choose();
  // The first click uses up this failure. The window stays open with its picture, so the second
  // click needs no new choice.
  services_.Order(R"({"do":"next","service":134,"body":{"code":500}})");
  Click(window, "btn_ok");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::MsgBox>(); }));
  EXPECT_EQ(GetPortraitUrl(), "");

  Click(window, "btn_ok");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<PortraitWindow>(); }));
  EXPECT_NE(GetPortraitUrl(), "");
}

TEST_F(PortraitUploadTest, WhatWasGivenUpChangesNothing) {
  PortraitWindow* const window = Choose();
  services_.Order(R"({"do":"next","service":0,"times":2,"held":true})");  // the line is slow to open
  Click(window, "btn_ok");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::UploadWaitWindow>(); }));
  SaveScreen("portrait_upload");
  Click(FindOpen<ui::UploadWaitWindow>(), "btn_cancel");
  // Cancelling leads back to the same window with its button usable again, not to a closed one.
  ASSERT_TRUE(RunUntil([&] { return window->FindControl("btn_ok")->IsEnabled(); }));
  EXPECT_EQ(FindOpen<PortraitWindow>(), window);
  EXPECT_EQ(GetPortraitUrl(), "");
  services_.Order(R"({"do":"let_go"})");
  Click(window, "btn_ok");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<PortraitWindow>(); }));
  EXPECT_EQ(services_.Count(R"("kind":"request","service":134)"), 1);  // not that of the first try
}

TEST_F(PortraitUploadTest, TheCloudAccountAndCardsGetAPictureThatEverybodyCanLoad) {
  std::string file, link;
  // The lambda writes to locals of this test, so the window must be done before they go out of
  // scope. The wait for its closing sees to that.
  ui::ChoosePhoto(host_->GetHandle(), "Anna", [&](const std::string& path, const std::string& url) {
    file = path;
    link = url;
  });
  Open(FindOpen<PortraitWindow>(), MakePicture(folder_ / "card.png", 200, 200));
  Click(FindOpen<PortraitWindow>(), "btn_ok");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<PortraitWindow>(); }));
  EXPECT_TRUE(platform::PathExists(file));
  EXPECT_THAT(link, testing::StartsWith("http"));

  ui::ChooseCloudPhoto();
  Open(FindOpen<PortraitWindow>(), folder_ / "card.png");
  // The cloud picture goes through service 152, not through 134 like the portrait of an address.
  // After the failure the avatar must still be empty.
  services_.Order(R"({"do":"next","service":152,"body":{"code":500}})");
  Click(FindOpen<PortraitWindow>(), "btn_ok");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::MsgBox>(); }));
  EXPECT_EQ(cache::GetAppCloudCache()->GetAvatarUrl(), "");
  Click(FindOpen<PortraitWindow>(), "btn_ok");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<PortraitWindow>(); }));
  EXPECT_THAT(cache::GetAppCloudCache()->GetAvatarUrl(), testing::StartsWith("http"));
}

// There the user stands with the name of his login, which may be no address of his.
TEST_F(PortraitUploadTest, AGroupThatIsNotThereYetGetsOne) {
  entity::AccountInfo other = *cache::GetAccount(account_);
  // The server settings sit behind a shared pointer, so a copied account would still share them
  // with the first one. They are copied before the login is changed.
  const auto server = std::make_shared<entity::IMAPServerConfig>(*other.config.IMAPServerConfig);
  server->user = "office@mail.example";
  other.meta.id = 0;
  other.meta.email = other.config.Email = "info@mail.example";
  other.config.IMAPServerConfig = server;
  client_.AddAccount(other);
  // Group and picture are the same in both passes and only the login differs: office@ is the user
  // of the IMAP server and succeeds, info@ is merely the address of the account and fails.
  for (const auto& [login, gets_one] : {std::pair("office@mail.example", true), {"info@mail.example", false}}) {
    const auto uploaded = client_.Expect<qx::PortraitService::PortraitsCallback>();
    qx::UploadPortrait("night@groups.example", login, ReadText(MakePicture(folder_ / "night.jpg", 200, 200)), uploaded);
    EXPECT_EQ(std::get<0>(uploaded.Wait()), gets_one) << login;
  }
}

TEST_F(PortraitUploadTest, PicturesOfATextGoOneAfterTheOther) {
  std::vector<std::string> links;
  // An empty url reports a picture that failed or was given up. links is declared first, so it
  // outlives the uploader that refers to it.
  ui::PictureUploader uploader([&](const std::string& url) { links.push_back(url.empty() ? "none" : "link"); });
  const std::string large = folder_ / "large.png", note = folder_ / "note.txt";
  platform::WriteFile(large, std::string(1 << 20, 'x'));
  platform::WriteFile(note, "text");
  const std::string first = MakePicture(folder_ / "a.PNG", 20, 20), second = MakePicture(folder_ / "b.gif", 20, 20);
  uploader.Upload(host_->GetHandle(), {note, first, large, second}, false);
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  // Four files give three calls: the note is dropped without one, while large.png, which is no
  // picture inside, reports an empty url in its turn and does not stop the one behind it.
  ASSERT_TRUE(Becomes([&] { return links.size(); }, 3));
  EXPECT_THAT(links, testing::ElementsAre("link", "none", "link"));

  // Given up: neither this answer nor the next picture comes, and what was only pasted leaves no file.
  services_.Order(R"({"do":"next","service":152,"held":true})");
  uploader.Upload(host_->GetHandle(), {first, second}, true);
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::UploadWaitWindow>(); }));
  Click(FindOpen<ui::UploadWaitWindow>(), "btn_cancel");
  // Freed only after the cancelling, so the answer comes late and must not turn into a link.
  services_.Order(R"({"do":"let_go"})");
  EXPECT_TRUE(RunUntil([&] { return !platform::PathExists(first) && !platform::PathExists(second); }));
  EXPECT_THAT(links, testing::ElementsAre("link", "none", "link", "none"));
}

}  // namespace
}  // namespace test
