// Strata StudioPro files. They hold the frame of a file only: no geometry. A listing of the
// hierarchy beside them shows what a file with geometry would be made of.
#include <limits>
#include <unordered_map>

#include "core/report.h"
#include "export/exporter.h"
#include "scene/scene.h"

namespace qv {
namespace {

constexpr char kCaller[] = "QV_Export_StudioPro_File()";
constexpr int kNone = -1;

/// An instance at its place in the tree.
struct HierarchyRecord {
  const Instance &instance;
  const Primitive *primitive;  ///< the first of its object
  int index;
  int definition = kNone;     ///< the first record with the same object, if that is another one
  std::vector<int> children;  ///< records, in the order of the tree

  const Object *object() const { return instance.master; }
  std::string_view object_name() const { return object() ? object()->name : std::string_view(); }
};

class HierarchyListing {
 public:
  /// Adds the instance where the walk stands. False when its object has been there before.
  bool add(const WalkState &place);
  /// Writes the listing beside the exported file's folder; nothing when it can't be opened.
  void write();

 private:
  void list_tree(int first, int indent);
  int number_entries();
  void list_entries();
  void write_strings(int entry_count);

  /// "Object: box", or "No object name".
  void print_name(std::string_view label, std::string_view what, std::string_view name) {
    if (!name.empty()) {
      file_.print(label, ": ", name);
    } else {
      file_.print("No ", what, " name");
    }
  }

  std::vector<HierarchyRecord> records_;
  std::vector<int> path_;  ///< the records above the current one
  std::unordered_map<const Object *, int> definitions_;
  std::vector<bool> is_open_;  ///< records whose children are being listed
  ExportFile file_;
};

class StrataExporter : public Exporter {
 public:
  StrataExporter() : Exporter({.caller = kCaller, .label = "Strata StudioPro"}) {}

 private:
  bool begin() override {
    file().bytes("Caligari V00.01BLH             \n");
    file().flush();
    if (!file().failed()) return true;
    report(Severity::error, "ERR_EXPORT_STRATA_HEADER", kCaller, file().path());
    return false;
  }

  bool instance(const WalkState &place) override {
    if (!is_listed() || place.depth > deepest_) return true;
    deepest_ = listing_.add(place) ? std::numeric_limits<int>::max() : place.depth;
    return true;
  }

  bool end() override {
    if (is_listed()) listing_.write();
    write_chunk_header("END ", 1, 0, 0, 0, 0);
    return true;
  }

  void write_chunk_header(std::string_view type, int major, int minor, uint32_t id, uint32_t parent,
                          uint32_t size) {
    file().bytes(type);
    file().u16(major);
    file().u16(minor);
    file().u32(id);
    file().u32(parent);
    file().u32(size);
  }

  /// The debug value that the script language sets asks for listings.
  static bool is_listed() { return g_scene->opt.debug_selector != 0; }

  HierarchyListing listing_;
  int deepest_ = std::numeric_limits<int>::max();  ///< what lies below has been listed before
};

bool HierarchyListing::add(const WalkState &place) {
  const Instance &instance = instance_at(place);
  const int index = static_cast<int>(records_.size());
  records_.push_back(
      {.instance = instance,
       .primitive = instance.shows_geometry() ? instance.master->primitives[0].get() : nullptr,
       .index = index,
       .children = {}});
  path_.resize(place.depth - 1);
  if (!path_.empty()) records_[path_.back()].children.push_back(index);
  path_.push_back(index);
  if (!instance.master) return true;
  const auto [first, is_new] = definitions_.try_emplace(instance.master, index);
  if (!is_new) records_[index].definition = first->second;
  return is_new;
}

void HierarchyListing::write() {
  if (records_.empty() || !file_.open("strahier.txt")) return;
  is_open_.resize(records_.size());
  list_tree(0, 0);
  const int entry_count = number_entries();
  list_entries();
  write_strings(entry_count);
  file_.finish();
}

void HierarchyListing::list_tree(int number, int indent) {
  const HierarchyRecord &record = records_[number];
  const std::string blanks(indent, ' ');
  file_.print(blanks);
  print_name("I", "instance", record.instance.name);
  file_.print('\n', blanks);
  print_name("O", "entity", record.object_name());
  if (record.object()) file_.print(" (defined at ", record.definition, ')');
  file_.print('\n', blanks);
  if (record.primitive) {
    const Code kind = record.primitive->kind;
    file_.print("P: ", token_to_word(kind), " (type ", kind, ")\n");
  } else {
    file_.print("No primitive name\n");
  }
  file_.print(blanks, "Array index: ", record.index, '\n');

  // The children of an object stand where it came first.
  const bool is_repeated = record.children.empty() && record.definition != kNone;
  const int parent = is_repeated ? record.definition : number;
  if (is_open_[parent]) return;
  is_open_[parent] = true;
  const std::vector<int> &children = records_[parent].children;
  for (auto child = children.rbegin(); child != children.rend(); ++child) {
    list_tree(*child, indent + 2);
  }
  is_open_[parent] = false;
}

/// Instances and objects are entries of their own. Answers how many there are.
int HierarchyListing::number_entries() {
  int count = 0;
  for (HierarchyRecord &record : records_) {
    const bool defines_object = record.object() && record.definition == kNone;
    if (record.definition != kNone) record.definition = records_[record.definition].index;
    record.index = count;
    count += defines_object ? 2 : 1;
  }
  return count;
}

void HierarchyListing::list_entries() {
  for (size_t i = 0; i < records_.size(); ++i) {
    const HierarchyRecord &record = records_[i];
    file_.print("- File Index ", i, "\n  ");
    print_name("Instance", "instance", record.instance.name);
    file_.print("\n  ");
    print_name("Object", "object", record.object_name());
    file_.print("\n  ");
    print_name("Primitive", "primitive",
               record.primitive ? token_to_word(record.primitive->kind) : "");
    file_.print("\n  Entity definition: ", record.definition, "\n  Array index: ", record.index,
                '\n');
  }
}

/// A sample of the format's table of strings.
void HierarchyListing::write_strings(int entry_count) {
  constexpr std::string_view kStrings[] = {"test.", "a", "is", "This"};
  file_.bytes("Vur3");
  file_.u16(2);
  file_.u16(1);
  file_.u16(std::size(kStrings));
  for (const std::string_view text : kStrings) {
    file_.u16(text.size());
    file_.bytes(text);
  }
  file_.u32(entry_count);
}

}  // namespace

std::unique_ptr<Exporter> make_strata_exporter() {
  return std::make_unique<StrataExporter>();
}

}  // namespace qv
