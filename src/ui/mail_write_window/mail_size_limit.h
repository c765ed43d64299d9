#pragma once

#include <cstdint>
#include <string>

// How large a mail may be for the server that sends it. Beyond that the user decides: nobody but the server knows.
namespace ui {

bool IsOverSizeLimit(int64_t account, int64_t bytes);  // of all files
std::string DescribeSizeLimit(int64_t account);        // for the question

}  // namespace ui
