#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace xqp {

// Puts a picture where everybody can load it: those of signatures, and of the cloud account. Any thread with a runner,
// which hears the answer once.
using UploadPictureCallback = std::function<void(bool success, const std::string& url)>;
void UploadPicture(const std::string& path, UploadPictureCallback callback);

}  // namespace xqp
