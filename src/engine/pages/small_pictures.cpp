/*
 * Shrinks a picture file to a PNG in a picture task; a file that cannot be read, is suspect or
 * does not decode ends as not found.
 */
#include "engine/pages/small_pictures.h"

#include "entity/reading_number.h"
#include "platform/files/files.h"
#include "platform/system/crash_mark.h"
#include "platform/window/small_image.h"

namespace qx {
namespace {

std::string MakeSmallPicture(const std::string& path, int edge) {
  constexpr int64_t kLongestFile = 64 << 20;
  const std::string data = platform::ReadFile(path, kLongestFile).value_or("");
  const uint64_t number = entity::GetReadingNumber(data);
  if (platform::CrashMark::IsSuspect(number)) return {};
  // Suspects are turned away before the mark is set for the same number; the mark lives until
  // decoding and encoding are done.
  const platform::CrashMark mark(number);
  const platform::ImagePtr small = platform::DecodeSmallImage(data, edge);
  return small ? platform::EncodeImage(*small, platform::ImageType::kPng) : "";
}

}  // namespace

void AnswerSmallPicture(const platform::web::SchemeRequestPtr& request, const std::string& path, int edge) {
  platform::PostPictureTask([request, path, edge] {
    if (request->cancelled()) return;
    std::string picture = MakeSmallPicture(path, edge);
    picture.empty() ? request->NotFound() : request->Answer("image/png", std::move(picture));
  });
}

}  // namespace qx
