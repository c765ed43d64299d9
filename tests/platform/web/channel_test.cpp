/*
 * Checks the channel on which a page's script asks the program and gets answers. The page calls
 * appHostRequest, Browser passes the text and a query object to its answer function, and Success
 * or Failure on that object runs a callback of the page. Questions and answers travel on their own
 * time, so the tests poll for results with WaitFor and Becomes instead of reading them at once.
 * The last test looks at sites from a server, which must not see the names of the channel.
 */
#include "tests/platform/web/browser.h"
#include "tests/platform/web/http_server.h"
#include "tests/support/becomes.h"

using platform::web::ScriptQueryPtr;
using platform::web::WebViewOptions;
using test::Browser;
using test::HttpServer;

namespace {

// A success leaves the bare text in heard, a failure the code, a space and the text: Failure(-1,
// "no such thing") becomes "-1 no such thing".
constexpr char kAskingPage[] = R"(<script>
  window.heard = [];
  window.ask = text => appHostRequest({request: text, onSuccess: t => heard.push(t),
                                       onFailure: (code, t) => heard.push(code + ' ' + t)});
  ask('first');
</script>)";

TEST(Channel, PageGetsItsAnswers) {
  test::AddPage("ask", kAskingPage);
  Browser browser({.channel = WebViewOptions::kPage});
  ScriptQueryPtr kept;
  browser.answer = [&](const std::string& text, const ScriptQueryPtr& query) {
    if (text == "refused") query->Failure(-1, "no such thing");
    if (text == "later") kept = query;
    if (text == "dropped" || text == "later") return;
    // A refused question gets here as well, after its Failure. Only the first answer may count, so
    // the page must see one entry for it, not three.
    query->Success("答 " + text);
    query->Failure(5, "a second answer");
  };
  ASSERT_TRUE(browser.Open(test::PageUrl("ask?view=7")));
  // In any order that they come: a question asked before the channel stands waits for it.
  EXPECT_TRUE(browser.WaitFor("heard.join()", "答 first"));
  // Page and text, joined by a colon: "?view=7" and ask('first') give "7:first".
  EXPECT_EQ(browser.queries, std::vector<std::string>{"7:first"});

  browser.Eval("heard = []; ask('refused'); ask('dropped'); ask('later'); ''");
  EXPECT_TRUE(browser.WaitFor("JSON.stringify(heard)", R"(["-1 no such thing",""])"));
  browser.Eval("appHostRequestCancel(ask('later')); ''");
  // Five are first, refused, dropped and later twice. Until the fifth is here, kept still holds
  // the earlier question, not the cancelled one.
  ASSERT_TRUE(test::Becomes([&] { return browser.queries.size(); }, 5));
  kept->Success("for nobody");
  browser.Eval("heard = []; ask('last'); ''");
  EXPECT_TRUE(browser.WaitFor("heard.join()", "答 last"));
}

TEST(Channel, AnswersReachOnlyTheDocumentThatAsked) {
  test::AddPage("ask", kAskingPage);
  Browser browser({.channel = WebViewOptions::kPage});
  // Keeps each query beyond its document, so that the first can be answered when its page has
  // gone.
  std::vector<ScriptQueryPtr> open;
  browser.answer = [&](const std::string&, const ScriptQueryPtr& query) { open.push_back(query); };
  ASSERT_TRUE(browser.Open(test::PageUrl("ask?view=1")));
  ASSERT_TRUE(test::Becomes([&] { return open.size(); }, 1));
  ASSERT_TRUE(browser.Open(test::PageUrl("ask?view=2")));
  ASSERT_TRUE(test::Becomes([&] { return open.size(); }, 2));
  open[0]->Success("old");
  open[1]->Success("new");
  EXPECT_TRUE(browser.WaitFor("heard.join()", "new"));
  // That a call of the document before has returned is no error of this one. 10: a response.
  EXPECT_EQ(browser.Eval(R"((() => {
    try {
      qt.webChannelTransport.onmessage({data: '{"type": 10, "id": 4711}'});
      return 'quiet';
    } catch (error) {
      return String(error);
    }
  })())"),
            "quiet");
}

TEST(Channel, ForeignSitesHaveNone) {
  HttpServer site([](const std::string&) {
    return HttpServer::Page(R"(<p id=seen></p><script>
      seen.textContent = [typeof appHostRequest, typeof QWebChannel, typeof qt, typeof secret].join();
    </script>)");
  });
  test::AddPage("ask", kAskingPage);

  // Such a view does not even show them, whatever its owner says.
  Browser own({.channel = WebViewOptions::kPage});
  ASSERT_TRUE(own.Open(test::PageUrl("ask?view=1")));
  ASSERT_TRUE(own.Open(site.Url("/?view=1")));
  EXPECT_EQ(own.error, -3);
  EXPECT_EQ(own.Eval("location.href"), test::PageUrl("ask?view=1"));
  own.Eval("location.href = '" + site.Url("/") + "'; ''");
  // Two calls of Open and the script's own attempt make three. Only when that has ended does the
  // empty list of requests prove something.
  ASSERT_TRUE(test::Becomes([&] { return own.loads; }, 3));
  EXPECT_TRUE(site.requests().empty());

  Browser plain;
  ASSERT_TRUE(plain.Open(site.Url("/")));
  EXPECT_EQ(plain.Eval("seen.textContent"), "undefined,undefined,undefined,undefined");

  // The isolated script shares the page's elements, not its names.
  Browser isolated({.profile = platform::web::WebProfile::MakePrivate(""),
                    .channel = WebViewOptions::kIsolated,
                    .isolated_script = "var secret; appHostRequest({request: 'hello', onSuccess: t => secret = t});"});
  isolated.answer = [](const std::string& text, const ScriptQueryPtr& query) { query->Success(text + " yourself"); };
  ASSERT_TRUE(isolated.Open(site.Url("/?view=1")));
  // Eval sees the variable of the isolated script here, while the page's own script found no such
  // name. The element with the id "seen" is there for both.
  EXPECT_TRUE(isolated.WaitFor("secret", "hello yourself"));
  EXPECT_EQ(isolated.queries, std::vector<std::string>{":hello"});
  EXPECT_EQ(isolated.Eval("document.getElementById('seen').textContent"), "undefined,undefined,undefined,undefined");
}

}  // namespace
