/*
 * Lists the face packages on disk and shows one of them at a time as rows of pictures to choose
 * from. The controller scans the folders once, in its constructor, and answers from that list;
 * only GetGifPath looks at the disk again. The window turns the paths into FaceItems, whose clicks
 * bubble up to the root and end in Choose. The controller has to be set before ShowAt, because
 * InitWindow already shows the first package.
 */
#include "ui/editor/popups/face_window.h"

#include <algorithm>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/json.h"
#include "ui/framework/label.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

// A package of 23 faces gives rows of 10, 10 and 3.
constexpr int kFacesInRow = 10;
constexpr char kPageItem[] = "face_page_item";  // data id of the tabs

// Moves below the pointer. Its name is the picture that goes into the mail.
class FaceItem final : public ButtonBox {
 public:
  // Reading png_ for gif_ relies on png_ being declared first, as members are initialised in that
  // order. Without a moving picture the still one serves for both, so hovering changes nothing and
  // GetPath gives the PNG.
  FaceItem(std::string png, std::string gif) : png_(std::move(png)), gif_(gif.empty() ? png_ : std::move(gif)) {}
  const std::string& GetPath() const { return gif_; }

 private:
  void DoInit() override {
    if (!BuildBoxFromXmlCached(this, "insert_face_window/face_item.xml")) return;
    Control* const face = FindSubControl("ctl_face");
    face->SetBkImage(png_);
    AttachMouseEnter([this, face](const EventArgs&) {
      face->SetBkImage(gif_);
      return true;
    });
    AttachMouseLeave([this, face](const EventArgs&) {
      face->SetBkImage(png_);
      return true;
    });
  }

  const std::string png_, gif_;
};

}  // namespace

// Packages.

InsertFaceController::InsertFaceController()
    : root_(platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kLibrary), "res/faces")) {
  constexpr int64_t kMostTooltips = 1 << 20;
  for (const platform::FileInfo& folder : platform::ListFolder(root_)) {
    if (!folder.folder) continue;
    // The entry is made before any picture is found, so a folder without pictures still counts as
    // a package.
    Package& package = packages_[folder.name];
    const std::string path = platform::JoinPath(root_, folder.name);
    for (const platform::FileInfo& file : platform::ListFolder(platform::JoinPath(path, "png"))) {
      // Names are kept without their extension, "smile.png" as "smile", because the same name
      // leads to the PNG and the GIF. The comparison minds case: "smile.PNG" is left out.
      if (file.name.ends_with(".png")) package.names.push_back(file.name.substr(0, file.name.size() - 4));
    }
    // The order is that of the characters, so "10" stands before "2".
    std::ranges::sort(package.names);
    const auto tooltips = platform::ReadFile(platform::JoinPath(path, "tooltips.json"), kMostTooltips);
    // Without a readable file the JSON is empty, and the package simply has no tooltips.
    const shared::Json texts = tooltips ? shared::JsonRead(*tooltips) : shared::Json();
    // The key is the full path of the PNG. It must be built just as in GetFacePaths, since
    // ShowPackage looks tooltips up by those paths.
    for (const auto& [name, text] : texts.members()) {
      package.tooltips[platform::JoinPath(path, "png/" + name + ".png")] = text.text();
    }
  }
}

std::vector<std::string> InsertFaceController::GetPackageTags() const {
  std::vector<std::string> tags;
  // The map is sorted, so the tags come in the order of their names, and the first is the package
  // the window opens with.
  for (const auto& [tag, package] : packages_) tags.push_back(tag);
  return tags;
}

std::vector<std::string> InsertFaceController::GetFaceNamesWithPackageTag(const std::string& tag) const {
  const auto package = packages_.find(tag);
  if (package != packages_.end()) return package->second.names;
  LOG(ERROR) << "GetFaceNamesWithPackageTag: Did not find face package " << tag;
  return {};
}

std::vector<std::string> InsertFaceController::GetFacePaths(const std::string& tag) const {
  std::vector<std::string> paths;
  for (const std::string& name : GetFaceNamesWithPackageTag(tag)) {
    paths.push_back(platform::JoinPath(root_, tag + "/png/" + name + ".png"));
  }
  return paths;
}

std::map<std::string, std::string> InsertFaceController::GetTooltips(const std::string& tag) const {
  const auto package = packages_.find(tag);
  return package == packages_.end() ? std::map<std::string, std::string>() : package->second.tooltips;
}

std::string InsertFaceController::GetGifPath(const std::string& tag, const std::string& path) const {
  // Keeps the name and changes folder and extension: for the tag "a", ".../a/png/x.png" leads to
  // ".../a/gif/x.gif".
  const std::string file = platform::NameOf(path);
  const std::string gif = platform::JoinPath(root_, tag + "/gif/" + file.substr(0, file.rfind('.')) + ".gif");
  return platform::PathExists(gif) ? gif : "";
}

// Window.

bool InsertFaceWindow::ShowAt(WindowId owner, Point screen) {
  // Created without any extent at the point; the real size is set below, once the window exists
  // and can tell it.
  if (!Create({.kind = WindowOptions::kTool, .owner = owner, .rect = {screen.x, screen.y, screen.x, screen.y}}))
    return false;
  const Size size = GetInitSize();
  const Rect ring = GetShadowCorner();
  // The margins of the shadow come off the initial size: a width of 400 with margins of 10 on both
  // sides gives 380.
  SetPos({screen.x, screen.y, screen.x + size.width - ring.left - ring.right,
          screen.y + size.height - ring.top - ring.bottom});
  ShowWindow();
  return true;
}

void InsertFaceWindow::InitWindow() {
  auto* const root = static_cast<Box*>(GetRoot());
  root->AttachBubbledEvent(kEventSelect, [this](const EventArgs& args) {
    // The name of a tab is the tag of its package. Selections of other controls are passed over.
    if (args.sender->GetDataID() == kPageItem) ShowPackage(args.sender->GetName());
    return true;
  });
  root->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    // Clicks of all controls below the root arrive here; the cast picks out the faces.
    if (const auto* const face = dynamic_cast<FaceItem*>(args.sender)) Choose(face->GetPath());
    return true;
  });
  const std::vector<std::string> tags = faces_ ? faces_->GetPackageTags() : std::vector<std::string>();
  if (!tags.empty()) ShowPackage(tags[0]);
}

void InsertFaceWindow::ShowPackage(const std::string& tag) {
  auto* const faces = FindControl<Box>("box_faces");
  const auto tooltips = faces_->GetTooltips(tag);
  // The faces of the package shown before have to go first, as the new rows are added to the same
  // box.
  faces->RemoveAll();
  Box* row = nullptr;
  for (const std::string& path : faces_->GetFacePaths(tag)) {
    // A new row starts with the first face and whenever the last row is full, so an empty package
    // leaves no empty row.
    if (!row || row->GetCount() == kFacesInRow) {
      row = new HBox;
      faces->Add(row);
      row->SetFixedHeight(PlaceHolder::kAuto);
    }
    auto* const face = new FaceItem(path, faces_->GetGifPath(tag, path));
    row->Add(face);
    face->SetDataID("face_item");
    if (const auto text = tooltips.find(path); text != tooltips.end()) face->SetToolTipText(text->second);
  }
}

void InsertFaceWindow::Choose(const std::string& path) {
  Close(1);
  // The callback is taken out before it is called, so a second click while the window closes has
  // no one left to answer.
  if (const auto selected = std::exchange(selected_, nullptr)) selected(path);
}

bool InsertFaceWindow::OnKey(const platform::KeyEvent& event) {
  return OnShortcut(event) || WindowEx::OnKey(event);
}

void InsertFaceWindow::OnFocus(bool focused) {
  // Works like a popup: a click elsewhere takes the focus and closes it without an answer.
  if (!focused) Close(1);
  WindowEx::OnFocus(focused);
}

}  // namespace ui
