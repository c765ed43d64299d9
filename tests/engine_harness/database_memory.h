#pragma once

namespace test {

// With the address sanitizer: lets the database engine have its large blocks again that it has freed. Most others are
// kept apart for a long time, and the engine asks for some with each statement, so that a test would spend a third of
// its time on new pages of memory. What is free stays forbidden to touch. Before the first database.
void ReuseDatabaseMemory();

}  // namespace test
