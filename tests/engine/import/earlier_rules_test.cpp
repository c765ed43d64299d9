/*
 * Writes rule files as the earlier client left them and compares what ReadEarlierRules makes of
 * them, as plain text. Rule lays out the bytes of one rule, Convert puts them with an XML file of
 * actions into a temporary folder and reads that, and Describe turns the rules and the reported
 * names into lines. What cannot be carried over exactly has to come out switched off or be lost,
 * and be reported by name.
 */
#include "engine/import/earlier_rules.h"

#include <gtest/gtest.h>

#include "tests/engine/import/old_folder.h"

namespace migration {
namespace {

struct OldCondition {
  int32_t field = 3, match = 0;
  std::string text = "A";
  std::string more;  // a second text
};

// Four bytes in the order of this machine. The length is given, so zero bytes stay in the string.
std::string Number(int32_t number) {
  return {reinterpret_cast<const char*>(&number), sizeof number};
}

std::string Text(const std::string& ascii) {
  return test::Utf16(ascii).substr(0, 2 * ascii.size());
}

// The length of the name is written as a fixed 2, so id must have one digit: r1 fits, r10 would
// not.
std::string Rule(int32_t id, uint8_t mode, const std::vector<OldCondition>& conditions) {
  std::string data = Number(id) + '\1' + Number(2) + Text("r" + std::to_string(id)) + '\1';
  data += static_cast<char>(mode);
  data += Number(static_cast<int32_t>(conditions.size()));
  for (const OldCondition& each : conditions) {
    // The last number counts the texts that follow, from 0 to 2. An empty one is neither counted
    // nor written.
    data += Number(0) + Number(each.field) + Number(each.match) + Number(!each.text.empty() + !each.more.empty());
    for (const std::string& text : {each.text, each.more}) {
      if (!text.empty()) data += Number(static_cast<int32_t>(text.size())) + Text(text);
    }
  }
  return data;
}

// "off +1A -3B: 6", one rule after the other: its conditions by their places, and what it does.
std::string Describe(const EarlierRules& read) {
  std::string result;
  for (const auto& rule : read.rules) {
    result += rule.disable ? "off" : "on";
    for (const auto& condition : rule.conditions) {
      result += (condition.match_kind == 0 ? " +" : " -") + std::to_string(condition.type) + condition.value;
    }
    result += ":";
    for (const auto& operation : rule.operations) result += " " + std::to_string(operation.type) + operation.value;
    result += "\n";
  }
  for (const std::string& name : read.lost) result += "lost " + name + "\n";
  for (const std::string& name : read.incomplete) result += "part of " + name + "\n";
  return result;
}

constexpr char kDelete[] = "<Rule RuleType=\"7\"/>";

// count is written as given, whatever rules holds, so a test can announce more rules than there
// are.
std::string Convert(const std::string& rules, int count, const std::string& actions, const std::string& black = {}) {
  const test::TemporaryFolder folder;
  test::WriteText(folder / "filtercon.bat", Number(0x1234) + Number(count) + rules);
  // The second entry has the lower Order, 3 before 5, so rule 2 comes out ahead of rule 1. Where
  // the file holds rule 1 alone, this entry leaves nothing in the result.
  test::WriteText(folder / "FilterExc.xml",
                  "<?xml version=\"1.0\" encoding=\"gb2312\"?><All><Excute Id=\"1\" Order=\"5\">" + actions +
                      "</Excute><Excute Id=\"2\" Order=\"3\"><Rule RuleType=\"3\"/></Excute></All>");
  if (!black.empty()) test::WriteText(folder / "black", black);
  return Describe(ReadEarlierRules(folder.path(), {{10, "Work"}}));
}

TEST(EarlierRules, NoneHitsMoreThanItDid) {
  // Mode 0 keeps the conditions together in one rule. Mode 1 makes a rule of each, and then only
  // the doubtful one is switched off. An address without a place becomes three rules, for 1, 2 and
  // 3.
  const std::tuple<uint8_t, std::vector<OldCondition>, std::string> cases[] = {
      {0, {{3, 0, "A"}, {1, 3, "b"}}, "on +3A -1b: 6\n"},
      {0, {{3, 0, "A"}, {77, 0, "body"}}, "off +3A +3body: 6\npart of r1\n"},  // of a place that we do not know
      {0, {{3, 0, "A"}, {3, 55, "B"}}, "off +3A +3B: 6\npart of r1\n"},        // or a comparison
      {0, {{3, 6, "A"}}, "off +3A: 6\npart of r1\n"},                          // ours catches more
      {0, {{3, 0, "A", "B"}}, "off +3A +3B: 6\npart of r1\n"},                 // one of them, or all?
      {0, {{0, 3, "X"}}, "off -3X: 6\npart of r1\n"},                          // nowhere
      {0, {{1, 0, "a"}, {1, 0, "b"}}, "off +1a +1b: 6\npart of r1\n"},         // ours takes one of them for enough
      {0, {{3, 0, "A"}, {0, 0, "text"}}, "on +3A +3text: 6\n"},                // anywhere, but no address
      {0, {{0, 0, "a@b.c"}}, "on +1a@b.c: 6\non +2a@b.c: 6\non +3a@b.c: 6\n"},
      {1, {{3, 0, "A"}, {77, 0, "B"}, {2, 0, "C"}}, "on +3A: 6\noff +3B: 6\non +2C: 6\npart of r1\n"},
      {0, {{77, 0, ""}}, "lost r1\n"},
      {2, {{3, 0, "A"}}, "off +3A: 6\npart of r1\n"},
  };
  for (const auto& [mode, conditions, expected] : cases) {
    EXPECT_EQ(Convert(Rule(1, mode, conditions), 1, kDelete), expected);
  }
}

TEST(EarlierRules, ActionsAndOrderComeAlong) {
  const std::vector<OldCondition> subject = {{}};
  const std::string two = Rule(1, 0, subject) + Rule(2, 0, subject);
  // Each address in black becomes a rule ahead of the others, and a line that is no address is
  // reported as lost.
  EXPECT_EQ(Convert(two, 2, kDelete, "x@y.z\r\nno address\ncut@of"),
            "on +1x@y.z: 1 6\non +3A: 2\non +3A: 6\nlost no address\nlost cut@of\n");
  const std::pair<const char*, const char*> cases[] = {
      {"<Rule RuleType=\"0\" nParam2=\"10\"/><Rule RuleType=\"8\" nParam1=\"1\"/>", "on +3A: 3Work 1\n"},
      {"<Rule RuleType=\"0\" nParam2=\"11\"/>", "off +3A: 3收件箱\npart of r1\n"},
      {"<Rule RuleType=\"2\" csParam=\"a@b.c\"/><Rule RuleType=\"2\" csParam=\"x\"/><Rule RuleType=\"2\" "
       "csParam=\"d@e.f\"/>",
       "off +3A: 4a@b.c\noff +3A: 4d@e.f\npart of r1\n"},
      {"<Rule RuleType=\"99\"/>", "lost r1\n"},
      {"<Rule RuleType=\"3\"/><Rule RuleType=\"99\"/>", "off +3A: 2\npart of r1\n"},
      {"<Rule RuleType=\"2\" csParam=\"x\"/><Rule RuleType=\"7\"/>",
       "off +3A: 6\npart of r1\n"},  // deleted, and sent to nobody
  };
  for (const auto& [actions, expected] : cases) EXPECT_EQ(Convert(Rule(1, 0, subject), 1, actions), expected);
  // The XML breaks off at a zero byte. The action before it is kept, but the rule is switched off.
  EXPECT_EQ(Convert(Rule(1, 0, subject), 1, "<Rule RuleType=\"3\"/><Rule RuleT" + std::string(1, '\0')),
            "off +3A: 2\npart of r1\n");
  // A file that is cut short keeps the rules before.
  EXPECT_EQ(Convert(two.substr(0, two.size() - 3), 2, kDelete), "on +3A: 6\nlost filtercon.bat\n");
}

}  // namespace
}  // namespace migration
