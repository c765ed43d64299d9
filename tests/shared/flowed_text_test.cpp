/*
 * Joins lines that end in a blank, as format=flowed mail has them. A change of quote depth or a
 * signature mark ends the paragraph.
 */
#include "shared/flowed_text.h"

#include <gtest/gtest.h>

namespace shared {
namespace {

TEST(FlowedTextTest, JoinsWhatGoesOn) {
  struct Case {
    const char *text, *joined;
    bool delete_blank = false;
  };
  // With delete_blank the blank at the break goes too, as Chinese text needs it. One leading blank
  // is taken off each stuffed line.
  const Case cases[] = {
      {"One line \r\ngoes on \r\nand ends.\r\n\r\nAnother", "One line goes on and ends.\n\nAnother"},
      {"\xE8\xAF\xB7\xE6\x8F\x90 \n\xE5\x89\x8D\n", "\xE8\xAF\xB7\xE6\x8F\x90\xE5\x89\x8D\n", true},
      {"> Quoted \n> on\n>> Deeper \nAnswer", "> Quoted on\n>> Deeper \nAnswer"},
      {" >no quote\n  two\n", ">no quote\n two\n"},  // a blank protects them
      {"Bye \n-- \nAnna", "Bye \n-- \nAnna"},        // a signature stays apart
      {"", ""},
  };
  for (const Case& test : cases) EXPECT_EQ(JoinFlowedLines(test.text, test.delete_blank), test.joined) << test.text;
}

}  // namespace
}  // namespace shared
