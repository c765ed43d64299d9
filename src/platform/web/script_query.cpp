/*
 * Gives a page's question one answer: success, failure and destruction all meet in Answer, where
 * the first one wins.
 */
#include "platform/web/script_query.h"

namespace platform::web {

ScriptQuery::ScriptQuery(std::function<void(int state, int code, const std::string& text)> send)
    : send_(std::move(send)) {}

ScriptQuery::~ScriptQuery() {
  Answer(kNoAnswer, 0, {});
}

void ScriptQuery::Success(const std::string& text) {
  Answer(kSuccess, 0, text);
}

void ScriptQuery::Failure(int code, const std::string& text) {
  Answer(kFailure, code, text);
}

void ScriptQuery::Answer(State state, int code, const std::string& text) {
  // Marked before sending, so a second answer from inside send_ or from another thread is dropped.
  if (!answered_.exchange(true)) send_(state, code, text);
}

}  // namespace platform::web
