/*
 * Checks the frame in which flows live: who owns them, when they die and who is answered. A
 * scheduler keeps one flow for each key in a FlowTable, and later callers join it; when a flow
 * calls Complete it leaves the table, and its weak callbacks go dead. A DetachFlow has no table
 * and holds itself from Start to Finish. The counters named alive show when the objects are really
 * destroyed.
 */
#include <gtest/gtest.h>

#include "engine/frame/detach_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/flow_table.h"
#include "model/lookup/flow_types.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

// Answers everybody who has asked when it is told to.
class EchoFlow final : public MissionComplete {
 public:
  explicit EchoFlow(int* alive) : alive_(alive) { ++*alive_; }
  ~EchoFlow() override { --*alive_; }
  void Ask(DoneCallback callback) { callbacks_.push_back(std::move(callback)); }
  void Abort(const shared::ErrorPtr& error) {
    // The list is taken out first, because a callback may ask again and would otherwise change the
    // vector during the loop.
    for (const DoneCallback& callback : std::exchange(callbacks_, {})) callback(error);
    Complete();
    // Complete takes the flow out of its table, but must not destroy it while this method is still
    // running.
    ++*alive_;  // it may still touch itself
    --*alive_;
  }
  std::function<void()> MakeReply(int* replies) {
    // Bound weakly: after Complete the reply does nothing, even if somebody still holds it.
    return weak_.Bind([replies] { ++*replies; });
  }

 private:
  int* const alive_;
  std::vector<DoneCallback> callbacks_;
};

class EchoScheduler final : public FlowScheduler {
 public:
  void Ask(int64_t account, int64_t mail, DoneCallback callback) {
    const entity::MailKey key{account, mail};
    EchoFlow* flow = flows.Find(key);
    // Only the first caller for a key creates a flow; the others are added to its callbacks.
    if (!flow) flow = flows.Add(key, std::make_shared<EchoFlow>(&alive));
    flow->Ask(std::move(callback));
  }
  void OnAccountEvent(const entity::AccountMeta& account) override {
    flows.AbortAccount(account.id, MakeNoAccountError("test"));
  }

  // Declared before the table and so destroyed after it, since flows that die with the table still
  // count here.
  int alive = 0;
  FlowTable<entity::MailKey, EchoFlow> flows;
};

class FlowFrameTest : public testing::Test {
 protected:
  const test::TemporaryFolder profile_;
  test::Client client_{profile_.path()};
};

TEST_F(FlowFrameTest, OneFlowServesAKeyUntilItIsDone) {
  auto* const scheduler = FlowManager::GetInstance()->Get<EchoScheduler>();
  ASSERT_EQ(FlowManager::GetInstance()->Get<EchoScheduler>(), scheduler);
  const auto first = client_.Expect<DoneCallback>(), second = client_.Expect<DoneCallback>();
  scheduler->Ask(1, 5, first);
  scheduler->Ask(1, 5, second);
  EXPECT_EQ(scheduler->alive, 1);

  EchoFlow* const flow = scheduler->flows.Find({1, 5});
  int replies = 0;
  const std::function<void()> late = flow->MakeReply(&replies);
  flow->Abort(nullptr);
  EXPECT_TRUE(first.came() && second.came());
  late();
  EXPECT_EQ(replies, 0);
  EXPECT_FALSE(scheduler->flows.Find({1, 5}));
  // Destruction may come later than Complete, so the test waits for it.
  EXPECT_TRUE(test::Becomes([&] { return scheduler->alive; }, 0));
}

TEST_F(FlowFrameTest, WhoWaitsForARemovedAccountIsAnswered) {
  auto* const scheduler = FlowManager::GetInstance()->Get<EchoScheduler>();
  const auto gone = client_.Expect<DoneCallback>(), asked_again = client_.Expect<DoneCallback>(),
             other = client_.Expect<DoneCallback>();
  const DoneCallback answer = gone;
  scheduler->Ask(1, 5, [&](const shared::ErrorPtr& error) {
    answer(error);
    // Adds a flow for the same account while AbortAccount is going through the table. The new one
    // must neither upset the loop nor be aborted with the others.
    scheduler->Ask(1, 6, asked_again);  // somebody who tries the next mail
  });
  scheduler->Ask(2, 5, other);
  entity::AccountMeta account;
  account.id = 1;
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kRemoved, account);
  EXPECT_TRUE(gone.came() && std::get<0>(gone.Wait()));
  EXPECT_FALSE(asked_again.came() || other.came());
  // The removal has spared these two, so they are ended here and their callers get an answer.
  scheduler->flows.Find({1, 6})->Abort(nullptr);
  scheduler->flows.Find({2, 5})->Abort(nullptr);
}

class Countdown final : public DetachFlow {
 public:
  Countdown(int* alive) : alive_(alive) { ++*alive_; }
  ~Countdown() override { --*alive_; }
  void Run() {
    Start();
    // The task holds the flow only weakly. If Start did not keep it, the flow would die with the
    // block in the test below and never finish.
    shared::PostTaskToMain(weak_.Bind([this] { Finish(); }));
  }

 private:
  int* const alive_;
};

TEST_F(FlowFrameTest, ADetachedFlowKeepsItselfUntilItHasFinished) {
  int alive = 0;
  const auto finished = client_.Expect<std::function<void()>>();
  {
    const auto flow = std::make_shared<Countdown>(&alive);
    flow->SetFinishCallback(finished);
    flow->Run();
  }
  EXPECT_EQ(alive, 1);
  finished.Wait();
  EXPECT_EQ(alive, 0);
}

}  // namespace
}  // namespace qx
