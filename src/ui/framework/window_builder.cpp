/*
 * Turns skin markup into a tree of controls and applies what the markup says about fonts, classes,
 * colours and the window. A WindowBuilder first loads the document; CreateFromMarkup then handles
 * the settings at the root and hands the content to a SkinReader, whose Build and Put call each
 * other down the tree. An Include starts a further WindowBuilder, which adds to the same parent
 * and inherits the chain of source names by which loops are found. The parsed document stays in
 * its builder, so CreateFromMarkup can run repeatedly after one successful load.
 */
#include "ui/framework/window_builder.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <memory>
#include <unordered_map>

#include "platform/window/screen.h"
#include "ui/framework/combo.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/progress.h"
#include "ui/framework/resource_package.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/splitter.h"
#include "ui/framework/string_util.h"
#include "ui/framework/tab_box.h"
#include "ui/framework/tree_view.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

// Upper bound for the count of a single Include: a count of 5000 builds 1000 copies.
constexpr int kMostCopies = 1000;

template <class T>
Control* Make() {
  return new T;
}

template <class T>
Control* MakeList() {
  return new ListBox(std::make_unique<T>());
}

Control* MakeScrollableBox() {
  return new ScrollableBox(std::make_unique<VLayout>());
}

// Answers null for a name outside the table, which lets SkinReader go on to the callbacks. The
// keys are literals, so the string views in the static map stay valid.
Control* MakeControl(std::string_view element) {
  static const std::unordered_map<std::string_view, Control* (*)()> kMakers = {
      {"Control", Make<Control>},
      {"Box", Make<Box>},
      {"HBox", Make<HBox>},
      {"VBox", Make<VBox>},
      {"TileBox", Make<TileBox>},
      {"Label", Make<Label>},
      {"LabelBox", Make<LabelBox>},
      {"Button", Make<Button>},
      {"ButtonBox", Make<ButtonBox>},
      {"CheckBox", Make<CheckBox>},
      {"CheckBoxBox", Make<CheckBoxBox>},
      {"Option", Make<Option>},
      {"OptionBox", Make<OptionBox>},
      {"ScrollBar", Make<ScrollBar>},
      {"ScrollableBox", MakeScrollableBox},
      {"Splitter", Make<Splitter>},
      {"VListBox", MakeList<VLayout>},
      {"HListBox", MakeList<HLayout>},
      {"TileListBox", MakeList<TileLayout>},
      {"ListContainerElement", Make<ListContainerElement>},
      {"TabBox", Make<TabBox>},
      {"TreeView", Make<TreeView>},
      {"TreeNode", Make<TreeNode>},
      {"Combo", Make<Combo>},
      {"Progress", Make<Progress>},
      {"Slider", Make<Slider>},
      {"RichEdit", Make<RichEdit>},
  };
  const auto found = kMakers.find(element);
  return found == kMakers.end() ? nullptr : found->second();
}

// These elements never become controls. Build passes over them, and CreateFromMarkup skips them
// when it looks for the first element of content.
bool IsResource(std::string_view element) {
  return element == "Image" || element == "Font" || element == "Class" || element == "TextColor";
}

template <class F>
void ForEachChild(const MarkupNode& node, const F& call) {
  for (MarkupNode child = node.GetChild(); child.IsValid(); child = child.GetSibling()) call(child);
}

void ApplyAttributes(const MarkupNode& node, Control* control) {
  for (int i = 0; i < node.GetAttributeCount(); ++i) {
    control->SetAttribute(node.GetAttributeName(i), node.GetAttributeValue(i));
  }
}

// Entries without a name are dropped, because fonts, classes and colours are all registered under
// it. What is set here goes to the shared resources, not to one window.
void ReadGlobal(const MarkupNode& root) {
  for (int i = 0; i < root.GetAttributeCount(); ++i) {
    const std::string value(root.GetAttributeValue(i));
    if (root.GetAttributeName(i) == "defaultfontcolor") SetDefaultTextColorName(value);
    if (root.GetAttributeName(i) == "disabledfontcolor") SetDefaultDisabledTextColorName(value);
  }
  ForEachChild(root, [](const MarkupNode& node) {
    const std::string name(node.GetAttributeValue("name"));
    if (name.empty()) return;
    if (node.GetName() == "Font") {
      const std::string_view size = node.GetAttributeValue("size");
      // A font without a size gets 12.
      AddFont({name, size.empty() ? 12 : ReadInt(size), ReadBool(node.GetAttributeValue("bold")),
               ReadBool(node.GetAttributeValue("underline")), ReadBool(node.GetAttributeValue("italic"))});
    } else if (node.GetName() == "Class") {
      AddClass(name, std::string(node.GetAttributeValue("value")));
    } else if (node.GetName() == "TextColor") {
      AddTextColor(name, node.GetAttributeValue("value"));
    }
  });
}

// "0.8,0.5" of the work area, within the limits that were given before.
void SetSizeInPercent(Window* window, std::string_view value) {
  // A part that is missing or can't be parsed stays 0, and limit then keeps the old size for that
  // side. So "0.8" alone changes only the width.
  double part[2] = {0, 0};
  // Without a comma find gives npos, which min turns into the length of the text, so the first
  // number may use all of it.
  const size_t comma = std::min(value.find(','), value.size());
  std::from_chars(value.data(), value.data() + comma, part[0]);
  if (comma < value.size()) std::from_chars(value.data() + comma + 1, value.data() + value.size(), part[1]);
  const Rect area = platform::GetMonitorAt(window->GetPos(true)).work_area;
  const Size old = window->GetSkinSize(), least = window->GetMinInfo(), most = window->GetMaxInfo();
  const auto limit = [](double size, int old, int least, int most) {
    // Written as a negation so that NaN, which from_chars can read, also falls back to the old
    // size.
    if (!(size >= 1)) return old;
    // The maximum is applied after the minimum and wins when they conflict: least 800 and most 600
    // give 600. Without a maximum, 1e6 keeps the conversion to int in range. For a work area 1920
    // wide, 0.8 gives 1536 before these limits.
    if (least > 0) size = std::max<double>(size, least);
    return static_cast<int>(most > 0 ? std::min<double>(size, most) : std::min(size, 1e6));
  };
  window->SetSkinSize(window->UnscaleInt(limit(area.width() * part[0], old.width, least.width, most.width)),
                      window->UnscaleInt(limit(area.height() * part[1], old.height, least.height, most.height)));
}

// Attributes take effect one by one in the order of the markup. For "sizepercent" this matters: it
// reads the minimum, maximum and size as they stand at that moment, so "mininfo" and "maxinfo"
// have to come before it.
void SetWindowAttribute(Window* window, std::string_view name, std::string_view value) {
  // Read for every attribute, but used only by those that take a pair of numbers.
  const Size size = ReadSize(value);
  if (name == "size") {
    window->SetSkinSize(size.width, size.height);
  } else if (name == "sizepercent") {
    SetSizeInPercent(window, value);
  } else if (name == "sizebox") {
    window->SetSizeBox(ReadRect(value));
  } else if (name == "caption") {
    window->SetCaptionRect(ReadRect(value));
  } else if (name == "text") {
    platform::SetTitle(window->GetHandle(), std::string(value));
  } else if (name == "textid") {
    window->SetTextId(value);
  } else if (name == "roundcorner") {
    window->SetRoundCorner(size.width, size.height);
  } else if (name == "mininfo") {
    window->SetMinInfo(size.width, size.height);
  } else if (name == "maxinfo") {
    window->SetMaxInfo(size.width, size.height);
  } else if (name == "shadowattached") {
    window->SetShadowAttached(ReadBool(value));
  } else if (name == "enabledrop") {
    window->SetAcceptsDrops(ReadBool(value));
  } else {
    ReportFault("No attribute " + std::string(name) + "=\"" + std::string(value) + "\", for a window");
  }
}

void ReadWindow(const MarkupNode& root, Window* window) {
  // The handle is tested before each attribute, so the loop ends as soon as the window has none.
  // The classes below are added in either case.
  for (int i = 0; window->GetHandle() && i < root.GetAttributeCount(); ++i) {
    SetWindowAttribute(window, root.GetAttributeName(i), root.GetAttributeValue(i));
  }
  ForEachChild(root, [window](const MarkupNode& node) {
    const std::string name(node.GetAttributeValue("name"));
    if (node.GetName() == "Class" && !name.empty()) {
      // Goes to this window, while ReadGlobal registers its classes for all.
      window->AddClass(name, std::string(node.GetAttributeValue("value")));
    }
  });
}

// What an Event element says: when this happens, another control takes these attributes.
void AttachEvents(const MarkupNode& node, Control* control, bool bubbled) {
  Box* const box = dynamic_cast<Box*>(control);
  // Build has no parent to offer for an event at the top of a skin, and only a box can take
  // bubbled events.
  if (!control || (bubbled && !box)) return;
  const std::string attributes(node.GetAttributeValue("applyattribute"));
  for (const std::string& type : SplitString(node.GetAttributeValue("type"), " ")) {
    if (GetEventType(type) == kEventNone) ReportFault("No event " + type);
    // Each pair of type and receiver gets a callback of its own: two types and two receivers make
    // four.
    for (const std::string& receiver : SplitString(node.GetAttributeValue("receiver"), " ")) {
      // The strings are captured by copy, since the callback outlives the markup node. The
      // receiver's name is passed on only when the event fires, so its element may stand later in
      // the skin than this one.
      const EventCallback callback = control->ToWeakCallback([control, receiver, attributes](const EventArgs&) {
        return control->ApplyAttributeAction(receiver, attributes);
      });
      if (bubbled) {
        box->AttachXmlBubbledEvent(GetEventType(type), callback);
      } else {
        control->AttachXmlEvent(GetEventType(type), callback);
      }
    }
  }
}

}  // namespace

// One pass over a skin.
class SkinReader {
 public:
  // Keeps references to the callback and the sources, so both must outlive the reader.
  // CreateFromMarkup uses it as a local for one build.
  SkinReader(const CreateControlCallback& callback, Window* window, const std::vector<std::string>& sources)
      : callback_(callback), window_(window), sources_(sources) {}

  // The elements below `node` become children of `parent`. Answers the first control; null also when `parent` takes
  // none.
  Control* Build(const MarkupNode& node, Control* parent) {
    Control* first = nullptr;
    for (MarkupNode child = node.GetChild(); child.IsValid(); child = child.GetSibling()) {
      const std::string_view name = child.GetName();
      // CreateFromMarkup has dealt with these at the root before Build starts.
      if (IsResource(name)) continue;
      if (!parent && first) break;  // there is nobody to take more than one
      if (name == "Include") {
        if (parent) Include(child, parent);
      } else if (name == "Event" || name == "BubbledEvent") {
        AttachEvents(child, parent, name == "BubbledEvent");
      } else if (Control* control = CreateControl(name)) {
        if (!Put(child, control, parent)) return nullptr;
        if (!first) first = control;
      } else {
        ReportFault("No element <" + std::string(name) + ">" + (sources_.empty() ? "" : " in " + sources_.back()));
      }
    }
    return first;
  }

 private:
  // Built-in names come first, then the callback registered for the whole program, then the one
  // given for this build. A callback therefore can't replace a built-in element.
  Control* CreateControl(std::string_view element) {
    if (Control* control = MakeControl(element)) return control;
    const std::string name(element);
    if (Control* control = CreateControlByCallback(name)) return control;
    return callback_ ? callback_(name) : nullptr;
  }

  // False: the parent can hold no controls.
  bool Put(const MarkupNode& node, Control* control, Control* parent) {
    Box* const box = dynamic_cast<Box*>(parent);
    if (parent && !box) {
      // The false answer makes Build stop at this level and return null, so the remaining siblings
      // are not read either.
      ReportFault("<" + std::string(node.GetName()) + "> stands in a control that holds none");
      delete control;
      return false;
    }
    control->SetWindow(window_);
    ApplyAttributes(node, control);
    if (box && !box->Add(control)) {
      delete control;
      return true;
    }
    // The children come last, when the control already has its window, its attributes and its
    // parent. The result is not used: a failure among the children ends their level, and the
    // siblings of this control are still built.
    if (node.HasChildren()) Build(node, control);
    return true;
  }

  void Include(const MarkupNode& node, Control* parent) {
    const std::string source(node.GetAttributeValue("source"));
    const std::string_view count = node.GetAttributeValue("count");
    if (source.empty()) return;
    // The chain holds the skins being read from the outermost down to this one. If a includes b
    // and b includes a, the chain is a, b when the second a turns up, and it is refused. Including
    // one skin twice side by side is allowed, because each Include works on its own copy of the
    // chain.
    if (std::ranges::find(sources_, source) != sources_.end()) {
      ReportFault("Skin " + source + " includes itself");
      return;
    }
    WindowBuilder builder;
    builder.sources_ = sources_;
    // Load adds the new name to the copied chain and reports its own failure.
    if (!builder.Load(source)) return;
    // A missing count means one copy; zero or a negative number builds none.
    const int copies = count.empty() ? 1 : std::min(ReadInt(count), kMostCopies);
    // The skin is parsed once and built for each copy. Its root element yields no control; the
    // elements below it go straight into the parent.
    for (int i = 0; i < copies; ++i) builder.CreateFromMarkup(callback_, window_, parent);
  }

  const CreateControlCallback& callback_;
  Window* const window_;
  const std::vector<std::string>& sources_;
};

bool WindowBuilder::Load(std::string_view skin) {
  const std::string text(skin);
  // Markup given as text has no name, so it adds nothing to the chain and can't be found as a
  // loop.
  if (!skin.starts_with('<')) sources_.push_back(text);
  if (skin.starts_with('<') ? document_.Load(text) : document_.LoadFromFile(text)) return true;
  ReportFault("Skin " + (skin.starts_with('<') ? "text" : text) + ": " + document_.error() +
              (document_.error_place().empty() ? "" : " at ") + document_.error_place());
  return false;
}

Control* WindowBuilder::Create(std::string_view skin, const CreateControlCallback& callback, Window* window,
                               Control* parent, Box* box) {
  return Load(skin) ? CreateFromMarkup(callback, window, parent, box) : nullptr;
}

// Needs a successful Load before it. The settings of a Global or Window root are applied even when
// null is returned because no content follows, as in a skin that holds only fonts.
Control* WindowBuilder::CreateFromMarkup(const CreateControlCallback& callback, Window* window, Control* parent,
                                         Box* box) {
  const MarkupNode root = document_.GetRoot();
  if (!root.IsValid()) return nullptr;
  if (root.GetName() == "Global") ReadGlobal(root);
  if (window && root.GetName() == "Window") ReadWindow(root, window);
  MarkupNode content = root.GetChild();
  while (content.IsValid() && IsResource(content.GetName())) content = content.GetSibling();
  if (!content.IsValid()) return nullptr;
  SkinReader reader(callback, window, sources_);
  if (!box) return reader.Build(root, parent);
  // With a box to fill, the first content element is not created: its attributes go to the box and
  // its children into it. Elements beside it are not read.
  ApplyAttributes(content, box);
  reader.Build(content, box);
  return box;
}

bool BuildBoxFromXml(Box* box, std::string_view skin, const CreateControlCallback& callback) {
  return WindowBuilder().Create(skin, callback, box->GetWindow(), nullptr, box);
}

bool BuildBoxFromXmlCached(Box* box, const std::string& skin, const CreateControlCallback& callback) {
  static std::map<std::string, std::unique_ptr<WindowBuilder>> builders;  // each file is read once
  // A hit skips Load, so later changes to this skin's file are not seen. Skins it includes are
  // loaded again at every build, as Include uses a new builder.
  if (const auto found = builders.find(skin); found != builders.end()) {
    return found->second->CreateFromMarkup(callback, box->GetWindow(), nullptr, box);
  }
  auto builder = std::make_unique<WindowBuilder>();
  // Only a builder that succeeded is kept, so a skin that failed is tried again at the next call.
  if (!builder->Create(skin, callback, box->GetWindow(), nullptr, box)) return false;
  builders.emplace(skin, std::move(builder));
  return true;
}

}  // namespace ui
