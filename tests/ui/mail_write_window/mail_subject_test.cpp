/*
 * Checks, without opening a window, how the subject of an outgoing mail is made from that of its
 * source and how saving and sending a mail take turns.
 */
#include "ui/mail_write_window/mail_subject.h"

#include <gtest/gtest.h>

#include "ui/mail_write_window/write_steps.h"

namespace ui {
namespace {

TEST(MailSubject, HasOnePrefixHoweverOftenItWasAnswered) {
  using enum MailWriteType;
  // Edit keeps the subject's own prefix and loses just the line break, which in a mail header
  // would end the subject and begin a new field.
  const std::tuple<MailWriteType, const char*, bool, const char*> cases[] = {
      {Reply, "Re: Re: seats", true, "Re: seats"},   {ReplyAll, "回复：RE:fwd: seats", false, "回复：seats"},
      {Forward, "答复： 座位", false, "转发：座位"}, {Reply, "答复: 回复: 座位", false, "回复：座位"},
      {Reply, "Re: ", true, "Re: (No subject)"},     {Reply, "", false, "回复：（无主题）"},
      {Reply, "Results", true, "Re: Results"},       {MeetingChange, "Re: 会议更新：周会", false, "会议更新：周会"},
      {Edit, "Re: a\r\nBcc: b", true, "Re: aBcc: b"}};
  for (const auto& [type, source, english, subject] : cases) EXPECT_EQ(MakeSubject(type, source, english), subject);
  EXPECT_TRUE(IsLatinSubject("Re: Seats 4"));
  EXPECT_FALSE(IsLatinSubject("Re: 2024") || IsLatinSubject("Seats 座位") || IsLatinSubject(""));
}

TEST(WriteStepsTest, RunOneAfterTheOtherAndSavingByItselfGivesWay) {
  std::vector<int> story;
  WriteSteps steps([&](WriteSteps::Step step) { story.push_back(step); });
  steps.Request(WriteSteps::kAutoSave);
  for (const auto step : {WriteSteps::kAutoSave, WriteSteps::kSend, WriteSteps::kSend, WriteSteps::kAutoSave}) {
    steps.Request(step);  // a double click sends once
  }
  // Five requests lead to three steps, so the fourth call finds nothing left and must add no step.
  for (int i = 0; i < 4; ++i) steps.Finish();
  EXPECT_EQ(story, (std::vector<int>{WriteSteps::kAutoSave, WriteSteps::kSend, WriteSteps::kAutoSave}));
}

}  // namespace
}  // namespace ui
