// Meshes in scene files. Opacities are not kept there.
#include <cstring>

#include "core/report.h"
#include "geometry/mesh.h"

namespace qv {

namespace {

// The channel id is added to kVertexPacket to get a channel's packet code, both when writing and
// in MeshReader::read_packet. The order of the channel ids is therefore part of the file format,
// and changing it would make existing files load values into the wrong channels.
constexpr uint16_t kCountsPacket = 0x7d0;
constexpr uint16_t kVertexPacket = 0x7d1;  ///< the other channels follow
constexpr uint16_t kSizesPacket = 0x7d8;
constexpr uint16_t kSurfaceBlock = 0x422;
constexpr uint16_t kNamePacket = 7;
constexpr uint16_t kRunPacket = 0x8b3;
constexpr size_t kStoredChannels = kOpacities;  ///< those in front of it

/// Indices of a channel with fewer values than this take 16 bits.
constexpr size_t kWideIndices = 0x7fff;

// --- writing -------------------------------------------------------------------------------------

/// A width code and the indices.
std::vector<std::byte> index_bytes(const MeshChannel &channel) {
  // Stored in front of the list as 1 for 16-bit and 0 for 32-bit indices. Indices count from 1, so
  // a channel of 32766 values has 32766 as its highest index and still fits a signed short. Ten
  // narrow indices take 2 + 10 * 2 = 22 bytes.
  const int16_t narrow = channel.data.size() < kWideIndices;
  const size_t width = narrow ? sizeof(int16_t) : sizeof(int32_t);
  std::vector<std::byte> bytes(sizeof narrow + channel.indices.size() * width);
  std::memcpy(bytes.data(), &narrow, sizeof narrow);
  std::byte *out = bytes.data() + sizeof narrow;
  for (const int32_t index : channel.indices) {
    std::memcpy(out, &index, width);  // the low half comes first
    out += width;
  }
  return bytes;
}

// Packs one surface per polygon into names, each followed by the length of its run. An empty entry
// means the surface of the polygon before, so it only lengthens the run: A, empty, A, B becomes
// name A, run 3, name B, run 1. Empty entries at the very start give a run without a name.
void write_surfaces(BdfWriter &file, const vec<SurfaceRef> &surfaces) {
  const BdfWriter::Block block(file, kSurfaceBlock);
  const Surface *written = nullptr;
  int32_t run = 0;
  const auto end_run = [&] {
    if (run > 0) file.longs(kRunPacket, run);
    run = 0;
  };
  for (const SurfaceRef &surface : surfaces) {
    if (surface && surface.get() != written) {
      // The run so far belongs to the previous name, so it has to go out before the new name does.
      end_run();
      file.string(kNamePacket, surface->name);
      written = surface.get();
    }
    ++run;
  }
  end_run();
}

// --- reading -------------------------------------------------------------------------------------

class MeshReader {
 public:
  MeshReader(BdfReader &file, const char *caller, Mesh &mesh)
      : file_(file), caller_(caller), mesh_(mesh) {}

  bool read_packet(uint16_t opcode) {
    if (opcode == kCountsPacket) {
      read_counts();
      return true;
    }
    // The counts packet must have come before these, since read_mesh_data takes both the number of
    // values and the shared mark from it.
    if (opcode >= kVertexPacket && opcode < kVertexPacket + kStoredChannels) {
      read_mesh_data(opcode - kVertexPacket);
      return true;
    }
    switch (opcode) {
      case kSizesPacket: {
        const auto sizes = file_.read_compressed_shorts(static_cast<uint32_t>(polygons_));
        mesh_.sizes.assign(sizes.begin(), sizes.end());
        return true;
      }
      case kSurfaceBlock:
        read_surfaces();
        return true;
      case 2:
        file_.read_bounding_box();  // the vertices give a better one
        return true;
    }
    return false;
  }

  /// False after a report when a part is missing or does not fit the others.
  bool finish() {
    // Counts that read_counts rejected were reported there and left zero here, so they get no
    // second report.
    if (polygons_ == 0) return false;
    if (!is_complete()) {
      report(Severity::error, "ERR_BDF_VALUE", caller_, kMeshBlock, file_.path());
      return false;
    }
    // Has to follow is_complete, which makes sure that there are as many sizes as announced: the
    // runs are laid out over that number.
    spread_surfaces();
    return true;
  }

 private:
  bool is_complete() const {
    for (size_t id = 0; id < kStoredChannels; ++id) {
      // A count that was announced without its packet fails here, and so does a negative one,
      // which turns into a huge size_t.
      if (mesh_.channels[id].data.size() != static_cast<size_t>(values_[id])) return false;
    }
    return polygons_ == mesh_.num_polygons() && is_sound(mesh_);
  }

  void read_counts() {
    mesh_ = {};  // what came before goes by other counts
    polygons_ = file_.read_long();
    values_[kVertices] = file_.read_long();
    indices_ = file_.read_long();
    // This also reads the count of the opacities, although they have no packet, because the mask
    // comes after it. is_complete does not look at that count.
    for (int id = kNormals; id < kMeshChannels; ++id) values_[id] = file_.read_long();
    const bool has_mask =
        file_.major_version > 1 || (file_.major_version == 1 && file_.minor_version >= 5);
    const int32_t shared = has_mask ? file_.read_long() : 0;
    // Bit 0 belongs to kNormals, so a mask of 5 marks the normals and the channel two ids after
    // them. Files before 1.5 have no mask, and each of their channels brings its own indices. A
    // channel without values is not marked.
    for (size_t id = kNormals; id < kStoredChannels; ++id) {
      mesh_.channels[id].shared = values_[id] > 0 && shared >> (id - kNormals) & 1;
    }
    if (polygons_ > 0 && indices_ > 0 && values_[kVertices] > 0) return;
    report(Severity::error, "ERR_NZ_PVI", caller_);
    polygons_ = 0;
    file_.abandon_block();
  }

  void read_mesh_data(int id) {
    MeshChannel &channel = mesh_.channels[id];
    const auto values = file_.read_compressed_vertices(static_cast<uint32_t>(values_[id]));
    channel.data.assign(values.begin(), values.end());
    // The writer leaves out both the width code and the indices of a shared channel, so reading on
    // would take bytes that belong to something else.
    if (channel.shared) return;
    // The argument only selects the type. Assigning shorts to the 32-bit list keeps their sign, so
    // negative entries survive the narrow form.
    const auto read = [&]<class T>(T) {
      const std::vector<T> indices = file_.read_array<T>(indices_);
      channel.indices.assign(indices.begin(), indices.end());
    };
    if (file_.read_short() != 0) {
      read(int16_t{});
    } else {
      read(int32_t{});
    }
  }

  void read_surfaces() {
    // The surface named last applies to the runs after it. A run in front of the first name gets a
    // null one, which matches what write_surfaces does with leading empty entries.
    Surface *surface = nullptr;
    file_.read_block(caller_, kSurfaceBlock, [&](uint16_t opcode) {
      switch (opcode) {
        case kNamePacket: {
          const std::string name = file_.read_string();
          surface = name == kInheritedSurface
                        ? lookup_surface(name)
                        : find_surface_or_report(translate_name(tok::SURFACE, name));
          return true;
        }
        case kRunPacket: {
          int32_t length = 0;
          // The lower limit matters because spread_surfaces converts the length to size_t, where a
          // negative one would become huge.
          file_.read_long(length, 0, INT32_MAX);
          runs_.push_back({surface, length});
          return true;
        }
      }
      return false;
    });
  }

  // Turns the runs into one entry per polygon. A wrong total is reported but does not fail the
  // mesh. With 10 polygons, runs of 4 and 8 are cut to 4 and 6; runs of 4 and 3 leave three
  // entries for the resize to add. The total is kept in 64 bits, as many long runs could overflow
  // 32.
  void spread_surfaces() {
    if (runs_.empty()) return;
    const size_t polygons = mesh_.sizes.size();
    int64_t listed = 0;
    for (const Run &run : runs_) {
      const size_t room = polygons - mesh_.surfaces.size();
      mesh_.surfaces.insert(mesh_.surfaces.end(), std::min<size_t>(run.length, room), run.surface);
      listed += run.length;
    }
    mesh_.surfaces.resize(polygons);
    if (listed != static_cast<int64_t>(polygons)) {
      report(Severity::error, "ERR_BDF_SURFLIST", caller_, file_.path(), listed, polygons);
    }
  }

  struct Run {
    Surface *surface;
    int32_t length;
  };

  BdfReader &file_;
  const char *caller_;
  Mesh &mesh_;
  int32_t polygons_ = 0, indices_ = 0;  ///< as announced
  int32_t values_[kMeshChannels] = {};
  std::vector<Run> runs_;
};

}  // namespace

void IndexedPolygons::write(BdfWriter &file) const {
  const BdfWriter::Block block(file, kMeshBlock);
  int32_t values[kMeshChannels] = {};
  int32_t shared = 0;
  for (size_t id = 0; id < kStoredChannels; ++id) {
    const MeshChannel &channel = mesh.channels[id];
    values[id] = static_cast<int32_t>(channel.data.size());
    if (!channel.empty() && channel.shared) shared |= 1 << (id - kNormals);
  }
  // The order must be that of read_counts. The opacities go out as zero, since the loop above
  // stops in front of them, but they keep their place before the mask.
  file.longs(kCountsPacket, mesh.sizes.size(), values[kVertices], mesh.num_indices(),
             values[kNormals], values[kColours], values[kTextures], values[kUTangents],
             values[kVTangents], values[kOpacities], shared);
  file.bounding_box(bounding_box);
  for (size_t id = 0; id < kStoredChannels; ++id) {
    const MeshChannel &channel = mesh.channels[id];
    if (channel.empty()) continue;
    file.compressed_vertices(static_cast<uint16_t>(kVertexPacket + id), channel.data,
                             channel.shared ? std::vector<std::byte>() : index_bytes(channel));
  }
  file.compressed_shorts(kSizesPacket, mesh.sizes);
  if (!mesh.surfaces.empty()) write_surfaces(file, mesh.surfaces);
}

std::unique_ptr<Primitive> read_mesh(BdfReader &file, const char *caller) {
  auto primitive = std::make_unique<IndexedPolygons>();
  MeshReader reader(file, caller, primitive->mesh);
  const bool whole = file.read_block(caller, kMeshBlock,
                                     [&](uint16_t opcode) { return reader.read_packet(opcode); });
  if (!whole || !reader.finish()) return nullptr;
  // Flags and bounds are derived from the finished mesh, so they wait until finish has accepted
  // it.
  update_polygon_flags(primitive->mesh);
  primitive->bounding_box = vertex_bounds(primitive->mesh);
  return primitive;
}

}  // namespace qv
