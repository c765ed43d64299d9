/*
 * Carries text, HTML, file lists and pictures between this program and others, over the clipboard
 * and by drag and drop. Reading goes through OfferedData, which keeps a weak pointer to Qt's data
 * and asks it anew on each call, so an offer that has gone reads as empty. Writing goes through
 * ToMimeData, whose result SetClipboard and DragData hand over to Qt.
 */
#include "platform/window/offered_data.h"

#include "platform/files/files.h"
#include "platform/window/native_window.h"
#include "platform/window/qt_canvas.h"
#include "platform/window/qt_loop.h"

namespace platform {
namespace {

// In the order in which GetImage tries them: the first that decodes wins, so PNG is preferred to
// JPEG when both are offered.
constexpr const char* kImageTypes[] = {"image/png", "image/bmp", "image/jpeg", "image/webp", "image/gif"};

}  // namespace

// The clipboard may change hands before the event has ended.
struct OfferedData::Source {
  QPointer<QMimeData> data;
};

OfferedData::OfferedData(const QMimeData* data)
    : source_(std::make_shared<Source>(QPointer<QMimeData>(const_cast<QMimeData*>(data)))) {}

bool OfferedData::Has(DataFormat format) const {
  const QMimeData* data = source_->data;
  if (!data) return false;
  switch (format) {
    case DataFormat::kText:
      return data->hasFormat(QStringLiteral("text/plain"));  // hasText also counts files
    case DataFormat::kHtml:
      return data->hasHtml();
    case DataFormat::kFiles:
      return data->hasUrls();
    case DataFormat::kImage:
      // hasImage covers Qt's own picture data, the list covers programs that offer just encoded
      // bytes. True is no promise: GetImage still returns null when nothing decodes.
      return data->hasImage() ||
             std::ranges::any_of(kImageTypes, [&](const char* type) { return data->hasFormat(QLatin1String(type)); });
  }
  return false;
}

std::string OfferedData::GetText() const {
  return Has(DataFormat::kText) ? source_->data->text().toStdString() : "";
}

std::string OfferedData::GetHtml() const {
  return Has(DataFormat::kHtml) ? source_->data->html().toStdString() : "";
}

std::vector<std::string> OfferedData::GetFiles() const {
  std::vector<std::string> result;
  if (!Has(DataFormat::kFiles)) return result;
  for (const QUrl& url : source_->data->urls()) {
    // Web links come as URLs too, but name no file here.
    if (!url.isLocalFile()) continue;
    // Names need not be UTF-8, so the path is taken as bytes.
    std::string path = QByteArray::fromPercentEncoding(url.path(QUrl::FullyEncoded).toLatin1()).toStdString();
    if (PathExists(path)) result.push_back(std::move(path));
  }
  return result;
}

ImagePtr OfferedData::GetImage() const {
  const QMimeData* data = source_->data;
  if (!data) return nullptr;
  // Encoded by the other program, and decoded with our limit instead of Qt's.
  for (const char* type : kImageTypes) {
    // Empty for a type that is not offered. One that does not decode is passed over as well, and
    // of an animation only the first frame is taken.
    const QByteArray encoded = data->data(QLatin1String(type));
    if (encoded.isEmpty()) continue;
    const Animation image = DecodeImage({encoded.constData(), size_t(encoded.size())});
    if (!image.frames.empty()) return image.frames[0];
  }
  // Our own.
  return FromQImage(qvariant_cast<QImage>(data->imageData()));
}

std::unique_ptr<QMimeData> ToMimeData(const DataObject& data) {
  auto result = std::make_unique<QMimeData>();
  if (!data.text.empty()) result->setText(QString::fromStdString(data.text));
  if (!data.html.empty()) result->setHtml(QString::fromStdString(data.html));
  QList<QUrl> urls;
  for (const std::string& file : data.files) {
    urls.push_back(QUrl::fromEncoded("file://" + QByteArray::fromStdString(file).toPercentEncoding("/")));
  }
  if (!urls.isEmpty()) result->setUrls(urls);
  if (data.image) result->setImageData(ToQImage(*data.image));
  return result;
}

OfferedData GetClipboard() {
  return OfferedData(QGuiApplication::clipboard()->mimeData());
}

void SetClipboard(const DataObject& data) {
  // Qt takes ownership, hence the release.
  QGuiApplication::clipboard()->setMimeData(ToMimeData(data).release());
}

void SetCopyListener(std::function<void()> copied) {
  QClipboard* const clipboard = QGuiApplication::clipboard();
  // Each call adds a listener that stays as long as the clipboard. The signal also comes for
  // copies made by other programs; ownsClipboard leaves those out.
  QObject::connect(clipboard, &QClipboard::dataChanged, clipboard, [clipboard, copied = std::move(copied)] {
    if (clipboard->ownsClipboard()) copied();
  });
}

DropEffect DragData(WindowId source, const DataObject& data, const ImagePtr& picture, Point hot_spot) {
  NativeWindow* window = NativeWindow::Get(source);
  QtLoop* loop = QtLoop::Get();
  if (!window || !loop) return DropEffect::kNone;
  // Whoever wrote the files first may come late. Qt would carry them about until the next click, and drop them there.
  if (QGuiApplication::mouseButtons() == Qt::NoButton) return DropEffect::kNone;
  window->EndHeldButton();  // the drag gets the release
  // The client may destroy its window in OnCaptureLost, so the pointer is looked up again by its
  // id.
  window = NativeWindow::Get(source);
  if (!window) return DropEffect::kNone;
  auto* drag = new QDrag(window);
  drag->setMimeData(ToMimeData(data).release());
  if (picture) {
    drag->setPixmap(QPixmap::fromImage(ToQImage(*picture)));
    drag->setHotSpot({hot_spot.x, hot_spot.y});
  }
  // A drag that was called off or refused does not return CopyAction, so it ends as kNone.
  return loop->RunDrag(drag, Qt::CopyAction) == Qt::CopyAction ? DropEffect::kCopy : DropEffect::kNone;
}

}  // namespace platform
