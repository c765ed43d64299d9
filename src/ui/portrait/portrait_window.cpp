/*
 * Shows a dialog in which a picture is opened, cropped and handed on as a square JPEG file. A path
 * from the file dialog or a drop goes to Open, which loads it on the file thread; DidOpen gives
 * the crop area a copy that may be smaller and keeps the full picture in picture_. Changes of the
 * crop come back through ShowPart to the slider and the previews. Use maps the part onto the full
 * picture, has it written on the file thread and passes the path to choice_.use, whose answer
 * closes the window or frees it again.
 */
#include "ui/portrait/portrait_window.h"

#include <algorithm>
#include <utility>

#include "platform/files/files.h"
#include "platform/window/offered_data.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "ui/base/clipboard_util.h"
#include "ui/framework/progress.h"
#include "ui/framework/string_util.h"
#include "ui/portrait/crop_area.h"
#include "ui/portrait/photo_chooser.h"
#include "ui/utils/image_util.h"
#include "ui/utils/photo_helper.h"

namespace ui {
namespace {

// For the shorter side: 64 x 500 passes, 63 x 500 does not.
constexpr int kLeastSide = 64;
constexpr int kMostShownSide = 1600;  // a larger picture would be slow to move
constexpr int kSliderSteps = 100;
constexpr const char* kPreviews[] = {"preview_84", "preview_40", "preview_32", "preview_24"};

platform::ImagePtr MakeShownPicture(const platform::ImagePtr& picture) {
  // Null counts as 0 and so comes back as null. 3200 x 1200 becomes 1600 x 600; a picture of up to
  // 1600 is returned itself, not copied.
  const int longer = picture ? std::max(picture->width(), picture->height()) : 0;
  if (longer <= kMostShownSide) return picture;
  const auto shrink = [longer](int side) {
    // Without the 1, a very thin picture would lose a side: 1 * 1600 / 5000 is 0.
    return std::max(1, static_cast<int>(int64_t{side} * kMostShownSide / longer));
  };
  return platform::ScaleImage(picture, {0, 0, picture->width(), picture->height()},
                              {shrink(picture->width()), shrink(picture->height())});
}

// "": it could not be written.
std::string WritePortrait(const platform::ImagePtr& picture, const Rect& part, int most_side) {
  // Shrinks but does not enlarge: with most_side 600, a part 900 wide gives 600 and one 200 wide
  // stays 200.
  const int side = std::min(part.width(), most_side);
  const std::string folder = shared::GetPath(shared::paths::DIR_TMP);
  const platform::ImagePtr portrait = platform::ScaleImage(picture, part, {side, side});
  if (!portrait || !platform::CreateFolder(folder)) return "";
  const std::string path = platform::CreateTemporaryFile(folder, "portrait", ".jpg");
  return !path.empty() && shared::win::SaveBitmap(portrait, path, shared::win::ImageFileType::kJpeg) ? path : "";
}

}  // namespace

PortraitWindow::PortraitWindow(PortraitChoice choice)
    : DialogWindow(kName, "photo_window", "portrait_window.xml"), choice_(std::move(choice)) {}

PortraitWindow::~PortraitWindow() = default;

Control* PortraitWindow::CreateControl(const std::string& element) {
  if (element == "CropArea") return new CropArea;
  return element == "RoundPreview" ? new RoundPreview : nullptr;
}

void PortraitWindow::InitWindow() {
  constexpr int kDiscOf84 = 4;
  crop_ = FindControl<CropArea>("crop");
  crop_->SetChangedCallback([this] { ShowPart(); });
  auto* const zoom = FindControl<Slider>("zoom");
  for (const EventType type : {kEventMouseMove, kEventValueChange}) {
    zoom->AttachEvent(type, [this, zoom](const EventArgs& args) {
      // A mouse move counts while the slider has the mouse focus, so that merely passing over it
      // leaves the zoom alone.
      if (args.type == kEventValueChange || zoom->IsMouseFocused()) {
        // Maps 0..100 to 1..4: a value of 50 gives 1 + 50 * 3 / 100 = 2.5. ShowPart holds the
        // inverse, and both must change together.
        crop_->SetZoom(1 + zoom->GetValue() * (CropArea::kMostZoom - 1) / kSliderSteps);
      }
      return true;
    });
  }
  present_ = std::make_unique<PhotoHelper>(FindControl("portrait"), kDiscOf84, "../cloud_profile/photo84x84.svg");
  present_->Load(choice_.name, choice_.address);
  ShowFault(nullptr);
  SetAcceptsDrops(true);
  FindControl("box_drop")->AttachEvent(kEventDrop, [this](const EventArgs& args) {
    const auto* const data = reinterpret_cast<const platform::OfferedData*>(args.lparam);
    std::vector<std::string> files;
    // Of several dropped files the first is taken.
    if (data && GetDroppedFiles(*data, &files)) Open(files.front());
    return true;
  });
  FindControl("btn_choose")->SetFocus();
}

void PortraitWindow::OnClick(const std::string& name) {
  if (name == "btn_choose" || name == "btn_other") ChooseFile();
  if (name == "btn_ok") Use();
  if (name == "btn_cancel") Close();
}

bool PortraitWindow::OnKey(const platform::KeyEvent& event) {
  // Return on a focused button is left to that button. Elsewhere it means OK once a picture is
  // open, and the repeats of a held key are swallowed so that they don't start Use again.
  const bool on_button = dynamic_cast<const Button*>(GetFocusControl());
  if (!event.down || event.key != platform::kKeyReturn || on_button || !picture_) return DialogWindow::OnKey(event);
  if (!event.repeated) Use();
  return true;
}

void PortraitWindow::ChooseFile() {
  // Bound before the dialog opens, while `this` surely lives; if the window goes meanwhile, the
  // call does nothing.
  auto go_on = ToWeakCallback([this](const std::string& path) { Open(path); });
  // The dialog waits in a loop of its own, in which this window may go.
  if (const std::string path = ChoosePictureFile(GetHandle(), choice_.only_jpeg); !path.empty()) go_on(path);
}

void PortraitWindow::Open(const std::string& path) {
  if (!IsPictureForPortraits(path, choice_.only_jpeg)) return ShowFault("这种图片用不了，请换一张");
  if (!CheckPictureSize(GetHandle(), path)) return;
  using Pictures = std::pair<platform::ImagePtr, platform::ImagePtr>;
  // Loading and shrinking can take long, so both happen off the UI thread. The weak callback drops
  // the result if the window has closed by then.
  shared::PostTaskForResult(
      shared::QX_FILE,
      [path] {
        const platform::ImagePtr picture = shared::win::LoadHBitmapFromFile(path);
        return Pictures(picture, MakeShownPicture(picture));
      },
      ToWeakCallback([this](const Pictures& pictures) { DidOpen(pictures.first, pictures.second); }));
}

void PortraitWindow::DidOpen(const platform::ImagePtr& picture, const platform::ImagePtr& shown) {
  // Both refusals come before picture_ is touched, so an earlier picture stays open and usable.
  if (!picture || !shown) return ShowFault("图片打不开，请换一张");
  if (std::min(picture->width(), picture->height()) < kLeastSide) return ShowFault("图片太小，请换一张");
  ShowFault(nullptr);
  picture_ = picture;
  FindControl("box_empty")->SetVisible(false);
  FindControl("box_crop")->SetVisible(true);
  FindControl("btn_other")->SetVisible(true);
  FindControl("btn_ok")->SetEnabled(true);
  // Lays out the boxes that have just been shown, so that the crop area has its place before it
  // gets the picture.
  PlaceNow();
  crop_->SetPicture(shown);
  FindControl("btn_ok")->SetFocus();
}

void PortraitWindow::ShowFault(const char* text) {
  // Both labels get the fault in the error colour; null puts each one's own hint back.
  auto* const formats = FindControl<Label>("formats");
  const char* const hint = choice_.only_jpeg ? "JPG，不超过 1 MB" : "JPG、PNG 或 BMP，不超过 1 MB";
  formats->SetText(text ? text : hint);
  formats->SetStateTextColor(kStateNormal, text ? "error" : "summary");
  auto* const fault = FindControl<Label>("crop_fault");
  fault->SetText(text ? text : "拖动图片，滚动滚轮缩放");
  fault->SetStateTextColor(kStateNormal, text ? "error" : "summary");
}

void PortraitWindow::ShowPart() {
  // The crop area may change the zoom by itself, so the slider follows it: 2.5 gives 1.5 * 100 / 3
  // = 50.
  FindControl<Slider>("zoom")->SetValue((crop_->GetZoom() - 1) * kSliderSteps / (CropArea::kMostZoom - 1));
  for (const char* name : kPreviews) FindControl<RoundPreview>(name)->SetPicture(crop_->GetPicture(), crop_->GetPart());
}

void PortraitWindow::Use() {
  // The state of the OK button doubles as the busy flag, which also stops a Return that arrives
  // through OnKey.
  if (!picture_ || !FindControl("btn_ok")->IsEnabled()) return;
  SetBusy(true);
  // In the picture itself, of which a smaller one may be shown.
  const double scale = double(picture_->width()) / crop_->GetPicture()->width();
  const Rect shown = crop_->GetPart();
  const int least = std::min(picture_->width(), picture_->height());
  // With a picture of 3200 x 1200 shown as 1600 x 600, scale is 2: a part 600 wide at left 500
  // becomes 1200 wide at left 1000. The side is limited first, then left and top by it, so that
  // rounding cannot push the square over an edge.
  const int side = std::min(static_cast<int>(shown.width() * scale), least);
  const int left = std::min(static_cast<int>(shown.left * scale), picture_->width() - side);
  const int top = std::min(static_cast<int>(shown.top * scale), picture_->height() - side);
  shared::PostTaskForResult(
      shared::QX_FILE,
      [picture = picture_, part = Rect{left, top, left + side, top + side}, most = choice_.most_side] {
        return WritePortrait(picture, part, most);
      },
      ToWeakCallback([this](const std::string& path) {
        if (path.empty()) {
          SetBusy(false);
          return ShowFault("图片没有保存，请检查磁盘空间");
        }
        // The answer may come after the user has closed the window, hence the weak callback. On
        // false the picture and crop are still there for another try.
        choice_.use(path, ToWeakCallback([this](bool done) { done ? Close() : SetBusy(false); }));
      }));
}

void PortraitWindow::SetBusy(bool busy) {
  // The cancel button is left out, so the user can still leave while the file is written or
  // uploaded.
  for (const char* name : {"btn_ok", "btn_other", "box_crop"}) FindControl(name)->SetEnabled(!busy);
}

void ShowPortraitWindow(WindowId owner, PortraitChoice choice) {
  // One such window at a time: if it is open already it comes to the front, and the new `choice`
  // is dropped without its `use` being called.
  if (DialogWindow::ActivateOpen(PortraitWindow::kName)) return;
  auto* const window = new PortraitWindow(std::move(choice));
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace ui
