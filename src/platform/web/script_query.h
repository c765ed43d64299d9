#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

namespace platform::web {

// What a page asked. Answered once, later answers do nothing. When the last reference goes without an answer, the page
// is told that none comes.
class ScriptQuery {
 public:
  enum State { kSuccess, kFailure, kNoAnswer };  // the numbers that the page's script knows
  explicit ScriptQuery(std::function<void(int state, int code, const std::string& text)> send);
  ~ScriptQuery();
  ScriptQuery(const ScriptQuery&) = delete;

  void Success(const std::string& text = "{}");
  void Failure(int code, const std::string& text);

 private:
  void Answer(State state, int code, const std::string& text);

  const std::function<void(int state, int code, const std::string& text)> send_;
  std::atomic<bool> answered_ = false;
};
using ScriptQueryPtr = std::shared_ptr<ScriptQuery>;

}  // namespace platform::web
