// Image files of 4000 x 3000 pixels, written and read by the library and by GraphicsMagick (gm).
// The times of the latter include the start of a process and a file of plain pixels, some 50 ms.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "quivex/quivex.h"

namespace {

// Times how fast the same picture is written and read in each format, once by the library in this
// process and once by a gm command. The benchmarks are registered at run time, four for each entry
// of kFormats, and share g_folder, where all their files lie. The order counts: main makes the
// folder and the plain file before anything runs, gm writes from that plain file, and the reads
// take the picture that a write of the same format has left. Both writers use the same path, so in
// a full run both reads meet the library's file.
constexpr int kWidth = 4000, kHeight = 3000;

// The keyword is what the library calls the format; gm_format serves gm as a prefix and both sides
// as the file's extension.
struct Format {
  const char *keyword;
  const char *gm_format;
  const char *gm_options;
  bool reduces_colours = false;  ///< to a palette of 256, made for the picture
};

constexpr Format kFormats[] = {
    {"bmp", "bmp", ""},
    {"jpeg", "jpg", "-quality 75"},
    {"targa", "tga", "-compress RLE"},
    {"tiff", "tif", "-compress LZW"},
    {"gif", "gif", "", true},
};

// Empty until main has made the folder, so file_of and plain_file are of use only after that.
std::string g_folder;

std::string file_of(const Format &format) {
  return g_folder + "/picture." + format.gm_format;
}
std::string plain_file() {
  return g_folder + "/picture.ppm";
}

/// A smooth background and a floor with noise.
void fill_row(int y, uint8_t *red, uint8_t *green, uint8_t *blue) {
  // The seed depends on y alone, so save and write_plain_file get the same pixels for a row. The
  // unsigned product wraps round, which is well defined.
  unsigned noise = static_cast<unsigned>(y) * 2654435761u;
  for (int x = 0; x < kWidth; ++x) {
    // Squares of 200 pixels alternate: x = 250, y = 100 gives 1 + 0, which is odd and so floor.
    const bool floor = (x / 200 + y / 200) % 2 != 0;
    if (floor) noise = noise * 1664525 + 1013904223;
    red[x] = static_cast<uint8_t>(x / 16);
    // The shift leaves the upper 6 of 32 bits, 0 to 63, so the floor's green runs from 120 to 183.
    green[x] = static_cast<uint8_t>(floor ? 120 + (noise >> 26) : 40);
    blue[x] = static_cast<uint8_t>(y / 12);
  }
}

// Writes to the output driver that the "/write" benchmark has set. The structure starts as zeros,
// so the planes that fill_row writes into are there only once the header call has succeeded. A
// status other than 0 ends the rows, but the close is still called.
void save() {
  QdImageSaveInfo image = {};
  image.width = kWidth;
  image.height = kHeight;
  image.channels = 3;
  QdInt status;
  Qv_Image_Save(&image, &status, qk_writeheader, CMDEND);
  for (int y = 0; status == 0 && y < kHeight; ++y) {
    fill_row(y, image.red, image.green, image.blue);
    Qv_Image_Save(&image, &status, qk_writescanline, CMDEND);
  }
  Qv_Image_Save(&image, &status, qk_close, CMDEND);
}

// The counterpart of save: the header call names format and file, then each call reads one row,
// which is dropped.
void load(const Format &format) {
  QdImageLoadInfo image = {};
  QdInt status;
  Qv_Image_Load(&image, nullptr, &status, qk_readheader, format.keyword, file_of(format).c_str(),
                CMDEND);
  for (int y = 0; status == 0 && y < kHeight; ++y) {
    Qv_Image_Load(&image, nullptr, &status, qk_readscanline, CMDEND);
  }
  Qv_Image_Load(&image, nullptr, &status, qk_close, CMDEND);
}

void run_gm(benchmark::State &state, const std::string &arguments) {
  for (auto _ : state) {
    if (std::system(("gm convert " + arguments).c_str()) != 0) {
      // SkipWithError does not leave the loop by itself, hence the break.
      state.SkipWithError("gm has failed");
      break;
    }
  }
}

void add(const Format &format) {
  // For jpeg this gives "jpg:" and then the path. The parentheses make a std::string of the colon
  // and path first; two plain char pointers could not be added.
  const std::string name = format.keyword, gm_file = format.gm_format + (":" + file_of(format));
  const auto add_one = [&](const std::string &work, auto &&function) {
    // gm works in a child process, whose processor time is not counted for this one, so real time
    // is compared for both sides.
    benchmark::RegisterBenchmark((name + work).c_str(), function)
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
  };
  // The function runs long after add has returned, so it captures copies, of the Format too.
  add_one("/write/gm", [=](benchmark::State &state) {
    run_gm(state, "ppm:" + plain_file() + " " + format.gm_options + " " + gm_file);
  });
  add_one("/write", [=](benchmark::State &state) {
    const QdInt colours = 256;
    // Set once before the loop, where the clock is not yet running, and used by every save of this
    // benchmark.
    Qv_Output_Driver("picture", qk_file, format.keyword, CMDSEP, qk_filename,
                     file_of(format).c_str(), CMDSEP, qk_imagequantize, qk_enabled,
                     format.reduces_colours ? qk_on : qk_off, qk_numcolors, &colours, CMDEND);
    for (auto _ : state) save();
  });
  // The output gets a name of its own, so that the plain file, from which the writes start, stays
  // as it is.
  add_one("/read/gm", [=](benchmark::State &state) {
    run_gm(state, gm_file + " ppm:" + plain_file() + ".out");
  });
  add_one("/read", [=](benchmark::State &state) {
    for (auto _ : state) load(format);
  });
}

void write_plain_file() {
  FILE *const file = std::fopen(plain_file().c_str(), "wb");
  std::fprintf(file, "P6\n%d %d\n255\n", kWidth, kHeight);
  static uint8_t planes[3][kWidth], row[3 * kWidth];
  for (int y = 0; y < kHeight; ++y) {
    fill_row(y, planes[0], planes[1], planes[2]);
    // Weaves the three planes into red, green, blue triples: i = 7 takes planes[1][2], the green
    // of pixel 2.
    for (int i = 0; i < 3 * kWidth; ++i) row[i] = planes[i % 3][i / 3];
    std::fwrite(row, 1, sizeof row, file);
  }
  std::fclose(file);
}

}  // namespace

int main(int argc, char **argv) {
  // mkdtemp replaces the six X in place, so it needs the string's own writable memory.
  std::string folder = std::filesystem::temp_directory_path() / "quivexXXXXXX";
  g_folder = mkdtemp(folder.data());
  Qv_Initialize(QUIVEX_HOME, g_folder.c_str());
  Qv_Set_Error_Handler(Qv_Print_Err_Handler);
  // Each iteration writes over the file of the one before, so the question about overwriting is
  // switched off.
  Qv_Option(qk_quiet, qk_enabled, qk_on, CMDSEP, qk_confirm, qk_overwrites, qk_enabled, qk_off,
            CMDEND);
  write_plain_file();
  for (const Format &format : kFormats) add(format);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  Qv_Reset();
  std::filesystem::remove_all(g_folder);
}
