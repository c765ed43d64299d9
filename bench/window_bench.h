#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

namespace bench {

// Runs a measurement in the client's own windows, which needs no display. `Bench` derives from test::WindowTest.
template <class Bench>
int RunInWindows(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 0);
  setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 0);
  testing::InitGoogleTest(&argc, argv);
  testing::RegisterTest("Bench", "Windows", nullptr, nullptr, __FILE__, __LINE__,
                        []() -> testing::Test* { return new Bench; });
  return RUN_ALL_TESTS();
}

}  // namespace bench
