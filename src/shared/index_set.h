#pragma once

#include <cstdint>
#include <vector>

namespace shared {

// Numbers from `location` to `location + length`, both included; one number has length 0.
struct Range {
  static constexpr uint64_t kOpen = ~uint64_t{0};  // as a length: without end

  uint64_t location = kOpen, length = 0;  // as made: empty

  bool IsEmpty() const { return location == kOpen; }
  uint64_t End() const { return length >= kOpen - location ? kOpen : location + length; }  // kOpen: without end
  friend bool operator==(const Range&, const Range&) = default;
};
inline Range MakeFullRange() {  // 1:*
  return {1, Range::kOpen};
}

// UIDs or message numbers: sorted ranges that neither overlap nor touch.
class IndexSet {
 public:
  IndexSet() = default;
  static IndexSet CreateWithIndex(uint64_t value) { return CreateWithRange({value, 0}); }
  static IndexSet CreateWithRange(Range range);

  void AddIndex(uint64_t value) { AddRange({value, 0}); }
  void RemoveIndex(uint64_t value) { RemoveRange({value, 0}); }
  bool ContainsIndex(uint64_t value) const;
  void AddRange(Range range);
  void RemoveRange(Range range);
  void IntersectsRange(Range range);  // keeps what lies in it
  void AddIndexSet(const IndexSet& other);
  void RemoveIndexSet(const IndexSet& other);
  void IntersectsIndexSet(const IndexSet& other);  // keeps what both hold
  void RemoveAllIndexes() { ranges_.clear(); }

  const std::vector<Range>& AllRanges() const { return ranges_; }
  size_t RangesCount() const { return ranges_.size(); }
  bool IsEmpty() const { return ranges_.empty(); }
  uint64_t Count() const;                     // of numbers; Range::kOpen when there is no end
  IndexSet GetHighest(uint64_t count) const;  // all when there are fewer
  friend bool operator==(const IndexSet&, const IndexSet&) = default;

 private:
  void Append(uint64_t first, uint64_t last);

  std::vector<Range> ranges_;
};

// The numbers of a set in ascending order. The set outlives it and stays as it is.
//   for (IndexSetIterator uid(uids); uid.Next();) Fetch(uid.value());
class IndexSetIterator {
 public:
  explicit IndexSetIterator(const IndexSet& set) : ranges_(set.AllRanges()) {}
  bool Next();
  uint64_t value() const { return value_; }

 private:
  const std::vector<Range>& ranges_;
  size_t range_ = 0;
  uint64_t value_ = 0;
  bool inside_ = false;  // value_ lies in the current range
};

}  // namespace shared
