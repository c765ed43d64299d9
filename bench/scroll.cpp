// How long one step of the wheel takes in a list of 100,000 mails that fills a window of 1,600 x 1,000 pixels: the new
// row is filled and placed, and the list painted. The same list with 1,000 mails stands beside it: neither time nor
// memory may follow the number of rows.
// Links: ui_framework
#include <memory>
#include <new>
#include <string>
#include <vector>

#include "bench/support.h"
#include "bench/toolkit.h"
#include "platform/window/canvas.h"
#include "ui/framework/virtual_list_box.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"

namespace {

// A window of 1,000 pixels shows 12.5 rows of 80, so about 13 are painted however long the list
// is.
constexpr int kRows = 100000, kFewRows = 1000, kRowHeight = 80, kRounds = 300;
constexpr ui::Rect kWindow{0, 0, 1600, 1000};
constexpr double kLimit = 0.008;  // seconds

// Counts the bytes asked of operator new since the start. Freeing does not lower it, so a
// difference tells what was allocated in between, not what is still held.
size_t allocated = 0;

constexpr char kRow[] = R"(<Window><HBox class="mail_row" padding="20,0,8,0" childmargin="10">
    <Control width="32" height="32" valign="center" bkimage="../public/icon/envelope.svg" />
    <VBox padding="0,4,0,4"><HBox height="21"><Label name="sender" font="7" width="stretch" />
    <Label name="time" font="0" normaltextcolor="richedit_prompt" /></HBox>
    <HBox height="20"><Label name="subject" width="stretch" /><Control width="16" height="16" bkimage="../public/icon/star.svg" /></HBox>
    <Label name="summary" class="hint" width="stretch" /></VBox></HBox></Window>)";

class MailRow : public ui::ListContainerElement {
 public:
  MailRow() { SetClass("mail_row"); }
  // The labels are set only in DoInit, so that has to run before the first call here.
  void Show(int index) {
    const std::string number = std::to_string(index);
    sender_->SetText("Ada Example " + number);
    time_->SetText("12:" + std::to_string(10 + index % 50));
    subject_->SetText("会议安排 Minutes of meeting " + number);
    summary_->SetText("你好，附件是上次会议的记录。 Please find the notes attached, number " + number);
  }

 protected:
  void DoInit() override {
    // The controls must be built before they can be found. The names have to match those in kRow:
    // Find gives null for a control that is missing or is no label.
    ui::BuildBoxFromXmlCached(this, kRow);
    sender_ = Find("sender");
    time_ = Find("time");
    subject_ = Find("subject");
    summary_ = Find("summary");
  }

 private:
  ui::Label* Find(const char* name) const { return dynamic_cast<ui::Label*>(FindSubControl(name)); }
  ui::Label *sender_ = nullptr, *time_ = nullptr, *subject_ = nullptr, *summary_ = nullptr;
};

class MailList : public ui::VListBox2 {
 public:
  explicit MailList(int rows) : rows_(rows) {
    SetElementHeight(kRowHeight);
    EnableScrollBar(true, false);
  }

 private:
  ui::Control* CreateElement() override { return new MailRow; }
  void FillElement(ui::Control* element, int index) override {
    // The long list shows numbers from 100,000 on and the short one 1,000 to 1,999, so the two
    // ranges never meet.
    static_cast<MailRow*>(element)->Show(rows_ + index);  // texts that the other list has not painted yet
  }
  int GetDataCount() const override { return rows_; }

  const int rows_;
};

class ListWindow : public ui::Window {
 public:
  explicit ListWindow(int rows) : list_(new MailList(rows)) {
    SetResourcePath("bench");
    Create({.rect = kWindow});
    list_->SetBkColor("bk_list");
    AttachDialog(list_);
    // The first paint happens here, so the cost of filling the whole window for the first time is
    // in no step.
    OnPaint(&canvas_, kWindow);
  }
  void Step() {
    const size_t before = allocated;
    const int range = list_->GetScrollRange().height, y = list_->GetScrollPos().height + kRowHeight;
    // Starts again at the top once the end is passed. The short list is 80,000 pixels high and
    // gets there after some 990 steps, well beyond the 300 rounds.
    list_->SetScrollPosY(y > range ? 0 : y);
    OnPaint(&canvas_, kWindow);
    // The difference is taken before the vector grows, so its own memory is not counted in this
    // step, nor in the next, which reads the counter anew.
    bytes_.push_back(static_cast<double>(allocated - before));
  }
  // With the median, a few steps that allocate much more than the rest do not sway the result.
  double GetBytes() const { return bench::Median(bytes_); }

 private:
  const std::shared_ptr<platform::Image> picture_ = platform::Image::Make(kWindow.width(), kWindow.height());
  // Made from picture_, which therefore has to be declared before it.
  platform::Canvas canvas_{picture_};
  MailList* const list_;
  std::vector<double> bytes_;
};

}  // namespace

#pragma GCC diagnostic ignored "-Wmismatched-new-delete"  // the compiler sees only one of the pair replaced
// Replaces the operator for the whole program, so allocations of the toolkit count as well, as far
// as they use new. Memory comes from malloc, so both forms of delete below have to use free.
void* operator new(size_t size) {
  allocated += size;
  void* const memory = std::malloc(size);
  if (!memory) throw std::bad_alloc();
  return memory;
}
void operator delete(void* memory) noexcept {
  std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}

int main() {
  const bench::Toolkit toolkit;
  double many_bytes = 0, few_bytes = 0;
  bench::Times times;
  {
    ListWindow many(kRows), few(kFewRows);
    times = bench::Compare(
        kRounds, [&many] { many.Step(); }, [&few] { few.Step(); });
    // Has to be read inside the block, as the windows and their figures are gone after it.
    many_bytes = many.GetBytes();
    few_bytes = few.GetBytes();
  }
  printf("Limit: %.0f ms. Allocated in a step: %.0f bytes, with %d rows %.0f\n", kLimit * 1e3, many_bytes, kFewRows,
         few_bytes);
  bench::Report("a step in 100,000 rows", 1.2, times, 1e3, "ms");
  // Fails if a step in the long list is too slow or allocates more than twice as much as in the
  // short one: with 10,000 bytes there, 20,000 still pass. The factor leaves room for small
  // differences, while memory that follows the 100 times as many rows would go far beyond it.
  return times.ours <= kLimit && many_bytes <= 2 * few_bytes ? 0 : 1;
}
