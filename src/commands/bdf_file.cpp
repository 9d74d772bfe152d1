// The frame of a scene file: its header, the order of its blocks, and the commands.
#include <cstring>
#include <memory>
#include <utility>

#include "commands/scene_file.h"
#include "commands/scenes.h"
#include "core/abortable.h"
#include "core/args.h"
#include "core/files.h"
#include "core/library.h"
#include "core/report.h"
#include "core/text.h"
#include "geometry/primitive_blocks.h"
#include "image/output.h"
#include "materials/textures.h"
#include "quivex/scene.h"
#include "scene/scene.h"

namespace qv {

namespace {

constexpr size_t kTextSize = 160;
// 160 bytes of text and six 16-bit words make 172 bytes: magic, major and minor version, byte
// order and two more, as write_scene puts them.
constexpr size_t kHeaderSize = kTextSize + 6 * sizeof(int16_t);
constexpr char kText[] =
    "Binary Data File v1.9 for the Quivex Rendering System. \n"
    "Copyright (c) the Quivex developers.\x1A";
static_assert(sizeof kText <= kTextSize);
// Just "Binary Data File", the first 16 characters, so the version within the text may differ.
constexpr std::string_view kSignature(kText, 16);
constexpr int16_t kMagic = 12345;
// 12345 is 0x3039; with its bytes exchanged it reads as 0x3930, which marks a file of the other
// byte order.
constexpr int16_t kSwappedMagic = 0x3930;

constexpr int16_t kMajorVersion = 1, kMinorVersion = 9;

/// The names of one file. Whatever way the file is left, nothing of them stays.
struct FileNames {
  // Cleared at both ends: the tables are shared by all files, and a name translated for one file
  // must not apply to the next.
  FileNames() { clear(); }
  ~FileNames() { clear(); }
  FileNames(const FileNames &) = delete;

  static void clear() {
    forget_translations();
    forget_references();
  }
};

/// The kinds of top-level blocks in the order of the file.
struct BlockKind {
  uint16_t opcode;
  uint32_t mask;
  void (*write)(BdfWriter &, const BdfSelection &);
  bool (*read)(BdfReader &, const BdfSelection &);
};

// write_scene puts the blocks in the order of this table; read_blocks finds each by its opcode and
// takes them in whatever order they come. The options have to follow the surfaces, since the
// background refers to a surface by a name that is translated while the file is read.
constexpr BlockKind kBlocks[] = {
    {1022, kBdfLights, write_bdf_lights, read_bdf_light},
    {1050, kBdfTextures, write_bdf_textures, read_bdf_texture},
    {1004, kBdfSurfaces, write_bdf_surfaces, read_bdf_surface},
    {1000, kBdfObjects, write_bdf_objects,
     [](BdfReader &file, const BdfSelection &) {
       return read_bdf_object(file, read_primitive_block);
     }},
    {1052, kBdfInstances, write_bdf_instances,
     [](BdfReader &file, const BdfSelection &) { return read_bdf_instance(file); }},
    {1026, kBdfCameras, write_bdf_cameras,
     [](BdfReader &file, const BdfSelection &selection) {
       // The result is put by so that the check runs after a failed read too.
       const bool read = read_bdf_camera(file, selection);
       check_camera_resolution_change();
       return read;
     }},
    {1030, kBdfOptions, [](BdfWriter &file, const BdfSelection &) { write_bdf_options(file); },
     [](BdfReader &file, const BdfSelection &) { return read_bdf_options(file); }},
    {1084, kBdfUserData, [](BdfWriter &file, const BdfSelection &) { write_bdf_user_data(file); },
     [](BdfReader &file, const BdfSelection &) { return read_bdf_user_data(file); }},
};

const BlockKind *find_block(uint16_t opcode) {
  for (const BlockKind &kind : kBlocks) {
    if (kind.opcode == opcode) return &kind;
  }
  return nullptr;
}

bool is_selected(const BlockKind &kind, uint32_t select_mask) {
  return select_mask & (kind.mask | kBdfAll);
}

/// The file being written, which goes unless it is finished. Hosts have a part in it with
/// primitives of their own.
class SceneFile : public Abortable {
 public:
  // writer is declared before file_ and so takes its pointer before the handle is moved on; with
  // the two members swapped it would get the pointer of an emptied handle. begin() comes last,
  // when everything that abort() uses is set.
  SceneFile(File file, std::string path)
      : writer(file.get()), file_(std::move(file)), path_(std::move(path)) {
    begin();
  }
  ~SceneFile() override { abort(); }

  void abort() override {
    // The writer still has the raw pointer, so it is put into its failed state before the file is
    // closed under it. A second call, as by the destructor after an abort, finds file_ empty and
    // stops there.
    writer.fail();
    if (!file_) return;
    file_.reset();
    remove_partial_file(path_);
  }
  /// False when some of it did not reach the disk.
  bool finish() {
    // An abort during the write has already emptied file_, which counts as failure. Closing comes
    // before the look at the writer's state, so the file is closed even if a write failed.
    const bool closed = file_ && close_written_file(std::move(file_));
    return closed && writer.ok();
  }

  BdfWriter writer;

 private:
  File file_;
  const std::string path_;
};

void write_scene(BdfWriter &file, uint32_t select_mask, const BdfSelection &selection) {
  char text[kTextSize] = {};
  std::memcpy(text, kText, sizeof kText);
  file.put_bytes(std::as_bytes(std::span(text)));
  constexpr int16_t kByteOrder = 0;
  for (const int16_t word :
       {kMagic, kMajorVersion, kMinorVersion, kByteOrder, int16_t{0}, int16_t{1}}) {
    file.put_short(word);
  }
  for (const BlockKind &kind : kBlocks) {
    if (is_selected(kind, select_mask) && file.ok()) kind.write(file, selection);
  }
  // Opcode 0 ends the file; without it read_blocks finds no proper end and answers false.
  file.header(0, 0);
}

enum class HeaderCheck { good, too_short, wrong };

/// Reads the header and sets the reader's byte order and version.
HeaderCheck read_file_header(BdfReader &file) {
  file.skip_bytes(kTextSize);
  const int magic = file.read_short();
  if (file.overrun()) return HeaderCheck::too_short;
  if (magic != kMagic && magic != kSwappedMagic) return HeaderCheck::wrong;
  // The order has to be set before the version is read, or a major version of 1 would come out as
  // 256.
  if (magic == kSwappedMagic) file.set_swapped(true);
  file.major_version = file.read_short();
  file.minor_version = file.read_short();
  // Zero is zero in either byte order, so this word can be tested whatever the order is;
  // write_scene puts 0.
  if (file.read_short() != 0) file.set_swapped(true);
  file.skip_bytes(2 * sizeof(int16_t));
  return file.overrun() ? HeaderCheck::too_short : HeaderCheck::good;
}

bool read_blocks(BdfReader &file, uint32_t select_mask, const BdfSelection &selection) {
  BdfReader::Header header;
  // Success is met only at the closing opcode 0. A file that ends without it, cut off between two
  // blocks for example, leaves the loop and fails even if each block before was read.
  while (!file.failed() && file.read_header(header)) {
    if (header.opcode == 0) return true;
    // A block is looked up only when its length is -1; a known opcode with another length goes to
    // skip_unknown, just like an unknown one.
    const BlockKind *kind = header.length == -1 ? find_block(header.opcode) : nullptr;
    if (!kind) {
      if (!file.skip_unknown(header)) return false;
    } else if (!is_selected(*kind, select_mask)) {
      if (!file.skip(header)) return false;
    } else if (!kind->read(file, selection)) {
      return false;
    }
  }
  return false;
}

constexpr char kReadCaller[] = "QV_BDF_Read()";

File open_for_reading(const char *name, const char *path_variable, std::string &path) {
  File file = open_file(name, "rb", false, path_variable, &path);
  if (!file) report(Severity::error, "ERR_FILE_OPEN_READ", kReadCaller, "binary data", name);
  return file;
}

/// True when the file begins like a scene file. Another file is no error.
bool is_scene_file(const char *name, const char *path_variable) {
  std::string path;
  const File stream = open_for_reading(name, path_variable, path);
  if (!stream) return false;
  unsigned char bytes[kHeaderSize];
  // A short file is no failure at this point: the span covers just what was read, and the header
  // check runs over its end. A file of 100 bytes ends within the text and comes out as too_short.
  const size_t size = std::fread(bytes, 1, sizeof bytes, stream.get());
  BdfReader file({bytes, size}, path);
  const HeaderCheck check = read_file_header(file);
  if (check == HeaderCheck::too_short) {
    report(Severity::error, "ERR_BDF_READ", kReadCaller, path);
  }
  // The magic is only two bytes, which another file may hold by chance, so the start of the text
  // must match too.
  return check == HeaderCheck::good &&
         std::memcmp(bytes, kSignature.data(), kSignature.size()) == 0;
}

// --- the argument lists of the commands ----------------------------------------------------------

bool parse_select_mask(Args &args, uint32_t &mask) {
  const int32_t *value;
  if (!args.parse_pointer(value)) return false;
  mask = *value == 0 ? uint32_t{kBdfAll} : static_cast<uint32_t>(*value);
  return true;
}

bool parse_select_pattern(Args &args, std::string &pattern) {
  const char *value;
  if (!args.parse_pointer(value)) return false;
  // The match with "any" is a trial: whether it matches doesn't matter, but a malformed pattern
  // shows up before a file is opened.
  if (*value && pattern_match(value, "any", false) == Match::bad_pattern) return false;
  pattern = value;
  return true;
}

struct WriteRequest {
  uint32_t select_mask = kBdfAll;
  BdfSelection selection;
  bool confirm_overwrite = true;
};

bool parse_write_request(Args &args, WriteRequest &request) {
  while (const QdToken keyword = args.next_group()) {
    bool ok;
    switch (keyword_of(keyword)) {
      case kw_confirm:
        ok = args.expect_token(qk_overwrites) && args.parse_enabled(request.confirm_overwrite);
        break;
      case kw_ignorebdfsaveflags:
        ok = args.parse_enabled(request.selection.ignore_save_flags);
        break;
      case kw_selectmask:
        ok = parse_select_mask(args, request.select_mask);
        break;
      case kw_selectpattern:
        ok = parse_select_pattern(args, request.selection.pattern);
        break;
      default:
        if (!args.skip_bad_token()) return true;
        continue;
    }
    if (!ok || !args.end_group()) return false;
  }
  return args.ended();
}

struct ReadRequest {
  uint32_t select_mask = kBdfAll;
  BdfSelection selection;
  const char *path_variable = nullptr;
  bool verify_header = false;
};

bool parse_read_request(Args &args, ReadRequest &request) {
  while (const QdToken keyword = args.next_group()) {
    bool ok = true;
    switch (keyword_of(keyword)) {
      case kw_searchpath:
        ok = args.parse_pointer(request.path_variable);
        break;
      case kw_selectmask:
        ok = parse_select_mask(args, request.select_mask);
        break;
      case kw_selectpattern:
        ok = parse_select_pattern(args, request.selection.pattern);
        if (request.selection.pattern.starts_with('*')) request.selection.pattern.clear();
        break;
      case kw_verifyheader:
        request.verify_header = true;
        break;
      default:
        if (!args.skip_bad_token()) return true;
        continue;
    }
    if (!ok || !args.end_group()) return false;
  }
  return args.ended();
}

}  // namespace

bool write_scene_file(const char *name, uint32_t select_mask, const BdfSelection &selection,
                      bool confirm_overwrite) {
  constexpr char kCaller[] = "QV_BDF_Write()";
  std::string path;
  File file = open_file(name, "wb", confirm_overwrite, "QX_SEARCHPATH_SCENES", &path);
  if (!file) {
    report(Severity::error, "OUTERR_FILE_OPEN_WRITE", kCaller, "binary data", name);
    return false;
  }
  const FileNames names;
  const Kept scene_file(std::make_unique<SceneFile>(std::move(file), path));
  write_scene(scene_file->writer, select_mask, selection);
  if (scene_file->finish()) return true;
  report(Severity::error, "ERR_BDF_WRITE", kCaller, path);
  return false;
}

bool read_scene(std::span<const unsigned char> bytes, const std::string &path, uint32_t select_mask,
                const BdfSelection &selection) {
  const FileNames names;
  BdfReader file(bytes, path);
  const HeaderCheck check = read_file_header(file);
  if (check == HeaderCheck::wrong) {
    report(Severity::error, "ERR_BDF_FRMT", kReadCaller, path);
    return false;
  }
  if (check == HeaderCheck::good && read_blocks(file, select_mask, selection)) {
    // References are settled only when all blocks are in, and while `names` still keeps the
    // tables; its destructor forgets them on return.
    resolve_references();
    return true;
  }
  report(Severity::error, "ERR_BDF_READ", kReadCaller, path);
  return false;
}

bool read_scene_file(const char *name, uint32_t select_mask, const BdfSelection &selection,
                     const char *path_variable) {
  std::string path;
  File file = open_for_reading(name, path_variable, path);
  if (!file) return false;
  std::vector<unsigned char> bytes;
  if (!read_whole_file(file.get(), bytes)) {
    report(Severity::error, "ERR_BDF_READ", kReadCaller, path);
    return false;
  }
  file.reset();
  return read_scene(bytes, path, select_mask, selection);
}

bool write_scene_file(const char *name, Args &args) {
  WriteRequest request;
  // Everything is parsed before the file is opened: mode "wb" empties an existing file, which a
  // bad argument list must not bring about.
  return check_handle_name(args.caller(), name, true) && parse_write_request(args, request) &&
         write_scene_file(name, request.select_mask, request.selection, request.confirm_overwrite);
}

bool read_scene_file(const char *name, Args &args) {
  ReadRequest request;
  if (!check_handle_name(args.caller(), name, true) || !parse_read_request(args, request)) {
    return false;
  }
  // With this option nothing enters the scene, and the mask and pattern go unused; the status of
  // Qv_BDF_Read then tells whether the file begins like a scene file.
  if (request.verify_header) return is_scene_file(name, request.path_variable);
  return read_scene_file(name, request.select_mask, request.selection, request.path_variable);
}

}  // namespace qv

using namespace qv;

void Qv_BDF_Write(const char *file_name, QdInt *status, ...) {
  COMMAND_ARGS(args, "QV_BDF_Write()", status);
  *status = 1;
  // The status already says failure, so a refused or failed write leaves it at 1; only a complete
  // one sets 0.
  api_entry_check(args.caller());
  if (write_scene_file(file_name, args)) *status = 0;
}

void Qv_BDF_Read(const char *file_name, QdInt *status, ...) {
  COMMAND_ARGS(args, kReadCaller, status);
  *status = 1;
  api_entry_check(args.caller());
  // Reading changes the scene, so it is refused while a render or the edit of an entity is going
  // on; writing has no such refusal.
  if (refused_during_render(args.caller()) || refused_during_edit(args.caller())) return;
  if (read_scene_file(file_name, args)) *status = 0;
}
