// Somebody who writes a mail: presses real keys and clicks in the real page, at random places of several texts, while
// typing.js judges each step. A sequence that fails is shortened until nothing can be left out.
// TYPING_SECONDS=600: goes on with other sequences for so long, and tells of all that fail.
#include <gtest/gtest.h>

#include <random>

#include "platform/base/time.h"
#include "platform/window/testing.h"
#include "tests/platform/web/browser.h"
#include "tests/webui/served_pages.h"

namespace {

namespace act = platform::testing;
using Steps = std::vector<std::string>;

// What to press for a step, and how many entries it gets among the choices of MakeSteps.
struct Key {
  int weight;
  int key;
  platform::Modifiers modifiers = {};
};
constexpr platform::Modifiers kShift = {.shift = true}, kCtrl = {.ctrl = true};

// The names serve both as steps and as keys for looking them up again in Do. MakeSteps walks the
// map in the order of names, so a new key or weight changes the sequence that a seed stands for.
const std::map<std::string, Key>& GetKeys() {
  using namespace platform;
  static const std::map<std::string, Key> keys = {
      {"Enter", {8, kKeyReturn}},
      {"Shift+Enter", {3, kKeyReturn, kShift}},
      {"Backspace", {8, kKeyBackspace}},
      {"Delete", {8, kKeyDelete}},
      {"Left", {5, kKeyLeft}},
      {"Right", {5, kKeyRight}},
      {"Up", {3, kKeyUp}},
      {"Down", {3, kKeyDown}},
      {"Home", {3, kKeyHome}},
      {"End", {3, kKeyEnd}},
      {"Shift+Left", {2, kKeyLeft, kShift}},
      {"Shift+Right", {2, kKeyRight, kShift}},
      {"Shift+Down", {1, kKeyDown, kShift}},
      {"Shift+End", {2, kKeyEnd, kShift}},
      {"Control+z", {4, 'Z', kCtrl}},
      {"Control+y", {2, 'Y', kCtrl}},
      {"Control+x", {1, 'X', kCtrl}},
      {"Control+c", {2, 'C', kCtrl}},
      {"Control+v", {3, 'V', kCtrl}},
      {"Control+a", {1, 'A', kCtrl}},
      {"Tab", {2, kKeyTab}},
      {"Shift+Tab", {1, kKeyTab, kShift}},
  };
  return keys;
}

// Each as typing.js reads it.
Steps MakeSteps(unsigned seed, int count) {
  std::mt19937 random(seed);
  // The standard fixes the numbers of mt19937 but not those of its distributions, so a plain
  // remainder is used. The limit must not be 0.
  const auto below = [&random](unsigned limit) { return random() % limit; };  // alike with every library
  std::vector<std::string> choices;
  // A choice is listed as often as it weighs. The keys make 72 entries and the lines below add 52,
  // so "type" comes up 24 times in 124, about every fifth step.
  for (const auto& [name, key] : GetKeys()) choices.insert(choices.end(), key.weight, name);
  choices.insert(choices.end(), 24, "type");
  choices.insert(choices.end(), 2, "compose 你");
  choices.insert(choices.end(), 8, "click");
  choices.insert(choices.end(), 5, "beside");
  choices.insert(choices.end(), 1, "signature");
  choices.insert(choices.end(), 2, "triple");
  choices.insert(choices.end(), 3, "carry");
  choices.insert(choices.end(), 3, "tool setBold");
  for (const char* tool : {"insertUnorderedList", "insertOrderedList", "indent", "outdent"})
    choices.push_back(std::string("tool ") + tool);
  Steps steps;
  for (int i = 0; i < count; ++i) {
    std::string step = choices[below(choices.size())];
    if (step == "type") {
      step += ' ';
      // One to three characters, about one in eight of them '_', which Do types as a space.
      for (unsigned left = below(3) + 1; left > 0; --left)
        step += below(8) == 0 ? '_' : static_cast<char>('a' + below(26));
    } else if (step == "click" || step == "beside" || step == "signature" || step == "triple" || step == "carry") {
      // A number from 0 to 999, from which the page's prepare() makes a place.
      step += ' ' + std::to_string(below(1000));
    }
    steps.push_back(step);
  }
  return steps;
}

// Run makes a sequence from a seed and plays it with Do, which opens the text afresh, does each
// step and at the end undoes everything. If something is wrong, Shorten plays shorter versions of
// it until it has a brief one to report. Complaints are passed up as strings, and an empty one
// means that all is well.
class Typing : public testing::Test {
 protected:
  void SetUp() override {
    platform::web::SetSchemeHandler([](const auto& request) { test::ServePages("typing.js", request); });
    // This page is opened only to count the cases. Do opens the page of each case itself.
    ASSERT_TRUE(browser_.Open(test::PageUrl("pages/write/writemail.html")));
    texts_ = std::stoi(browser_.Eval("'' + cases.length"));
    ASSERT_GT(texts_, 0);
  }

  // What is wrong after the last step that was done; "": nothing. The steps behind it go.
  std::string Do(int text, Steps* steps) {
    // The clipboard outlives a page. Without this a Control+v could paste what an earlier sequence
    // copied, and the same steps would not give the same result again when Shorten repeats them.
    platform::SetClipboard({.text = "COPIED"});
    const std::string path = browser_.Eval("cases[" + std::to_string(text) + "].path");
    // The path begins with a slash, which PageUrl does not want. Loading the page again also
    // brings back the first text.
    EXPECT_TRUE(browser_.Open(test::PageUrl(path.substr(1) + "?case=" + std::to_string(text))));
    browser_.view->Focus();
    EXPECT_TRUE(browser_.WaitFor("result", "done"));
    for (size_t i = 0; i < steps->size(); ++i) {
      const std::string complaint = Do((*steps)[i]);
      if (complaint.empty()) continue;
      // If the third of 40 steps fails, three are left. A failure in UndoAll keeps them all.
      steps->resize(i + 1);
      return complaint;
    }
    return UndoAll();
  }

  // The shortest sequence that fails as well.
  std::string Shorten(int text, Steps* steps, std::string complaint) {
    // Leaves out pieces of half the length, then a quarter and so on down to single steps: 4, 2
    // and 1 for a list of 8. A single step is returned as it is, since half of it is 0.
    for (size_t piece = steps->size() / 2; piece > 0; piece /= 2) {
      // The piece left out never holds the last step of the list.
      for (size_t start = 0; start + piece < steps->size();) {
        Steps fewer = *steps;
        fewer.erase(fewer.begin() + start, fewer.begin() + start + piece);
        const std::string other = Do(text, &fewer);
        if (other.empty()) {
          // This piece is needed, so go on behind it. In the other case start stays, because the
          // steps that followed have moved up to it.
          start += piece;
        } else {
          *steps = fewer;
          // Any complaint counts as a failure, so the one reported can differ from the first.
          complaint = other;
        }
      }
    }
    return complaint;
  }

  std::string Run(int text, unsigned seed, int count) {
    Steps steps = MakeSteps(seed, count);
    std::string complaint = Do(text, &steps);
    // Do may have cut the list, so this counts the steps really done. The repeats in Shorten are
    // left out.
    done_ += steps.size();
    if (complaint.empty()) return "";
    complaint = Shorten(text, &steps, complaint);
    std::string told = browser_.Eval("cases[" + std::to_string(text) + "].name") + ":";
    // Gives for example "name: [End] [Delete] - complaint", whose steps can be copied into the
    // list of found ones.
    for (const std::string& step : steps) told += " [" + step + "]";
    return told + " - " + complaint;
  }

  int texts_ = 0;
  size_t done_ = 0;

 private:
  std::string UndoAll() {
    // Ends the loop when undoing never reaches the first text.
    constexpr int kMost = 200;
    for (int i = 0; i < kMost; ++i) {
      // Asked before each press, so a text that is already back needs none.
      if (browser_.Eval("String(isBack())") == "true") return "";
      const std::string complaint = Do("Control+z");
      if (!complaint.empty()) return "undoing all: " + complaint;
    }
    return "undoing does not lead back to the first text";
  }

  std::string Do(const std::string& step) {
    // The page hears of the step before it happens, and answers with "x y" if the mouse is to be
    // used. The step stands between single quotes in the script, so it must not hold one itself.
    const std::string place = browser_.Eval("prepare('" + step + "')");
    // What follows the first space: "type ab" gives "ab". Without a space, as in "Enter", min
    // picks the last index and the value is empty.
    const std::string value = step.substr(std::min(step.find(' '), step.size() - 1) + 1);
    platform::Point point;
    // A place goes before all else. A step that has none and is neither typing, composing nor a
    // key sends no input from here.
    if (sscanf(place.c_str(), "%d %d", &point.x, &point.y) == 2) {
      step.starts_with("triple") ? act::TripleClick(browser_.window, point) : act::Click(browser_.window, point);
    } else if (step.starts_with("type")) {
      std::string typed = value;
      std::replace(typed.begin(), typed.end(), '_', ' ');
      act::Type(typed);
    } else if (step.starts_with("compose")) {
      act::Compose("ni", value);
    } else if (const auto key = GetKeys().find(step); key != GetKeys().end()) {
      act::Press(key->second.key, key->second.modifiers);
    }
    std::string complaint;
    // judge() says "wait" until the page has taken in the input. Then it gives a complaint or an
    // empty string.
    const bool heard = test::RunUntil([&] { return (complaint = browser_.Eval("judge()")) != "wait"; });
    return heard ? complaint : "the page does not hear it";
  }

  test::Browser browser_;
};

// Found so, and shortened.
TEST_F(Typing, WhatOnceLostATextIsDoneRight) {
  // Each entry is the index of a case and its steps. The index and the numbers in the steps mean
  // something only with that text, so another order or content of the cases makes these entries
  // test something else.
  const std::vector<std::pair<int, Steps>> found = {
      {0, {"Delete"}},
      {0, {"Down", "Enter", "Backspace"}},
      {0, {"type r", "click 522", "Delete", "End", "Enter", "Shift+Right", "type vxj"}},
      {1, {"beside 405", "compose 你"}},
      {1, {"click 103", "End", "Enter", "Tab", "type b"}},
      {2, {"Control+a", "End", "type t", "signature 0"}},
      {3, {"compose 你", "Shift+Right", "compose 你"}},
      {3, {"type aa_bb", "Left", "Left", "Shift+Enter", "Backspace"}},
      {0, {"Shift+Enter", "Tab"}},
      {1, {"click 103", "End", "Enter", "tool setBold", "type b", "Enter", "tool setBold", "type c"}},
      {3, {"click 392", "tool setBold", "Enter", "type p"}},
      {5, {"End", "Delete"}},
      {5, {"click 520", "Down", "Shift+Enter", "type d"}},
      {0, {"Shift+Enter", "Delete"}},
      {0, {"Right", "Delete", "tool outdent", "Control+z", "Backspace"}},
      {0, {"Enter", "Delete", "compose 你"}},
      {4, {"Control+a", "Left", "Enter", "tool setBold"}},
      {0, {"signature 421", "type kimp", "Shift+Down", "beside 885"}},
      {5, {"click 5", "Control+x", "Control+v", "type x"}},
      {3, {"compose 你", "compose 好", "Control+z"}},
      {5, {"carry 5"}},
      {2, {"triple 140"}},
      {3, {"triple 60"}},
      {0, {"type cwu", "Shift+Enter", "triple 252"}},
      {0, {"type abc", "Shift+Left", "Control+x", "type d", "Control+z"}},
      {5, {"Down", "Down", "Down", "Home", "Shift+Right", "Shift+Right", "Shift+Right", "type k"}},
      {6, {"type hw", "Left", "Tab", "Left", "Shift+End", "Control+x", "Control+v"}},
      {2, {"Down", "Backspace", "beside 891", "tool setBold", "Delete"}},
      {2, {"Down", "tool setBold", "Shift+Enter", "Delete"}},
      {3, {"carry 670", "tool setBold", "type d", "Enter", "type jk"}},
      {1, {"click 8", "tool setBold", "Enter", "Backspace"}},
      {3, {"Control+a", "tool insertUnorderedList"}},
      {3, {"type a_b", "Left", "Left", "tool setBold", "Enter", "type x", "Enter", "Backspace"}},
      {0, {"type a", "Shift+Enter", "type b", "Enter", "type c", "Up", "Home", "Shift+Down", "Delete"}},
      {0, {"compose 你", "type hov", "Control+z"}},
      {0, {"click 642", "signature 904", "Enter", "type e"}},
      {0, {"type ab", "Left", "Shift+Right", "Control+x", "Control+v", "type k", "Control+z"}},
      {0,
       {"type T", "Shift+Left", "Control+x", "click 0", "Backspace", "Shift+Right", "Control+v", "type k",
        "Control+z"}},
      {0, {"Control+a", "signature 101", "Backspace"}},
      {6, {"beside 268", "type ia", "tool setBold", "carry 517", "type a", "Enter", "click 305"}},
      {5, {"type a", "triple 8"}},
      {0, {"Shift+Down", "type k", "Right", "type etl"}},
      {0, {"tool setBold", "Shift+Left", "Control+c", "Control+v"}},
      {5, {"triple 3"}},
      {5, {"Right", "Right", "Right", "Right", "Right", "Shift+Enter", "triple 1"}},
      {3, {"click 14", "Home", "Shift+Down", "Shift+Right", "Control+c", "beside 929", "Control+v", "Up", "Enter"}},
      {6, {"Control+a", "type yy", "tool insertOrderedList"}},
      {5, {"carry 663", "Enter", "Backspace"}},
      {5, {"click 5", "tool setBold", "Enter"}},
  };
  for (const auto& [text, steps] : found) {
    // Do shortens its list at the failing step, so it gets a copy, and the message shows the steps
    // up to there.
    Steps done = steps;
    EXPECT_EQ(Do(text, &done), "") << text << ": " << testing::PrintToString(done);
  }
}

TEST_F(Typing, EachKeyDoesWhatItDoesInAnyEditor) {
  const char* const seconds = getenv("TYPING_SECONDS");
  const int64_t end = platform::TicksMs() + (seconds ? atoi(seconds) * 1000 : 0);
  constexpr unsigned kSeeds = 3;
  constexpr int kSteps = 40;
  // With a time limit the first seed comes from the clock, so that later runs try other sequences.
  // Without one the seeds are 1, 2 and 3, the same in each run. The clock is read only between
  // seeds, so the last seed still goes through all texts and may end late.
  const unsigned first = seconds ? end / 1000 % 1000000 : 1;
  for (unsigned seed = first; seconds ? platform::TicksMs() < end : seed < first + kSeeds; ++seed) {
    for (int text = 0; text < texts_; ++text) {
      const std::string complaint = Run(text, seed, kSteps);
      if (!complaint.empty()) ADD_FAILURE() << seed << ": " << complaint;
    }
  }
  if (seconds) printf("%zu steps\n", done_);
}

}  // namespace
