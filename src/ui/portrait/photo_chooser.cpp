/*
 * Opens the portrait window for each kind of portrait and hands it a `use` function that says what
 * becomes of the cropped JPEG file. For the Choose functions it uploads the file over the portrait
 * window, passes the new URL on and then calls done: true closes that window, false keeps it for
 * another try. PickPhoto does without the upload, UploadPhoto without the window. Both upload
 * helpers let the answer and the user's cancel race, and UploadWait decides which of them counts.
 * The functions at the end pick and check the source file for the portrait window.
 */
#include "ui/portrait/photo_chooser.h"

#include <optional>
#include <utility>

#include "engine/people/portrait_service.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "model/cache/photo_cache.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/ascii.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/channel/session_manager.h"
#include "protocol/services/picture_upload.h"
#include "ui/base/windows_manager.h"
#include "ui/msgbox/msg_box.h"
#include "ui/portrait/portrait_window.h"
#include "ui/portrait/upload_wait.h"
#include "ui/utils/file_dialogs.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

// A file of exactly 1048576 bytes passes CheckPictureSize, one byte more does not. UploadPortrait
// reads with the same limit.
constexpr int64_t kMostBytes = 1 << 20;

void ShowPhotoErrorBox(WindowId owner, const char* text_id) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetIconType(MsgBox::kIconWrong);
  box->SetButtonTexts("STRID_OK", "", "");
  box->ShowModal(owner);
}

// The chooser waits for the upload, and stays when that fails.
WindowId GetChooser() {
  // Looked up when `use` runs, since the portrait window does not exist yet when the callbacks are
  // built. Without one the main window is the owner.
  const auto* const window = WindowsManager::GetInstance()->FindWindow<PortraitWindow>(PortraitWindow::kName);
  return window ? window->GetHandle() : GetMainWindowHWND();
}

// Both answer "" when it has failed, which the user knows, or was given up; nobody is told once the owner has gone.
using Uploaded = std::function<void(const std::string& url)>;

// The answer callback holds `wait` and so keeps it alive while the upload may still answer. Finish
// is true at most once, so `done` runs at most once too: from the wait when the user cancels
// first, from the callback when the answer is first.
void UploadPicture(WindowId owner, const std::string& path, const Uploaded& done) {
  const auto wait = UploadWait::Start(owner, UploadWaitWindow::kPortrait, path, [done] { done(""); });
  xqp::UploadPicture(path, [=](bool uploaded, const std::string& url) {
    if (!wait->Finish()) return;
    if (!uploaded) ShowPhotoErrorBox(owner, "STRID_PHOTO_UPLOAD_FAIL");
    done(url);
  });
}

void UploadPortrait(WindowId owner, const std::string& path, const std::string& address, const std::string& login,
                    const Uploaded& done) {
  // The wait needs a way to cancel before the upload exists, so it shares a function that is still
  // empty and is filled below. Start merely arms a timer, so the function is set by the time a
  // cancel can run it.
  const auto give_up = std::make_shared<std::function<void()>>();
  const auto wait = UploadWait::Start(owner, UploadWaitWindow::kPortrait, path, [=] {
    (*give_up)();
    done("");
  });
  std::string picture = platform::ReadFile(path, kMostBytes).value_or("");
  *give_up = qx::UploadPortrait(address, login, std::move(picture),
                                [=](bool ok, const std::vector<qx::PhotoUpdate>& portraits) {
                                  // After a cancel, or once the owner has gone, a late answer
                                  // shows no box and leaves the cache alone.
                                  if (!wait->Finish()) return;
                                  // An ok answer with an empty list counts as failed, as does a
                                  // first portrait without a URL. The cache gets the whole list,
                                  // and before the caller hears of the first URL.
                                  const std::string url = ok && !portraits.empty() ? portraits.front().url : "";
                                  if (url.empty()) {
                                    ShowPhotoErrorBox(owner, "STRID_PHOTO_UPLOAD_FAIL");
                                  } else {
                                    cache::GetPhotoCache()->UpdateContactPhotos(portraits);
                                  }
                                  done(url);
                                });
}

void UseCloudPhoto(const std::string& url) {
  cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  // The order matters: the old files are found by the old URL, so they go before the field is
  // overwritten. The sync follows the new value, and observers are told last, when the profile
  // already holds it.
  cache::GetPhotoCache()->RemovePhotoFiles(cache::PhotoCache::kCloudFiles, cloud->GetAvatarUrl());
  cloud->SetProfileField(cache::AppCloudCache::kAvatarUrl, url);
  qx::GetServices().cloud->SyncSettings();
  cache::GetPhotoCache()->EnsureCloudPhoto(url);
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudDataChanged);
}

}  // namespace

bool HasPortraitUpload() {
  return xqp::HasChannelServices();
}

void ChooseCloudPhoto() {
  ShowPortraitWindow(GetMainWindowHWND(), {.name = cache::GetAppCloudCache()->GetProfile().nickname,
                                           .use = [](const std::string& path, const PortraitChoice::Done& done) {
                                             UploadPicture(GetChooser(), path, [done](const std::string& url) {
                                               // Changed before done(true) closes the window. A
                                               // failed or cancelled upload leaves the old photo in
                                               // place.
                                               if (!url.empty()) UseCloudPhoto(url);
                                               done(!url.empty());
                                             });
                                           }});
}

void ChoosePhoto(WindowId owner, const std::string& name, PhotoCallback chosen) {
  ShowPortraitWindow(
      owner,
      {.name = name, .use = [chosen = std::move(chosen)](const std::string& path, const PortraitChoice::Done& done) {
         // `chosen` is copied into this callback, not moved, because `use` runs again when the
         // user retries after a failed upload.
         UploadPicture(GetChooser(), path, [=](const std::string& url) {
           if (!url.empty()) chosen(path, url);
           done(!url.empty());
         });
       }});
}

void ChooseEmailPhoto(int64_t account) {
  // Counted even when the account turns out to be gone, in which case no window opens.
  qx::Statistics::IncreaseCount("op_portrait_setting_click_photo");
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info) return;
  const std::string address = info->meta.email;
  ShowPortraitWindow(GetMainWindowHWND(),
                     {.only_jpeg = true,
                      .name = info->meta.name.empty() ? address : info->meta.name,
                      .address = address,
                      .use = [address](const std::string& path, const PortraitChoice::Done& done) {
                        UploadPortrait(GetChooser(), path, address, "", [done](const std::string& url) {
                          if (!url.empty()) qx::Statistics::IncreaseCount("stat_portrait_setting_upload_success");
                          done(!url.empty());
                        });
                      }});
}

void ChooseGroupPhoto(WindowId owner, const std::string& address) {
  const auto group = cache::GetMailQunCache()->GetQunInfo(address);
  // A group that is not in the cache shows its address as its name; the upload goes by the address
  // either way.
  ShowPortraitWindow(owner, {.only_jpeg = true,
                             .name = group ? group->Name : address,
                             .address = address,
                             .use = [address](const std::string& path, const PortraitChoice::Done& done) {
                               UploadPortrait(GetChooser(), path, address, "",
                                              [done](const std::string& url) { done(!url.empty()); });
                             }});
}

void PickPhoto(WindowId owner, const std::string& name, int most_side,
               std::function<void(const std::string& path)> picked) {
  ShowPortraitWindow(owner,
                     {.only_jpeg = true,
                      .most_side = most_side,
                      .name = name,
                      .use = [picked = std::move(picked)](const std::string& path, const PortraitChoice::Done& done) {
                        // There is no upload to wait for, so the window may close at once. The
                        // file stays with whoever gets the path.
                        picked(path);
                        done(true);
                      }});
}

void UploadPhoto(WindowId owner, const std::string& path, const std::string& address, const std::string& login,
                 std::function<void(const std::string& url)> uploaded) {
  // The file is already made, so the wait and the error box lie over `owner` instead of a portrait
  // window.
  UploadPortrait(owner, path, address, login, std::move(uploaded));
}

// The file.

std::string ChoosePictureFile(WindowId owner, bool only_jpeg) {
  const shared::win::FileFilters filters = {
      only_jpeg ? std::pair("图片文件(*.jpg)", "*.jpg")
                : std::pair("图片文件(*.bmp,*.jpg,*.jpeg,*png)", "*.bmp;*.jpeg;*.jpg;*.png")};
  const std::vector<std::string> chosen = shared::win::ShowOpenFileDialog(owner, "选择图片", filters);
  return chosen.empty() ? "" : chosen.front();
}

bool IsPictureForPortraits(const std::string& path, bool only_jpeg) {
  // Lower case first, so that "A.JPG" passes. Dropped files come here without having met the
  // dialog's filter.
  const std::string ending = platform::ToLowerAscii(platform::ExtensionOf(path));
  if (ending == ".jpg" || ending == ".jpeg") return true;
  return !only_jpeg && (ending == ".png" || ending == ".bmp");
}

bool CheckPictureSize(WindowId owner, const std::string& path) {
  const std::optional<platform::FileInfo> file = platform::GetFileInfo(path);
  // A missing file, a folder and an empty file are refused without a word; the box is for files
  // above the limit.
  if (!file || file->folder || file->size == 0) return false;
  if (file->size > kMostBytes) ShowPhotoErrorBox(owner, "STRID_PHOTO_LARGE_LIMIT");
  return file->size <= kMostBytes;
}

}  // namespace ui
