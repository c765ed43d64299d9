#include "shared/index_set.h"

#include <algorithm>

namespace shared {
namespace {

Range Between(uint64_t first, uint64_t last) {
  return {first, last == Range::kOpen ? Range::kOpen : last - first};
}

// Whether a range that ends at `end` leaves no number free before `next`.
bool Touches(uint64_t end, uint64_t next) {
  return end >= next || end + 1 == next;
}

}  // namespace

IndexSet IndexSet::CreateWithRange(Range range) {
  IndexSet set;
  set.AddRange(range);
  return set;
}

bool IndexSet::ContainsIndex(uint64_t value) const {
  const auto range = std::ranges::lower_bound(ranges_, value, {}, &Range::End);
  return range != ranges_.end() && range->location <= value;
}

void IndexSet::AddRange(Range range) {
  if (range.IsEmpty()) return;
  uint64_t first = range.location, last = range.End();
  const auto begin =
      std::ranges::partition_point(ranges_, [first](const Range& r) { return !Touches(r.End(), first); });
  auto end = begin;
  for (; end != ranges_.end() && Touches(last, end->location); ++end) {
    first = std::min(first, end->location);
    last = std::max(last, end->End());
  }
  if (begin == end) {
    ranges_.insert(begin, Between(first, last));
  } else {
    *begin = Between(first, last);
    ranges_.erase(begin + 1, end);
  }
}

void IndexSet::RemoveRange(Range range) {
  if (range.IsEmpty()) return;
  const uint64_t first = range.location, last = range.End();
  const auto begin = std::ranges::lower_bound(ranges_, first, {}, &Range::End);
  auto end = begin;
  while (end != ranges_.end() && end->location <= last) ++end;
  if (begin == end) return;
  std::vector<Range> rest;  // at most one piece on each side
  if (begin->location < first) rest.push_back(Between(begin->location, first - 1));
  if (const uint64_t old_last = (end - 1)->End(); old_last > last) rest.push_back(Between(last + 1, old_last));
  ranges_.insert(ranges_.erase(begin, end), rest.begin(), rest.end());
}

void IndexSet::IntersectsRange(Range range) {
  IntersectsIndexSet(CreateWithRange(range));
}

void IndexSet::AddIndexSet(const IndexSet& other) {
  std::vector<Range> all;
  all.reserve(ranges_.size() + other.ranges_.size());
  std::ranges::merge(ranges_, other.ranges_, std::back_inserter(all), {}, &Range::location, &Range::location);
  ranges_.clear();
  for (const Range& range : all) Append(range.location, range.End());
}

void IndexSet::RemoveIndexSet(const IndexSet& other) {
  IndexSet rest;  // everything that the other one does not hold
  uint64_t next = 0;
  for (const Range& range : other.ranges_) {
    if (range.location > next) rest.ranges_.push_back(Between(next, range.location - 1));
    next = range.End() == Range::kOpen ? Range::kOpen : range.End() + 1;
  }
  if (next != Range::kOpen) rest.ranges_.push_back(Between(next, Range::kOpen));
  IntersectsIndexSet(rest);
}

void IndexSet::IntersectsIndexSet(const IndexSet& other) {
  std::vector<Range> both;
  auto a = ranges_.begin();
  auto b = other.ranges_.begin();
  while (a != ranges_.end() && b != other.ranges_.end()) {
    const uint64_t first = std::max(a->location, b->location), last = std::min(a->End(), b->End());
    if (first <= last) both.push_back(Between(first, last));
    a->End() < b->End() ? ++a : ++b;
  }
  ranges_ = std::move(both);
}

uint64_t IndexSet::Count() const {
  uint64_t count = 0;
  for (const Range& range : ranges_) {
    if (range.End() == Range::kOpen) return Range::kOpen;
    count += range.length + 1;
  }
  return count;
}

// Behind or into the last range.
void IndexSet::Append(uint64_t first, uint64_t last) {
  if (!ranges_.empty() && Touches(ranges_.back().End(), first)) {
    ranges_.back() = Between(ranges_.back().location, std::max(ranges_.back().End(), last));
  } else {
    ranges_.push_back(Between(first, last));
  }
}

IndexSet IndexSet::GetHighest(uint64_t count) const {
  IndexSet highest;
  for (auto range = ranges_.rbegin(); range != ranges_.rend() && count > 0; ++range) {
    const uint64_t taken = range->length >= count ? count : range->length + 1;
    highest.ranges_.push_back(Between(range->End() - (taken - 1), range->End()));
    count -= taken;
  }
  std::ranges::reverse(highest.ranges_);
  return highest;
}

bool IndexSetIterator::Next() {
  if (inside_ && value_ < ranges_[range_].End()) {
    ++value_;
    return true;
  }
  if (inside_) ++range_;
  inside_ = range_ < ranges_.size();
  if (inside_) value_ = ranges_[range_].location;
  return inside_;
}

}  // namespace shared
