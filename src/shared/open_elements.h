#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace shared {

// Which elements the HTML parser has open, tag by tag and without a tree. It closes many by itself, opens formatting
// that was left open again in each block, and ignores what stands in the wrong place; so does this, after the rules of
// "tree construction" in the HTML standard, but for those of templates.
class OpenElements {
 public:
  struct Tag {
    int kind;  // the number that the parser has for the name
    int attributes = 0;
    size_t text_hash = 0;  // equal formatting is repeated three times at most
    int64_t size = 0;      // of a copy
  };

  // old_document: in these a table does not end the paragraph before it.
  explicit OpenElements(bool old_document) : old_document_(old_document) {}

  // False: it would be open inside `deepest` others, and is not opened.
  bool Start(const Tag& tag, size_t deepest);
  // Whether it closes anything.
  bool End(int kind);
  void Text(size_t size, bool is_blank);

  static bool IsFormatting(int kind);
  size_t depth() const { return open_.size(); }  // without html and body
  int at(size_t index) const { return open_[index].kind; }
  // What decides which tags count here: a part of a table, a select, or the body.
  int GetPlace() const;
  // What has been copied so far, in bytes, and compared in order to find equal formatting.
  int64_t copied() const { return copied_; }
  int64_t GetFormattingSize() const;  // of what the next block would copy
  // How far the parser has searched through the open elements so far, in steps of some 5 ns.
  int64_t searched() const { return searched_; }

 private:
  struct Element {
    int kind;
    uint32_t number;
    size_t place;  // the innermost one that decides what may stand here, itself or around it
  };
  static constexpr size_t kNoPlace = SIZE_MAX;
  struct Formatting {
    Tag tag;          // GUMBO_TAG_LAST: a cell or the like begins, and what stands before does not reach into it
    uint32_t number;  // of its last copy
  };
  using Index = std::optional<size_t>;

  bool IsInnermost(int kind) const { return !open_.empty() && open_.back().kind == kind; }
  size_t GetPlaceAround(size_t index) const { return index > 0 ? open_[index - 1].place : kNoPlace; }
  Index Find(int kind, int boundary);
  Index FindNumber(uint32_t number) const;
  Index FindFormatting(int kind) const;
  Index FindFormattingNumber(uint32_t number) const;
  void Close(Index index);    // with all inside it
  void Remove(size_t index);  // alone
  void CloseImplied(int exception);
  void CloseListItem(int kind);
  void CloseOther(int kind);
  void CloseFormatting(int kind);
  bool MoveFormatting(int kind);
  size_t FindTablePart(int kind) const;
  void CloseTablePart(int kind);
  void CloseForm();
  void CloseBefore(int kind);
  bool LeaveSelect(int kind, bool starts);
  bool OpenTablePart(const Tag& tag, size_t deepest);
  void Open(int kind);
  void OpenFormatting(const Tag& tag);
  void RepeatFormatting();
  void ForgetFormatting();

  const bool old_document_;
  std::vector<Element> open_;
  std::vector<Formatting> formatting_;
  uint32_t last_number_ = 0, form_ = 0;
  uint64_t closed_ = 0;
  int64_t copied_ = 0, searched_ = 0;
};

}  // namespace shared
