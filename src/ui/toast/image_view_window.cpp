/*
 * Shows a picture file, such as a contact's photo, in a window of its own. ShowContactPhoto turns
 * an address into a file path through the photo cache, ShowImageFile checks that file and finds or
 * creates the window, and SetImage loads the picture and scales it. A window that is open already
 * only gets the new picture and comes to the front.
 */
#include "ui/toast/image_view_window.h"

#include <algorithm>

#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "ui/base/window_util.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/box.h"

namespace ui {

ImageViewWindow::ImageViewWindow() {
  SetWindowId(kWindowId);
}

void ImageViewWindow::InitWindow() {
  FindControl("btn_known")->AttachClick([this](const EventArgs&) {
    Close(1);
    return true;
  });
  // Least and greatest size are the same, so the window cannot be resized.
  platform::SetSizeLimits(GetHandle(), GetInitSize(), GetInitSize());
}

// As large as its frame allows, in its own proportions.
void ImageViewWindow::SetImage(const std::string& path) {
  Control* const picture = FindControl("background");
  picture->SetBkImage(path);
  const ImageInfoPtr image = GetImageInfo({.dpi = GetDpi(), .path = path});
  if (!image) return;
  const int frame = picture->GetParent()->GetFixedHeight(true), longer = std::max(image->width, image->height);
  // The longer side fills the frame: with a frame of 400, an image of 800 by 600 becomes 400 by
  // 300. The product is made in 64 bits so that it cannot overflow, and a very thin image keeps a
  // side of at least 1.
  picture->SetFixedWidth(std::max(int64_t{frame} * image->width / longer, int64_t{1}));
  picture->SetFixedHeight(std::max(int64_t{frame} * image->height / longer, int64_t{1}));
}

bool ImageViewWindow::OnKey(const platform::KeyEvent& event) {
  return OnShortcut(event) || WindowEx::OnKey(event);
}

bool ShowImageFile(const std::string& path) {
  const std::optional<platform::FileInfo> file = platform::GetFileInfo(path);
  if (!file || file->folder) return false;
  if (file->size == 0) {  // of a download that failed; it would keep the picture from being fetched again
    platform::DeletePath(path, false);
    return false;
  }
  if (auto* open = WindowsManager::GetInstance()->FindWindow<ImageViewWindow>(ImageViewWindow::kWindowId)) {
    open->SetImage(path);
    open->ActivateWindow();
    return true;
  }
  auto* const window = new ImageViewWindow;
  if (!window->Create({.rect = CalcPopupAnchor(0), .title = "头像"})) return false;
  window->SetImage(path);
  window->CenterWindow();
  window->ShowWindow();
  return true;
}

bool ShowContactPhoto(const std::string& address) {
  const cache::PhotoCache* const photos = cache::GetPhotoCache();
  std::string url, file;
  if (photos) photos->GetPhotoInfo(address, &url, &file);
  // Only the cache fills url, so photos is not null here.
  if (!url.empty()) return ShowImageFile(photos->GetPhotoPath(url, cache::PhotoCache::kAvatar, 0));
  LOG(WARNING) << "Image url empty: email=" << address;
  return false;
}

}  // namespace ui
