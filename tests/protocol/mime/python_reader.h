#pragma once

#include <gtest/gtest.h>
#include <stdio.h>

#include <string>

#include "shared/json.h"
#include "tests/support/test_support.h"

namespace mime {

// What the email package of Python finds in the message of a file; see data/read_message.py.
inline shared::Json ReadWithPython(const std::string& path) {
  const std::string command = "python3 '" + test::DataFile("read_message.py") + "' '" + path + "'";
  FILE* const output = popen(command.c_str(), "r");
  std::string text;
  for (char buffer[4096]; const size_t size = fread(buffer, 1, sizeof buffer, output);) text.append(buffer, size);
  EXPECT_EQ(pclose(output), 0);
  return shared::JsonRead(text);
}

}  // namespace mime
