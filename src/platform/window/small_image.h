#pragma once

#include <cstdint>
#include <string_view>

#include "platform/base/task.h"
#include "platform/window/image.h"

namespace platform {

// The first frame of what DecodeImage reads, made smaller while it is read, so that no side is longer than `edge`: a
// file of a few kilobytes may have millions of points. Null: it cannot be decoded, or has more than that. Any thread.
ImagePtr DecodeSmallImage(std::string_view data, int edge, int64_t most_pixels = 50'000'000);

// Runs it on the worker pool, two at a time: strangers send any number of pictures, and some kinds are decoded whole.
void PostPictureTask(Task task);

}  // namespace platform
