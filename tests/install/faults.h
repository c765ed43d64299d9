#pragma once

#include <functional>

namespace installer {

// What may happen to a program between two changes of files.
enum class Fault { kNone, kKilled, kDiskFull, kDiskFullForAMoment };

// Runs in a process of its own, which meets the fault at this change, the first being 1; a full disk stays full.
// Its answer, or kEnded.
constexpr int kEnded = 99;
int RunWithFault(Fault fault, int step, const std::function<int()>& work);

}  // namespace installer
