#pragma once

#include <string_view>

namespace ui {

std::string_view GetAttachmentIcon(std::string_view path);  // an image of "attachment_notification_window"

}  // namespace ui
