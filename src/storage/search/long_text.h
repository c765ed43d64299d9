#pragma once

#include <string>

namespace storage {

// Of a long text its beginning, its end, and all between that is written in a language. Logs and tables of numbers hold
// millions of words that stand there once: they would make the index larger than all letters, and nobody looks for
// them.
std::string LeaveOutNumbers(std::string text);

}  // namespace storage
