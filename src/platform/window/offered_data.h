#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/window/events.h"
#include "platform/window/image.h"

class QMimeData;

namespace platform {

enum class DataFormat { kText, kHtml, kFiles, kImage };

// What the clipboard or a drag offers, fetched from its owner when asked. Valid during the event.
//
// All of it is foreign: file lists may name anything.
class OfferedData {
 public:
  explicit OfferedData(const QMimeData* data);  // inside `platform` only
  bool Has(DataFormat format) const;
  std::string GetText() const;
  std::string GetHtml() const;
  std::vector<std::string> GetFiles() const;  // local ones that exist
  ImagePtr GetImage() const;                  // null

 private:
  struct Source;
  std::shared_ptr<const Source> source_;
};

struct DataObject {
  std::string text, html;
  std::vector<std::string> files;
  ImagePtr image;
};

std::unique_ptr<QMimeData> ToMimeData(const DataObject& data);  // inside `platform` only

OfferedData GetClipboard();
void SetClipboard(const DataObject& data);
void SetCopyListener(std::function<void()> copied);  // hears of all that comes onto it from here, also from pages

// Until the button is released; tasks and windows go on. Copies only. Nothing when it is released already.
DropEffect DragData(WindowId source, const DataObject& data, const ImagePtr& picture, Point hot_spot);

}  // namespace platform
