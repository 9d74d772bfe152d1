// Feeds damaged scene files to the reader. Build with clang 16 and -DQUIVEX_FUZZ=ON, then
//
//   mkdir corpus && tests/fuzz/bdf_fuzz corpus
//
// An empty corpus is seeded with one file for each kind of block.
#include <cstdlib>
#include <filesystem>

#include "../bdf_scene.h"
#include "scene/bdf.h"

using namespace qv;

namespace {

// A damaged file must not end the process, so a fatal report is a finding.
void check_severity(const QvErrorReport *report) {
  if (report->severity == 5) std::abort();
}

void write_seeds(const std::filesystem::path &folder) {
  for (const uint32_t mask : {kBdfAll, kBdfObjects, kBdfInstances, kBdfTextures, kBdfLights,
                              kBdfSurfaces, kBdfCameras, kBdfOptions, kBdfUserData}) {
    const std::string path = folder / (std::to_string(mask) + ".bdf");
    write_scene_file(path.c_str(), mask, {}, false);
  }
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *argc, char ***argv) {
  Qv_Initialize(QUIVEX_TEST_HOME, "/tmp");
  Qv_Set_Error_Handler(check_severity);
  const std::filesystem::path corpus = (*argv)[*argc - 1];
  if (*argc > 1 && std::filesystem::is_directory(corpus) && std::filesystem::is_empty(corpus)) {
    build_scene();
    write_seeds(corpus);
  }
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  Qv_Flush(qk_structures, CMDEND);
  add_named_entities();
  read_scene({data, size}, "fuzz", kBdfAll, {});
  if (g_scene->defining_object) std::abort();
  return 0;
}
