#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <sstream>
#include <type_traits>
#include <utility>

#include "tests/support/test_support.h"

namespace test {

// RunUntil for a value, which tells what there was in place of the expected one when the time is up:
//   EXPECT_TRUE(Becomes([&] { return list.GetCount(); }, 3));
// A matcher of gmock will do, too. What is expected is read once, before the wait.
template <class Read, class Value = std::decay_t<std::invoke_result_t<Read&>>>
testing::AssertionResult Becomes(Read read, const std::type_identity_t<testing::Matcher<Value>>& expected,
                                 int ms = 10000) {
  std::optional<Value> last;
  const auto matches = [&] { return expected.Matches(last.emplace(read())); };
  if (RunUntil(matches, ms)) return testing::AssertionSuccess();
  std::ostringstream awaited;
  expected.DescribeTo(&awaited);
  return testing::AssertionFailure() << "it is " << testing::PrintToString(*last) << "; awaited for " << ms
                                     << " ms: a value that " << awaited.str();
}

}  // namespace test
