#pragma once

#include <string_view>
#include <vector>

#include "ui/framework/geometry.h"

namespace ui {

class Box;
class Control;

// Places the children of its box. This one puts each by its own alignment into the whole box, above one another; a
// child that floats is placed like that in every layout.
class Layout {
 public:
  virtual ~Layout() = default;
  void SetOwner(Box* owner) { owner_ = owner; }
  virtual bool SetAttribute(std::string_view name, std::string_view value);              // false: not known
  virtual Size ArrangeChild(const std::vector<Control*>& items, const Rect& rect);       // what the children need
  virtual Size EstimateSizeByChild(const std::vector<Control*>& items, Size available);  // with the padding
  virtual bool FollowsWidth() const { return false; }  // the height depends on the width, whatever the children say
  virtual Rect GetPadding() const;
  virtual void SetPadding(int left, int top, int right, int bottom);
  virtual int GetChildMargin() const;
  virtual void SetChildMargin(int margin);  // between two children

  static void PlaceFloat(Control* child, const Rect& rect);

 protected:
  Box* owner_ = nullptr;

 private:
  Rect padding_;
  int child_margin_ = 0;
};

class VLayout : public Layout {  // from top to bottom
 public:
  Size ArrangeChild(const std::vector<Control*>& items, const Rect& rect) override;
  Size EstimateSizeByChild(const std::vector<Control*>& items, Size available) override;
};

class HLayout : public Layout {  // from left to right
 public:
  Size ArrangeChild(const std::vector<Control*>& items, const Rect& rect) override;
  Size EstimateSizeByChild(const std::vector<Control*>& items, Size available) override;
};

class TileLayout : public Layout {  // equal cells, row by row
 public:
  bool SetAttribute(std::string_view name, std::string_view value) override;
  Size ArrangeChild(const std::vector<Control*>& items, const Rect& rect) override;
  Size EstimateSizeByChild(const std::vector<Control*>& items, Size available) override;
  bool FollowsWidth() const override { return item_size_.width > 0; }
  void SetItemSize(Size size);
  void SetColumns(int columns);  // counts when the items have no width

 private:
  Size GetItemSize() const;
  int GetColumns(int width) const;
  int GetRowsHeight(int items, int columns) const;

  Size item_size_;
  int columns_ = 1;
};

}  // namespace ui
