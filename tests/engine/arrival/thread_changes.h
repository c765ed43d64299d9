#pragma once

namespace test {

// How often the work that led to the running task has changed its thread since a mail server told of something by
// itself. -1: it began elsewhere, or took a way that is not counted.
int CountThreadChanges();

}  // namespace test
