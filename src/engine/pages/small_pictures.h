#pragma once

#include <string>

#include "platform/web/scheme_request.h"

namespace qx {

// Answers with a picture file made so small that no side is longer than `edge`. A mail may have hundreds of them, each
// with millions of points: two are read at a time, the others wait. Any thread.
void AnswerSmallPicture(const platform::web::SchemeRequestPtr& request, const std::string& path, int edge);

}  // namespace qx
