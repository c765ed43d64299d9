/*
 * Checks how a view prints, writes PDF files and downloads. Each of these calls takes a function
 * for its outcome, which Result turns into text while it runs the event loop. The files are then
 * read back from the disk. Print dialogs are windows of this same process, so the tests find them
 * among Qt's top-level widgets and act for the user.
 */
#include <gmock/gmock.h>

#include <QApplication>
#include <QPrintDialog>
#include <QPrinter>
#include <filesystem>

#include "platform/window/dialogs.h"
#include "platform/window/testing.h"
#include "tests/platform/web/browser.h"
#include "tests/platform/web/http_server.h"
#include "tests/support/becomes.h"

using test::Browser;
using test::HttpServer;

namespace {

// The engine's answer, as text: a missing one shows.
template <class Start>
std::string Result(Start start) {
  std::string result = "no answer";
  start([&](bool ok) { result = ok ? "ok" : "failed"; });
  EXPECT_EQ(result, "no answer") << "answered before the call returned";
  // If the time runs out, "no answer" stays and fails the caller's comparison with "ok" or
  // "failed".
  EXPECT_TRUE(test::RunUntil([&] { return result != "no answer"; }));
  return result;
}

TEST(Save, PdfHoldsThePage) {
  test::AddPage("letter", "<title>A letter</title><h1>Letter</h1>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("letter")));
  const std::string path = test::EngineFolder() + "/letter.pdf";
  EXPECT_EQ(Result([&](auto done) { browser.view->PrintToPdf(path, done); }), "ok");
  const std::string pdf = test::ReadText(path);
  EXPECT_EQ(pdf.substr(0, 5), "%PDF-");
  EXPECT_NE(pdf.find("/Page"), std::string::npos);
  // letter.pdf is a file by now, so no folder can lie below it and the write has to fail.
  EXPECT_EQ(Result([&](auto done) { browser.view->PrintToPdf(path + "/not/a/folder.pdf", done); }), "failed");
}

// The engine would end the process when a page went while it is printed.
TEST(Save, ViewMayCloseWhileItPrints) {
  std::string lines;
  for (int i = 0; i < 5000; ++i) lines.append("<p>One of many lines</p>");
  test::AddPage("long", lines);
  // The waits let the view close at different stages of the work, from right after the call to 60
  // ms later.
  for (int ms : {0, 5, 20, 60}) {
    Browser browser;
    ASSERT_TRUE(browser.Open(test::PageUrl("long")));
    int answers = 0;
    browser.view->PrintToPdf(test::EngineFolder() + "/long.pdf", [&](bool) { ++answers; });
    // The condition is never true, so this just runs the event loop for that time.
    test::RunUntil([] { return false; }, ms);
    browser.view.reset();
    // No more events run after the reset, so the one answer must have come before it or during it,
    // be it good or bad.
    EXPECT_EQ(answers, 1);
  }
}

TEST(Save, PrintingCanBeCancelled) {
  test::AddPage("letter", "<h1>Letter</h1>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("letter")));
  std::vector<bool> results;
  browser.view->Print([] { return true; }, [&](bool printed) { results.push_back(printed); });
  EXPECT_TRUE(results.empty());
  platform::CloseDialogs(browser.window);
  EXPECT_TRUE(test::RunUntil([&] { return !results.empty(); }));
  browser.view->Print([] { return true; }, [&](bool printed) { results.push_back(printed); });
  browser.view.reset();  // the dialog goes, too
  // Lets late events run first, so that a second answer to the same print would show as a third
  // entry.
  platform::testing::Settle();
  EXPECT_EQ(results, std::vector<bool>(2, false));
}

// On a desktop the dialog takes the name of a print for the path of its file, without the ending.
TEST(Save, APrintIsNamedAfterThePageAndStaysInItsFolder) {
  // Each slash becomes a dash and leading dots go: "../../etc/x" turns into "..-..-etc-x", then
  // "-..-etc-x". The added ".pdf" is the ending that the dialog takes off; without it "v1.2" would
  // lose its ".2".
  for (const auto& [title, name] :
       {std::pair{"Invoice 12/2026, v1.2", "Invoice 12-2026, v1.2.pdf"}, {"../../etc/x", "-..-etc-x.pdf"}}) {
    test::AddPage("named", "<title>" + std::string(title) + "</title>Letter");
    Browser browser;
    ASSERT_TRUE(browser.Open(test::PageUrl("named")));
    browser.view->Print([] { return true; }, [](bool) {});
    std::string given;
    for (QWidget* window : QApplication::topLevelWidgets()) {
      auto* const dialog = qobject_cast<QPrintDialog*>(window);
      // Only a visible dialog counts, as one from the round before may still exist.
      if (dialog && dialog->isVisible()) given = dialog->printer()->docName().toStdString();
    }
    EXPECT_EQ(given, name);
    platform::CloseDialogs(browser.window);
    platform::testing::Settle();
  }
}

TEST(Save, PrintsOnTheChosenSheetOrSaysThatItFailed) {
  test::AddPage("letter", "<h1>Letter</h1>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("letter")));
  const test::TemporaryFolder folder;
  bool may_print = true;
  // Plays the user: opens the dialog, sets file and sheet, and accepts. All this happens inside
  // Result's start function, so the outcome must not come before the dialog has been accepted and
  // that function has returned.
  const auto print_to = [&](const std::string& path) {
    return Result([&](auto done) {
      browser.view->Print([&] { return may_print; }, done);
      for (QWidget* window : QApplication::topLevelWidgets()) {
        auto* const dialog = qobject_cast<QPrintDialog*>(window);
        if (!dialog || !dialog->isVisible()) continue;
        dialog->printer()->setOutputFileName(QString::fromStdString(path));
        dialog->printer()->setPageSize(QPageSize(QPageSize::Letter));
        dialog->done(QDialog::Accepted);
      }
    });
  };
  EXPECT_EQ(print_to(folder / "letter.pdf"), "ok");
  // Letter is 8.5 x 11 inches; at 72 points to the inch that is 612 x 792.
  EXPECT_NE(test::ReadText(folder / "letter.pdf").find("/MediaBox [0 0 612 792]"), std::string::npos);
  EXPECT_EQ(browser.failed_prints, 0);
  EXPECT_EQ(print_to(folder / "no/folder/letter.pdf"), "failed");
  EXPECT_EQ(browser.failed_prints, 1);
  may_print = false;  // the page shows something else by now
  EXPECT_EQ(print_to(folder / "other.pdf"), "failed");
  EXPECT_FALSE(std::filesystem::exists(folder / "other.pdf"));
  EXPECT_EQ(browser.failed_prints, 2);
  int saved = 0;
  // The second call does not wait for the first to finish, and saved reaches 2 only if both
  // succeed.
  for (const char* name : {"first.pdf", "second.pdf"}) {
    browser.view->PrintToPdf(folder / name, [&](bool ok) { saved += ok; });
  }
  EXPECT_TRUE(test::Becomes([&] { return saved; }, 2)) << "one waits for the other";
}

TEST(Save, DownloadsComeWholeOrNotAtAll) {
  std::string picture(3'000'000, 'p');
  HttpServer site([&](const std::string& request) {
    if (request.find("GET /missing") == 0) return HttpServer::Page("none", "", "404 Not Found");
    if (request.find("GET /moved") == 0) return HttpServer::Page("", "Location: /whole\r\n", "302 Found");
    std::string answer = HttpServer::Page(picture, "Cache-Control: no-store\r\n");
    // The header still promises the full length, so the browser can tell that the connection
    // closed too early.
    if (request.find("GET /half") == 0) answer.resize(answer.size() / 2);
    return answer;
  });
  test::AddPage("mail", "mail");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("mail")));
  test::TemporaryFolder folder;
  const std::string path = folder / "picture 1.png";
  // Every failed download must leave this old file as it is; a good one replaces it.
  test::WriteText(path, "old");
  auto download = [&](const std::string& url) {
    return Result([&](auto done) { browser.view->Download(url, path, done); });
  };
  // In turn: cut off halfway, status 404, a port where nobody is expected, a name that cannot be
  // found, no address at all, and an unknown scheme.
  EXPECT_EQ(download(site.Url("/half")), "failed");
  EXPECT_EQ(download(site.Url("/missing")), "failed");
  EXPECT_EQ(download("http://127.0.0.1:9/nobody"), "failed");
  EXPECT_EQ(download("http://no.invalid/"), "failed");
  EXPECT_EQ(download("nonsense"), "failed");
  EXPECT_EQ(download("foo:bar"), "failed");
  EXPECT_EQ(test::ReadText(path), "old");
  EXPECT_EQ(download(site.Url("/moved")), "ok");
  EXPECT_TRUE(test::ReadText(path) == picture);
  EXPECT_EQ(download("data:text/plain,small"), "ok");
  EXPECT_EQ(test::ReadText(path), "small");
  // One entry, the picture itself: no partial file may stay beside it.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);

  // What a page wants to download by itself goes nowhere.
  const int before = browser.loads;
  browser.Eval(
      "const link = document.createElement('a'); link.download = 'x.png'; link.href = 'data:text/plain,own';"
      "document.body.append(link); link.click(); ''");
  // The outcome is not checked. It only gives an unwanted download up to 300 ms to appear, less if
  // a load ends.
  test::RunUntil([&] { return browser.loads > before; }, 300);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

}  // namespace
