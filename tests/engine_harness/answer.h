#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <source_location>
#include <tuple>
#include <type_traits>

#include "tests/support/test_support.h"

namespace test {

// One request to the client. It has to be answered exactly once; Client counts.
struct Request {
  std::source_location asked;
  int answers = 0;
};

// The answer to a request: hand it in as the callback, then wait.
//   auto listed = client.Expect<qx::ListMailCallback>();
//   qx::ListNewMails(inbox, {}, 0, 2, listed);
//   const auto& [error, mails, result] = listed.Wait();
template <class Callback>
class Answer;

template <class... Args>
class Answer<std::function<void(Args...)>> {
 public:
  explicit Answer(std::source_location asked) : state_(std::make_shared<State>()) { state_->asked = asked; }

  operator std::function<void(Args...)>() const {
    return [state = state_](Args... args) {
      if (++state->answers == 1) state->values = {args...};
    };
  }
  bool came() const { return state_->answers > 0; }
  // Runs the client until it came. Default values after a failure.
  const std::tuple<std::decay_t<Args>...>& Wait(int ms = 60000) const {
    EXPECT_TRUE(RunUntil([this] { return came(); }, ms)) << "No answer to line " << state_->asked.line();
    return state_->values;
  }
  std::shared_ptr<const Request> request() const { return state_; }

 private:
  struct State : Request {
    std::tuple<std::decay_t<Args>...> values;
  };
  const std::shared_ptr<State> state_;
};

}  // namespace test
