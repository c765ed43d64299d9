#pragma once

#include <string>

namespace ui {

// As the signature stands in a mail of today: its "$date$" is the day.
std::string FillSignature(std::string html);

}  // namespace ui
