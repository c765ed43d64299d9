#pragma once

#include <stdio.h>
#include <stdlib.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <string_view>
#include <vector>

namespace bench {

struct Times {
  double ours = 0, other = 0;
};

// Without what it was to measure, a measurement ends.
inline void Expect(bool right, std::string_view what) {
  if (right) return;
  fprintf(stderr, "%.*s failed\n", static_cast<int>(what.size()), what.data());
  exit(1);
}

inline double Median(std::vector<double> values) {
  std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
  return values[values.size() / 2];
}

inline double Measure(const std::function<void()>& work) {  // seconds
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Seconds that each takes: the median of many rounds. They take turns, so that a busy machine slows both.
inline Times Compare(int rounds, const std::function<void()>& ours, const std::function<void()>& other) {
  std::vector<double> first, second;
  for (int i = 0; i < rounds; ++i) {
    first.push_back(Measure(ours));
    second.push_back(Measure(other));
  }
  return {Median(first), Median(second)};
}

// The closing line. `scale` and `unit`: for the figures.
inline void Report(const char* name, double goal, const Times& times, double scale, const char* unit) {
  printf("%s: ratio %.3f (goal at most %g); ours %.1f %s, compared with %.1f %s\n", name, times.ours / times.other,
         goal, times.ours * scale, unit, times.other * scale, unit);
}

}  // namespace bench
