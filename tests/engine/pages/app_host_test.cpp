/*
 * Sends JSON requests to the host as a page would and checks the answers. A request names its
 * method by a path through nested modules, and the host looks it up, runs it and answers through a
 * script query. The answer comes through the loop, so the tests keep the loop running until it is
 * there. The later tests end the page while a request is running or still waiting.
 */
#include "engine/pages/app_host.h"

#include <gtest/gtest.h>

#include "engine/pages/js_ui_module.h"
#include "platform/base/run_loop.h"
#include "shared/json.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

class AppHostTest : public testing::Test {
 protected:
  AppHostTest() {
    // The nesting makes the paths: the host holds "ui" and that holds "writer", so a method of the
    // latter is called "ui.writer.preview".
    host_->RegisterModule(ui_);
    ui_->RegisterModule(writer_);
  }

  // What the page hears: "success:text", "failure:code:text" or "none".
  std::string Ask(const std::string& request) {
    std::string answer;
    host_->OnQuery(request,
                   std::make_shared<platform::web::ScriptQuery>([&](int state, int code, const std::string& text) {
                     using Query = platform::web::ScriptQuery;
                     // A query that ends without an answer becomes a word too, because the wait
                     // below takes an empty string for "not yet".
                     answer = state == Query::kSuccess   ? "success:" + text
                              : state == Query::kFailure ? "failure:" + std::to_string(code) + ":" + text
                                                         : "none";
                   }));
    EXPECT_TRUE(test::RunUntil([&] { return !answer.empty(); })) << request;
    return answer;
  }

  // Declared before the modules, so the loop exists when they are made and is destroyed after
  // them.
  platform::PlainLoop loop_;
  std::shared_ptr<AppHost> host_ = std::make_shared<AppHost>();
  std::shared_ptr<JsUIModule> ui_ = std::make_shared<JsUIModule>();
  std::shared_ptr<JsModule> writer_ = std::make_shared<JsModule>("writer");
};

TEST_F(AppHostTest, FindsMethodsByTheirPath) {
  writer_->RegisterMethod("preview",
                          [](const std::string& params, const JsQueryPtr& query) { query->Success(params); });
  EXPECT_EQ(Ask(R"({"method":"ui.writer.preview","params":{"id":-3}})"), R"(success:{"id":-3})");
  // Without params the method still gets an object, an empty one.
  EXPECT_EQ(Ask(R"({"method":"ui.writer.preview"})"), "success:{}");
  EXPECT_EQ(Ask(R"({"method":"ui.preview"})"), "failure:-1:Unknown method: ui.preview");
  // A path that stops at a module is as unknown as a wrong name. The message repeats the path,
  // which is empty when the request cannot be read.
  EXPECT_EQ(Ask(R"({"method":"ui.writer"})"), "failure:-1:Unknown method: ui.writer");
  EXPECT_EQ(Ask("not JSON"), "failure:-1:Unknown method: ");
}

TEST_F(AppHostTest, PagesLearnWhetherSomebodyListens) {
  // An event nobody handles ends without an answer, whereas reloadMail below answers -1 for no
  // listener and 1 for one.
  EXPECT_EQ(Ask(R"({"method":"ui.readMailEvent","params":{}})"), "none");
  // 9007199254740993 is 2^53 + 1, which a JavaScript number cannot hold. Ids therefore travel as
  // strings and must arrive to the last digit.
  const std::string reload = R"({"method":"ui.reloadMail","params":{"accountId":"7","mailId":"9007199254740993"}})";
  EXPECT_EQ(Ask(reload), "success:-1");
  int64_t reloaded = 0;
  ui_->SetReloadMailCallback([&](int64_t account, int64_t mail) { reloaded = account == 7 ? mail : 0; });
  EXPECT_EQ(Ask(reload), "success:1");
  EXPECT_EQ(reloaded, 9007199254740993);
  // Refused as a whole, although a listener is set for the first two: one lacks its mail id, the
  // other has an account id that is no number.
  const char* const incomplete[] = {
      R"({"method":"ui.reloadMail","params":{"accountId":"7"}})",
      R"({"method":"ui.reloadMail","params":{"accountId":"seven","mailId":"1"}})",
      R"({"method":"ui.writeMail","params":{"accountId":"7","receivers":[],"attachments":["/etc/passwd"]}})",
      R"({"method":"ui.setSignatureContent","params":{"signature":"x"}})",
  };
  for (const char* request : incomplete) EXPECT_EQ(Ask(request), "failure:-1:Invalid parameters") << request;
}

// A click may close the window, with everything that runs below it.
TEST_F(AppHostTest, AMethodMayEndThePage) {
  // Drops the fixture's references to all three modules from inside a running method. The call
  // must keep alive what it still needs, since the answer "success:1" is due after the callback
  // returns.
  ui_->SetEditTextChangedCallback([this] {
    ui_.reset();
    writer_.reset();
    host_.reset();
  });
  EXPECT_EQ(Ask(R"({"method":"ui.setEditTextChanged","params":{}})"), "success:1");
  EXPECT_EQ(host_, nullptr);
}

TEST_F(AppHostTest, NothingRunsForAPageThatHasGone) {
  bool ran = false;
  std::string answer;
  host_->SetWebReadyCallback([&](const std::string&) { ran = true; });
  const auto ask = [&] {
    host_->OnQuery(R"({"method":"onWebReady","params":{}})",
                   std::make_shared<platform::web::ScriptQuery>(
                       [&](int state, int, const std::string&) { answer += std::to_string(state); }));
  };
  ask();
  // The query is dropped before the loop has run it. It still ends, with state 2, but the callback
  // is not called.
  host_->DropQueries();
  EXPECT_TRUE(test::Becomes([&] { return answer; }, "2"));
  EXPECT_FALSE(ran);
  // Dropping concerns what was waiting at the time; the host goes on serving new queries.
  ask();
  EXPECT_TRUE(test::RunUntil([&] { return ran; }));
}

}  // namespace
}  // namespace qx
