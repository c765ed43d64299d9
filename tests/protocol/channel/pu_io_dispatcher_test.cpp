/*
 * Checks that PUIODispatcher gives waiting handlers distinct serial ids, brings a unit to the
 * handler that waits under its id, and turns a damaged unit into an error.
 */
#include "protocol/channel/pu_io_dispatcher.h"

#include <gtest/gtest.h>

namespace xqp {
namespace {

struct Handler final : PUIOHandler {
  void OnScheduled(uint16_t id) override { serial_id = id; }
  void OnReceive(const PU& unit) override { received += unit.body; }
  void DidPUError(int32_t code) override { error = code; }
  uint16_t serial_id = 0;
  std::string received;
  int32_t error = 0;
};

TEST(PUIODispatcher, NoTwoThatWaitHaveOneSerialId) {
  PUIODispatcher dispatcher;
  const auto patient = std::make_shared<Handler>();
  EXPECT_EQ(dispatcher.Schedule(patient), 1);
  // Takes and frees the ids 2 to 65'535 while the first handler keeps 1, so that the 16-bit
  // counter has to come round.
  for (int i = 0; i < 65'534; ++i) dispatcher.RemoveDispatch(dispatcher.Schedule(std::make_shared<Handler>()));
  const auto next = std::make_shared<Handler>();
  EXPECT_EQ(dispatcher.Schedule(next), 2);  // neither 0, that of pushes, nor 1
  dispatcher.Dispatch({.serial_id = 1, .body = "for you"});
  EXPECT_EQ(patient->received, "for you");
  EXPECT_EQ(next->received, "");
}

TEST(PUIODispatcher, WhatCannotBeUnpackedIsNoAnswer) {
  PUIODispatcher dispatcher;
  const auto handler = std::make_shared<Handler>();
  const uint16_t id = dispatcher.Schedule(handler);
  dispatcher.Dispatch({.serial_id = id, .body = "?", .damaged = true});
  EXPECT_EQ(handler->error, kUndecodable);
  EXPECT_EQ(handler->received, "");
  // The error ends the wait as an answer would, so the id is free again.
  EXPECT_TRUE(dispatcher.IsIdle());
}

}  // namespace
}  // namespace xqp
