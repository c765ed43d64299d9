#pragma once

#include <stdio.h>
#include <stdlib.h>

namespace test {

// What must hold for every input.
inline void Expect(bool right, int line = __builtin_LINE()) {
  if (right) return;
  fprintf(stderr, "Not so in line %d\n", line);
  abort();
}

}  // namespace test
