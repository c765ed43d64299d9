/*
 * Builds the skin files found below the folder that the environment variable SKINS names, and
 * checks that each holds the named controls the application looks up, in a type it can use. What
 * is needed comes from skins.tsv: a key, a tab, then a list separated by spaces, which is
 * name:Type pairs for a skin and plain names for the key "elements". During a build the log goes
 * to a file of its own, and a line that lands there fails the skin. A second fixture turns this
 * round: it opens windows from faulty markup and expects one log line for each fault.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <set>
#include <string>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "tests/ui/framework/package_test_support.h"
#include "ui/framework/combo.h"
#include "ui/framework/menu_window.h"
#include "ui/framework/progress.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/splitter.h"
#include "ui/framework/string_util.h"
#include "ui/framework/tab_box.h"
#include "ui/framework/tree_view.h"

namespace {

// What is written to the log from now on.
class LogFile {
 public:
  LogFile() { platform::StartLog({.file = folder_ / "log"}); }
  // Runs before folder_ is destroyed, so the log has left the folder by then.
  ~LogFile() { platform::StartLog({.file = "/dev/stderr"}); }
  // Empties the file after reading, so that a call returns only what was logged since the one
  // before. The prefix of a line, up to its first "] ", is cut off.
  std::vector<std::string> TakeLines() const {
    std::vector<std::string> lines = ui::SplitString(test::ReadText(folder_ / "log"), "\n");
    for (std::string& line : lines) line.erase(0, line.find("] ") + 2);
    test::WriteText(folder_ / "log", "");
    return lines;
  }

 private:
  const test::TemporaryFolder folder_;
};

// A derived type passes as well, so a skin may hold something more special than the code asks for.
template <class T>
bool Is(const ui::Control* control) {
  return dynamic_cast<const T*>(control);
}

// An element that only the application knows, with attributes of its own.
class OwnElement : public ui::Box {
 public:
  void SetAttribute(std::string_view name, std::string_view value) override {
    static const std::set<std::string_view> kUsual = {"class",  "name",   "width", "height", "margin", "padding",
                                                      "halign", "valign", "float", "mouse",  "visible"};
    // Other attributes are dropped here, because a control logs one that it does not know, and a
    // log line fails the skin.
    if (kUsual.contains(name)) Box::SetAttribute(name, value);
  }
};

// Builds the skins of the package.
class SkinsTest : public test::PackageToolkitTest {
 protected:
  // "": there is one with this name that the code can use as this type.
  std::string Look(ui::Window* window, const std::string& name, const std::string& type) const {
    using namespace ui;
    // A type that is not in this table has to be one of the elements that MakeOwn noted.
    static const std::map<std::string, bool (*)(const Control*)> kTypes = {
        {"Control", Is<Control>},     {"Box", Is<Box>},
        {"HBox", Is<HBox>},           {"VBox", Is<VBox>},
        {"TileBox", Is<TileBox>},     {"ScrollableBox", Is<ScrollableBox>},
        {"TabBox", Is<TabBox>},       {"Label", Is<Label>},
        {"Button", Is<Button>},       {"ButtonBox", Is<ButtonBox>},
        {"CheckBox", Is<CheckBox>},   {"Option", Is<Option>},
        {"OptionBox", Is<OptionBox>}, {"RichEdit", Is<RichEdit>},
        {"Progress", Is<Progress>},   {"ListBox", Is<ListBox>},
        {"VListBox", Is<ListBox>},    {"ListContainerElement", Is<ListContainerElement>},
        {"TreeNode", Is<TreeNode>},   {"MenuElement", Is<CMenuElementUI>},
        {"Splitter", Is<Splitter>},
    };
    bool is_there = false;
    // Says no to a control with the right name and the wrong type, so the search goes on and a
    // later namesake can still fit. is_there keeps the two failures apart: for "ok:Button", a lone
    // Label of that name gives "ok is no Button", and no such name gives "ok is missing".
    const auto fits = [&](Control* control) {
      if (control->GetName() != name) return false;
      is_there = true;
      const auto known = kTypes.find(type);
      if (known != kTypes.end()) return known->second(control);
      const auto own = own_elements_.find(control);
      return own != own_elements_.end() && own->second == type;
    };
    if (window->GetRoot()->FindControl(fits, {}, ui::kFindAll)) return "";
    return name + (is_there ? " is no " + type : " is missing");
  }

  // Null means that the application does not know the element either. A MenuElement is not noted,
  // since Look can test its real type.
  ui::Control* MakeOwn(const std::string& element) {
    if (element == "MenuElement") return new ui::CMenuElementUI;
    if (!known_elements_.contains(element)) return nullptr;
    auto* const box = new OwnElement;
    own_elements_[box] = element;
    return box;
  }

  std::set<std::string> known_elements_;
  std::map<const ui::Control*, std::string> own_elements_;
};

TEST_F(SkinsTest, HoldWhatTheCodeLooksUp) {
  std::map<std::string, std::string> needs;
  for (const std::string& line : ui::SplitString(test::ReadText(test::DataFile("skins.tsv")), "\n")) {
    needs[line.substr(0, line.find('\t'))] = line.substr(line.find('\t') + 1);
  }
  for (const std::string& element : ui::SplitString(needs["elements"], " ")) known_elements_.insert(element);
  const LogFile log;
  int skins = 0;
  for (const platform::FileInfo& file : platform::ListFolder(getenv("SKINS"), true)) {
    if (!file.name.ends_with(".xml") || file.name == "global.xml") continue;
    SCOPED_TRACE(file.name);
    ++skins;
    // Has to come before needs[file.name], which would add an empty entry and let an unlisted skin
    // pass.
    if (!needs.contains(file.name)) {
      ADD_FAILURE() << "not in skins.tsv";
      continue;
    }
    // The controls of the skin before are gone, and a new one may get the address of an old one.
    own_elements_.clear();
    test::SkinWindow window("<Box />", {1350, 790});
    // "login/main.xml" gives "login".
    window.SetResourcePath(file.name.substr(0, file.name.find('/')));
    ui::WindowBuilder().Create(
        file.name, [this](const std::string& element) { return MakeOwn(element); }, &window, window.GetRoot());
    for (const std::string& need : ui::SplitString(needs[file.name], " ")) {
      const size_t colon = need.find(':');
      EXPECT_EQ(Look(&window, need.substr(0, colon), need.substr(colon + 1)), "");
    }
    // Lays the window out before the log is read, so that faults that only show then are counted
    // for this skin.
    window.Layout();
    for (const std::string& line : log.TakeLines()) ADD_FAILURE() << line;
  }
  // A wrong or empty folder would otherwise pass without a single check.
  EXPECT_GT(skins, 0);
}

class FaultySkinsTest : public test::ToolkitTest {};

TEST_F(FaultySkinsTest, AreToldOnceAndTheWindowOpens) {
  WriteResource("itself.xml", R"(<Part><VBox><Include source="itself.xml" /></VBox></Part>)");
  WriteResource("broken.xml", "<Part><VBox></Part>");
  const LogFile log;
  // The second window repeats every fault, and some are in the markup twice, yet each may be
  // logged only once in all.
  for (int i = 0; i < 2; ++i) {
    test::SkinWindow window(R"(<VBox><Include source="itself.xml" /><Include source="broken.xml" count="2" />
        <Include source="absent.xml" /><Control bkimage="none.svg" /><Control hotimage="none.svg" state="hot" />
        <Label textid="NO_SUCH_TEXT" /><Button textid="NO_SUCH_TEXT" /><Lable /><Button tooltiptext="x" />
        <Control name="last" bkcolor="red" /></VBox>)");
    const platform::Point place = window.CenterOf("last");
    // The last control stands behind all the faults, so its red shows that the rest of the tree
    // was still built.
    EXPECT_EQ(test::PixelAt(test::act::Grab(window.GetHandle()), place), 0xFFFF0000);
  }
  const std::vector<std::string> lines = log.TakeLines();
  for (const char* fault :
       {"itself.xml", "broken.xml", "absent.xml", "none.svg", "NO_SUCH_TEXT", "Lable", "tooltiptext"}) {
    const auto tells = [fault](const std::string& line) { return line.find(fault) != line.npos; };
    EXPECT_EQ(std::ranges::count_if(lines, tells), 1) << fault;
  }
  // Seven faults and seven lines: nothing else was logged.
  EXPECT_EQ(lines.size(), 7u) << testing::PrintToString(lines);
}

}  // namespace
