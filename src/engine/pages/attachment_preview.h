#pragma once

#include <cstdint>
#include <string>

#include "platform/window/events.h"

namespace entity {
struct MailAttachment;
}

namespace qx {

// Where the copy lies that another program opens: a folder of its own among those that are shown, so that the file can
// keep its name. "" without a record or path.
std::string MakeAttachmentPreviewPath(int64_t account, const entity::MailAttachment* attachment);
std::string MakeVirtualPartPreviewPath(int64_t account, int64_t part_id, const std::string& source_path);

}  // namespace qx

namespace qx::win {

// Opens a file with the desktop's program for it, on the worker pool; never one that would run: the user is told, and
// may save it instead. copy_first: opens the copy at temp_path.
void PreviewAttachmentOnWorkerPool(platform::WindowId owner, int64_t account, const std::string& source_path,
                                   const std::string& temp_path, bool copy_first, bool read_only);

}  // namespace qx::win
