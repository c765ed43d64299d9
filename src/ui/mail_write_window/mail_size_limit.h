#pragma once

#include <cstdint>
#include <string>

// How large a mail may be for the server that sends it. Where the server names its limit, that holds from the first
// mail on; else the user decides, for nobody but the server knows.
namespace ui {

bool NamesSizeLimit(int64_t account);                  // its server has said so
bool IsOverSizeLimit(int64_t account, int64_t bytes);  // of all files, which grow on their way
int GetSizeLimitInMegabytes(int64_t account);
std::string DescribeSizeLimit(int64_t account);  // for the question

}  // namespace ui
