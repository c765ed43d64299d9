#pragma once

#include <stdio.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <vector>

namespace bench {

struct Times {
  double ours = 0, other = 0;
};

inline double Median(std::vector<double> values) {
  std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
  return values[values.size() / 2];
}

// Seconds that each takes: the median of many rounds. They take turns, so that a busy machine slows both.
inline Times Compare(int rounds, const std::function<void()>& ours, const std::function<void()>& other) {
  const auto measure = [](const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  std::vector<double> first, second;
  for (int i = 0; i < rounds; ++i) {
    first.push_back(measure(ours));
    second.push_back(measure(other));
  }
  return {Median(first), Median(second)};
}

// The closing line. `scale` and `unit`: for the figures.
inline void Report(const char* name, double goal, const Times& times, double scale, const char* unit) {
  printf("%s: ratio %.2f (goal at most %.1f); ours %.1f %s, compared with %.1f %s\n", name, times.ours / times.other,
         goal, times.ours * scale, unit, times.other * scale, unit);
}

}  // namespace bench
