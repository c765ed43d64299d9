/*
 * Feeds made-up clock times to LoginPauses to see how refusals space out later tries, for the
 * background and for a user who asks.
 */
#include "protocol/base/login_pauses.h"

#include <gtest/gtest.h>

namespace mail {
namespace {

constexpr int64_t kMinute = 60'000, kStart = 100 * kMinute;

class LoginPausesTest : public testing::Test {
 protected:
  bool IsRefused(int64_t minute) {
    if (!pauses_.MayTry(kStart + minute * kMinute)) return false;
    pauses_.DidRefuse(kStart + minute * kMinute);
    return true;
  }
  bool IsRefusedForUser(int64_t minute) {
    pauses_.LetBeTried(kStart + minute * kMinute);
    return IsRefused(minute);
  }

  LoginPauses pauses_;
};

TEST_F(LoginPausesTest, TheUserIsServedAtOnceAlsoAfterANightOfRefusals) {
  pauses_.DidRefuse(kStart);
  int refusals = 0;
  int64_t minute = 1;
  for (; minute < 600; ++minute) refusals += IsRefused(minute);
  EXPECT_EQ(refusals, 40);
  EXPECT_TRUE(IsRefusedForUser(minute));
  for (int again = 0; again < 10; ++again) refusals += IsRefusedForUser(++minute);
  // Of the ten further requests, one per minute from 601 to 610, at most two may reach the server,
  // so even LetBeTried has a limit.
  EXPECT_LE(refusals, 42);  // the server would lock the account
}

TEST_F(LoginPausesTest, ATryWithoutAnAnswerIsRepeatedSoon) {
  pauses_.DidRefuse(kStart);
  EXPECT_FALSE(pauses_.MayTry(kStart + 2 * kMinute));
  EXPECT_TRUE(pauses_.MayTry(kStart + 3 * kMinute));
  // A granted MayTry starts a pause by itself: granted at 3, refused at 4, with no DidRefuse in
  // between.
  EXPECT_FALSE(pauses_.MayTry(kStart + 4 * kMinute));
  EXPECT_TRUE(pauses_.MayTry(kStart + 6 * kMinute));
}

}  // namespace
}  // namespace mail
