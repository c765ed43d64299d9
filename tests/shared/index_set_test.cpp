/*
 * Runs the same random steps on an IndexSet and on a std::set and compares the two after each
 * step, then checks ranges without an end by hand. Numbers lists a set one by one, which only
 * suits sets that end, so the second test compares whole sets and their ranges, built with Make.
 */
#include "shared/index_set.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace shared {
namespace {

IndexSet Make(std::initializer_list<std::pair<uint64_t, uint64_t>> ranges) {  // first, last
  IndexSet set;
  // The second field of a Range is the last number minus the first, not a count: 1 to 10 is {1,
  // 9}, and a single number has 0.
  for (const auto& [first, last] : ranges) set.AddRange({first, last - first});
  return set;
}

std::vector<uint64_t> Numbers(const IndexSet& set) {
  std::vector<uint64_t> numbers;
  for (IndexSetIterator i(set); i.Next();) numbers.push_back(i.value());
  return numbers;
}

// Whatever is done to it, a plain set of numbers says the same.
TEST(IndexSetTest, NeverLosesANumber) {
  std::mt19937 random(1);
  const auto pick = [&random](int below) { return std::uniform_int_distribution<int>(0, below - 1)(random); };
  for (int round = 0; round < 200; ++round) {
    IndexSet set;
    std::set<uint64_t> plain;
    for (int step = 0; step < 100; ++step) {
      const uint64_t first = pick(120), last = first + pick(12);
      const Range range{first, last - first};
      IndexSet other;
      std::set<uint64_t> other_plain;
      for (int i = 0; i < 8; ++i) {
        const uint64_t number = pick(130);
        other.AddIndex(number);
        other_plain.insert(number);
      }
      // Only every twentieth step can draw 4 or 5, the kinds that intersect. They keep no more
      // than both sides share, so drawn often they would leave little to test.
      switch (const int kind = pick(step % 20 == 19 ? 6 : 4)) {
        case 0:
          set.AddRange(range);
          for (uint64_t n = first; n <= last; ++n) plain.insert(n);
          break;
        case 1:
          set.RemoveRange(range);
          for (uint64_t n = first; n <= last; ++n) plain.erase(n);
          break;
        case 2:
          set.AddIndexSet(other);
          plain.insert(other_plain.begin(), other_plain.end());
          break;
        case 3:
          set.RemoveIndexSet(other);
          for (const uint64_t n : other_plain) plain.erase(n);
          break;
        default:
          // For kind 4 other is made to hold the range, so that one erase_if serves both kinds.
          if (kind == 4) other = IndexSet::CreateWithRange(range);
          kind == 4 ? set.IntersectsRange(range) : set.IntersectsIndexSet(other);
          std::erase_if(plain, [&](uint64_t n) { return !other.ContainsIndex(n); });
      }
      ASSERT_EQ(Numbers(set), std::vector<uint64_t>(plain.begin(), plain.end()));
      ASSERT_EQ(set.Count(), plain.size());
      const size_t wanted = pick(20);
      ASSERT_EQ(Numbers(set.GetHighest(wanted)),
                std::vector<uint64_t>(std::prev(plain.end(), std::min(wanted, plain.size())), plain.end()));
      for (size_t i = 1; i < set.RangesCount(); ++i) {
        // Ranges that touch must have been joined: 3 to 5 and 6 to 8 have to be one range, while 3
        // to 5 and 7 stay two.
        ASSERT_GT(set.AllRanges()[i].location, set.AllRanges()[i - 1].End() + 1);
      }
    }
  }
}

TEST(IndexSetTest, OpenRanges) {
  IndexSet set = Make({{1, 10}});
  set.RemoveRange({2, Range::kOpen});
  EXPECT_EQ(set, Make({{1, 1}}));
  set.AddRange({12, Range::kOpen});
  set.AddIndex(500);
  EXPECT_EQ(set.RangesCount(), 2u);
  EXPECT_TRUE(set.ContainsIndex(1'000'000));
  EXPECT_EQ(set.Count(), Range::kOpen);
  set.IntersectsRange({0, 20});
  EXPECT_EQ(set, Make({{1, 1}, {12, 20}}));
  IndexSet all = IndexSet::CreateWithRange(MakeFullRange());
  all.RemoveIndexSet(set);
  // The full range begins at 1, so without 1 and 12 to 20 it leaves 2 to 11 and everything from
  // 21, but no 0.
  EXPECT_EQ(all.AllRanges(), (std::vector<Range>{{2, 9}, {21, Range::kOpen}}));
  all.RemoveRange({0, Range::kOpen});
  EXPECT_TRUE(all.IsEmpty());
  all.AddRange({});
  EXPECT_TRUE(all.IsEmpty());
}

}  // namespace
}  // namespace shared
