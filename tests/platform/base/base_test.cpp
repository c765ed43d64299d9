/*
 * Tests the basics that other code stands on: observer lists, singletons and their end, times, the
 * log, command lines and ids. Several tests change state of the whole process, such as the time
 * zone, the clock or the log's target. Where threads take part, a test joins them, runs its loop
 * or lets the ExitManager end before it looks at the result.
 */
#include <gtest/gtest.h>
#include <stdlib.h>
#include <time.h>

#include <filesystem>
#include <regex>
#include <thread>

#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/base/log_size.h"
#include "platform/base/observer_list.h"
#include "platform/base/run_loop.h"
#include "platform/base/thread.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"

namespace platform {
namespace {

struct Observer {
  std::function<void()> called;
};

// Pins what a list does when it changes under a running Notify: an observer removed before its
// turn is skipped, and one added meanwhile still gets its call. So `first` calls 1, takes out 2
// and adds 4, which gives 1, 3, 4.
TEST(ObserverListTest, ChangesDuringACall) {
  std::vector<int> calls;
  auto list = std::make_unique<ObserverList<Observer>>();
  Observer late{[&] { calls.push_back(4); }};
  Observer second{[&] { calls.push_back(2); }};
  Observer first, third{[&] { calls.push_back(3); }};
  first.called = [&] {
    calls.push_back(1);
    list->Remove(&first);
    list->Remove(&second);
    list->Add(&late);
  };
  // `third` is added twice and yet is called once.
  for (Observer* observer : {&first, &second, &third, &third}) list->Add(observer);
  const auto call = [](Observer& observer) { observer.called(); };
  list->Notify(call);
  EXPECT_EQ(calls, (std::vector<int>{1, 3, 4}));
  // Removed and added again, `third` stands behind `late`. So 4 is noted first, and then the list
  // is deleted while its own Notify still runs.
  list->Remove(&third);
  third.called = [&] { list.reset(); };  // takes the list away under the call
  list->Add(&third);
  calls.clear();
  list->Notify(call);
  EXPECT_EQ(calls, (std::vector<int>{4}));
}

TEST(SharedObserverListTest, CallsOnTheThreadThatAddedAndNotAfterRemove) {
  PlainLoop plain;
  SharedObserverList<Observer> list;
  int calls = 0;
  Observer here{[&] { ++calls; }}, gone{[] { ADD_FAILURE(); }};
  list.Add(&here);
  list.Add(&gone);
  Thread thread("notifier", Thread::kQueue);
  ASSERT_TRUE(thread.Start());
  thread.runner()->Post([&] { list.Notify([](Observer& observer) { observer.called(); }); });
  thread.StopSoon();
  // After this Notify has run, and both calls wait for this thread's loop, which hasn't run yet.
  // Remove must therefore hold back a call that is already on its way.
  thread.Join();
  list.Remove(&gone);  // its call waits already
  EXPECT_TRUE(test::Becomes([&] { return calls; }, 1));
}

std::vector<std::string> ended;
struct Lower {
  ~Lower() { ended.push_back("lower"); }
};
// Asks for Lower while it is being made, so Lower is complete earlier and has to end later.
struct Upper {
  Upper() { Lazy<Lower>::Get(); }
  ~Upper() { ended.push_back("upper"); }
};

// The second round shows that the singletons are made again under a new ExitManager: otherwise
// `ended` would stay empty after the clear.
TEST(ExitManagerTest, SingletonsEndInReverseOrderAndComeAnew) {
  for (int round = 0; round < 2; ++round) {
    ended.clear();
    {
      ExitManager exit_manager;
      std::vector<std::thread> threads;
      std::atomic<Upper*> seen = nullptr;
      for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
          Upper* mine = Lazy<Upper>::Get();
          // Every thread compares its pointer with the one stored before it, so all eight must
          // have got the same object.
          Upper* before = seen.exchange(mine);
          EXPECT_TRUE(!before || before == mine);
        });
      }
      for (auto& thread : threads) thread.join();
    }
    EXPECT_EQ(ended, (std::vector<std::string>{"upper", "lower"}));
  }
}

// The end of the ExitManager has to wait for the work in the pool before it destroys singletons.
// The sleep makes sure that a missing wait would show as "lower" without "work" before it.
TEST(ExitManagerTest, NobodyLosesWhatHeWorksWith) {
  ended.clear();
  {
    ExitManager exit_manager;
    Lazy<Lower>::Get();
    WorkerPool::Post([] {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      ended.push_back("work");
    });
  }
  EXPECT_EQ(ended, (std::vector<std::string>{"work", "lower"}));
}

TEST(TimeTest, LocalTimesFollowTheRulesOfTheirDate) {
  setenv("TZ", "Europe/Berlin", 1);
  tzset();
  struct Case {
    CalendarTime local;
    int64_t ms;
  } cases[] = {
      {{2026, 1, 15, 0, 12}, 1768474800000},           // winter: one hour ahead
      {{2026, 7, 15, 0, 12}, 1784109600000},           // summer: two
      {{2026, 1, 32, 0, 12}, 1769943600000},           // 1 February
      {{1969, 12, 31, 0, 23, 59, 59, 999}, -3600001},  // before 1970
  };
  // Goes there and back: noon on 15 January in Berlin is 11:00 UTC, on 15 July 10:00. The day
  // isn't compared, because 32 January comes back as 1 February.
  for (const auto& [local, ms] : cases) {
    EXPECT_EQ(FromLocal(local), ms);
    const CalendarTime back = ToLocal(ms);
    EXPECT_EQ(FromLocal(back), ms);
    EXPECT_EQ(back.hour, local.hour);
    EXPECT_EQ(back.millisecond, local.millisecond);
  }
  EXPECT_EQ(ToLocal(1769943600000).day, 1);
  // One millisecond before 1970 is 23:59:59.999 on a Wednesday, day 3 counted from Sunday as 0.
  // Division that rounds towards zero would give second 0.
  EXPECT_EQ(ToUtc(-1).second, 59);
  EXPECT_EQ(ToUtc(-1).weekday, 3);

  SetClockForTests(5000);
  EXPECT_EQ(NowSeconds(), 5);
  // Gives the real clock back, which the comparison with the start of the process needs. That
  // start may seem up to 20 ms late, and must lie within the last ten minutes.
  SetClockForTests({});
  EXPECT_LE(ProcessStartMs(), NowMs() + 20);
  EXPECT_GT(ProcessStartMs(), NowMs() - 600000);
}

struct Printed {};
std::string ToText(const Printed&) {
  return "{printed}";
}

TEST(LogTest, OneLineForEachMessage) {
  test::TemporaryFolder folder;
  test::WriteText(folder / "app.log", "kept\n");
  StartLog({.file = folder / "app.log", .web_file = folder / "web.log", .least = LogLevel::kWarning, .verbose = 0});
  // INFO is below `least`, so the operands must not even be evaluated: the lambda fails the test
  // if it runs.
  LOG(INFO) << [] {
    ADD_FAILURE();
    return "not evaluated";
  }();
  // Control characters become spaces, which keeps a message on one line: the \x01 and the space
  // after it give the two spaces before the 5.
  LOG(WARNING) << "two\nlines\x01 " << 5 << ' ' << true << ' ' << Printed();
  // Set right before PLOG, which appends the text for errno.
  errno = ENOENT;
  PLOG(ERROR) << "open";
  VLOG(1) << "hidden";
  WriteWebLog("from a page");
  const std::string text = test::ReadText(folder / "app.log");
  const std::regex expected(
      "kept\n"
      R"(\[\d+:\d+:\d{4}/\d{6}:\d+:WARNING:base_test.cpp\(\d+\)\] two lines  5 true \{printed\})"
      "\n"
      R"(\[\d+:\d+:\d{4}/\d{6}:\d+:ERROR:base_test.cpp\(\d+\)\] open: No such file or directory)"
      "\n");
  // Matches the whole file, so a line of the INFO or VLOG message would fail here as well.
  EXPECT_TRUE(std::regex_match(text, expected)) << text;
  EXPECT_NE(test::ReadText(folder / "web.log").find("from a page"), std::string::npos);
}

// The 8000 lines have at least 7 bytes each, 56,000 in all, so the limit of 20,000 is passed more
// than once and an older file has to give way.
TEST(LogTest, KeepsTheLastTwoFilesOfABoundedSize) {
  test::TemporaryFolder folder;
  constexpr int kThreads = 4, kLines = 2000;
  constexpr int64_t kLargest = 20'000;
  SetLargestLog(kLargest);
  StartLog({.file = folder / "app.log"});
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([] {
      for (int line = 0; line < kLines; ++line) LOG(INFO) << "line " << line;
    });
  }
  for (std::thread& thread : threads) thread.join();
  LOG(INFO) << "the last";
  const std::string last = test::ReadText(folder / "app.log"), before = test::ReadText(folder / "app.log.old");
  // Moves the log out of the temporary folder, so that later messages don't go there.
  StartLog({.file = "/dev/stderr"});
  EXPECT_TRUE(last.ends_with("the last\n"));
  EXPECT_LT(last.size(), kLargest + 1000u);
  // A file is put aside once it has reached the limit, not before; the 1000 bytes leave room for
  // the lines that carry it over.
  EXPECT_GE(before.size(), static_cast<size_t>(kLargest));
  EXPECT_LT(before.size(), kLargest + 1000u);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / ""), {}), 2);
}

TEST(CommandLineTest, SwitchesArgumentsAndTheirText) {
  const CommandLine line =
      CommandLine::Parse(R"("/a b/prog" --x=1 --flag mailto:a --x="two words" -- --y C:\dir\ "q\"r\\")");
  EXPECT_EQ(line.program(), "/a b/prog");
  EXPECT_EQ(line.Value("x"), "two words");
  EXPECT_TRUE(line.Has("flag"));
  EXPECT_EQ(line.Value("flag"), "");
  EXPECT_FALSE(line.Has("y"));
  EXPECT_EQ(line.arguments(), (std::vector<std::string>{"mailto:a", "--y", "C:\\dir\\", "q\"r\\"}));

  CommandLine built("prog");
  // Arguments that quoting easily spoils: an empty one, backslashes before a quote or at the end,
  // a tab, and one that Parse could take for a switch. They must survive ToString and Parse, even
  // with a switch appended after them.
  for (const char* odd : {"", "a\\\\\"b\\", "tab\there", "--looks-like-a-switch", "\\"}) built.AppendArgument(odd);
  built.Append("late", "x y");
  const CommandLine again = CommandLine::Parse(built.ToString());
  EXPECT_EQ(again.arguments(), built.arguments());
  EXPECT_EQ(again.Value("late"), "x y");
}

TEST(IdsTest, GuidsAreWellFormedAndDiffer) {
  const std::string guid = NewGuid();
  // The 4 marks a random GUID, and one of 8, 9, A or B its variant; letters are upper case.
  EXPECT_TRUE(std::regex_match(guid, std::regex("[0-9A-F]{8}-[0-9A-F]{4}-4[0-9A-F]{3}-[89AB][0-9A-F]{3}-[0-9A-F]{12}")))
      << guid;
  EXPECT_NE(NewGuid(), guid);
}

}  // namespace
}  // namespace platform
