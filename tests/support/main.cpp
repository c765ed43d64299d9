#include <gtest/gtest.h>

#include "platform/base/command_line.h"

int main(int argc, char** argv) {
  platform::CommandLine::Start(argc, argv);
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
