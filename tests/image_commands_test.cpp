// Image files handed out and taken row by row.
#include "image_files.h"

namespace {

Picture make_picture(int width, int height) {
  Picture picture = {width, height, {}};
  for (int i = 0; i < width * height; ++i) {
    // Levels are whole 255ths, so that they survive the way through bytes. Pixel 1 has red 7,
    // green 31, blue 3 and alpha 5; red wraps at pixel 37, where 259 becomes 3.
    const auto level = [&](int step) { return static_cast<float>(i * step % 256) / 255; };
    picture.pixels.push_back({level(7), level(31), level(3), level(5)});
  }
  return picture;
}

class ImageCommandsTest : public ImageFileTest {
 protected:
  ImageCommandsTest() : ImageFileTest("targa") {
    Qv_Output_Driver("picture", qk_mode, qk_rgba, CMDEND);
  }

  /// Saves a picture's pixels as they are; false when a command fails.
  static bool save(const Picture &picture, int channels = 4, int orientation = 0) {
    // The same struct must go to the header, row and close commands, since the library tells by it
    // which image is meant.
    QdImageSaveInfo image = {};
    image.width = static_cast<QdShort>(picture.width);
    image.height = static_cast<QdShort>(picture.height);
    image.channels = static_cast<QdShort>(channels);
    image.orientation = static_cast<QdShort>(orientation);
    QdInt status;
    Qv_Image_Save(&image, &status, qk_writeheader, CMDEND);
    // Leaving here means that the pixels are not touched, so a picture of a refused size may come
    // without them.
    if (status != 0) return false;
    for (int i = 0; i < picture.height; ++i) {
      // Any orientation but 0 hands the rows over from the last to the first: with 9 rows, i = 0
      // takes row 8.
      const int row = orientation == 0 ? i : picture.height - 1 - i;
      for (int x = 0; x < picture.width; ++x) {
        const QvRgba &pixel = picture.pixels[row * picture.width + x];
        image.red[x] = qv::colour_byte(pixel.r);
        image.green[x] = qv::colour_byte(pixel.g);
        image.blue[x] = qv::colour_byte(pixel.b);
        image.alpha[x] = qv::colour_byte(pixel.a);
      }
      Qv_Image_Save(&image, &status, qk_writescanline, CMDEND);
      if (status != 0) return false;
    }
    Qv_Image_Save(&image, &status, qk_close, CMDEND);
    return status == 0;
  }

  // On success the image stays open, and next_row() and close() go on with the same struct.
  static bool load(QdImageLoadInfo &image, QdToken type, const std::string &name) {
    QdInt status;
    Qv_Image_Load(&image, nullptr, &status, qk_readheader, type, name.c_str(), CMDEND);
    return status == 0;
  }
  /// The next row's channels side by side; empty after a failure.
  static Bytes next_row(QdImageLoadInfo &image) {
    QdInt status;
    Qv_Image_Load(&image, nullptr, &status, qk_readscanline, CMDEND);
    Bytes row;
    const uint8_t *planes[] = {image.red, image.green, image.blue, image.alpha};
    // A failed command skips the loop and so leaves the row empty. Only the first image.channels
    // planes are read; a picture of three channels does not touch alpha.
    for (int x = 0; status == 0 && x < image.width; ++x) {
      for (int c = 0; c < image.channels; ++c) row.push_back(planes[c][x]);
    }
    return row;
  }
  // Hands back the bare status, 0 for success, because closing twice and closing what was never
  // open differ in it.
  static QdInt close(QdImageLoadInfo &image) {
    QdInt status;
    Qv_Image_Load(&image, nullptr, &status, qk_close, CMDEND);
    return status;
  }
};

TEST_F(ImageCommandsTest, LoadsWhatItSaves) {
  const Picture picture = make_picture(61, 9);
  // Both orders of rows must give the same picture, read from the top row down.
  for (const int orientation : {0, 1}) {
    ASSERT_TRUE(save(picture, 4, orientation));
    QdImageLoadInfo image;
    ASSERT_TRUE(load(image, qk_targa, file()));
    EXPECT_EQ(image.path, file());
    EXPECT_EQ(image.rows_bottom_up, 0);
    Bytes pixels;
    for (int y = 0; y < image.height; ++y) {
      const Bytes row = next_row(image);
      pixels.insert(pixels.end(), row.begin(), row.end());
    }
    EXPECT_TRUE(pixels == picture.bytes(0, 4));
    EXPECT_EQ(close(image), 0);
    EXPECT_EQ(close(image), 0);  // a second time there is nothing to do
  }
  EXPECT_EQ(reports(), "");

  // Of one channel only red is taken, though the driver writes four: pixel 1 comes back as 7, 0,
  // 0, 255, with green and blue at zero and alpha full.
  ASSERT_TRUE(save(picture, 1));
  const Bytes grey = read_back(qv::tok::TARGA, file());
  EXPECT_EQ(grey[4], picture.bytes(0, 1)[1]);
  EXPECT_EQ(Bytes(grey.begin() + 5, grey.begin() + 8), (Bytes{0, 0, 255}));
}

TEST_F(ImageCommandsTest, ImagesOfOneFormatCanBeOpenTogether) {
  const Picture wide = make_picture(300, 4), narrow = make_picture(5, 4);
  const std::string first = path("first.gif"), second = path("second.gif");
  Qv_Output_Driver("gif", qk_file, qk_gif, CMDSEP, qk_filename, first.c_str(), CMDEND);
  ASSERT_TRUE(save(wide));
  // The same driver gets a new file name; the first file is complete by now and stays as it is.
  Qv_Output_Driver("gif", qk_filename, second.c_str(), CMDEND);
  ASSERT_TRUE(save(narrow));

  // Each file is first read alone, which gives the rows to expect when both are open.
  const Bytes pixels[] = {read_back(qv::tok::GIF, first), read_back(qv::tok::GIF, second)};
  QdImageLoadInfo images[2];
  ASSERT_TRUE(load(images[0], qk_gif, first) && load(images[1], qk_gif, second));
  // Rows are taken in turn from the two images, so any decoder state that they shared would mix
  // them up. The different widths, 900 and 15 bytes for a row, make that show.
  for (int y = 0; y < 4; ++y) {
    for (int i = 0; i < 2; ++i) {
      const long size = 3 * images[i].width;
      const auto row = pixels[i].begin() + y * size;
      EXPECT_TRUE(next_row(images[i]) == Bytes(row, row + size));
    }
  }
  close(images[0]);
  close(images[1]);
  EXPECT_EQ(reports(), "");
}

TEST_F(ImageCommandsTest, LoadingReportsWhatIsWrong) {
  QdImageLoadInfo image = {};
  // A zeroed struct stands for no open image, and both commands refuse it.
  EXPECT_TRUE(next_row(image).empty());
  EXPECT_EQ(close(image), 1);
  EXPECT_EQ(reports(), "ERR_IMAGE_STRUCT_BAD1 ERR_IMAGE_STRUCT_BAD1");
  EXPECT_FALSE(load(image, qk_targa, path("none.tga")));
  EXPECT_EQ(reports(), "ERR_FILE_OPEN_READ");

  ASSERT_TRUE(save(make_picture(3, 2)));
  EXPECT_FALSE(load(image, qk_gif, file()));
  EXPECT_EQ(reports(), "ERR_GIF_BAD_FORMAT ERR_TXTR_FILE_DECODE");
  ASSERT_TRUE(load(image, qk_targa, file()));
  next_row(image);
  next_row(image);
  EXPECT_TRUE(next_row(image).empty());  // which also closes the image
  // The image is closed by now, so the complaint is about the struct and no longer about the row
  // number.
  EXPECT_TRUE(next_row(image).empty());
  EXPECT_EQ(reports(), "ERR_IMAGE_BAD_SLNUM ERR_IMAGE_STRUCT_BAD1");

  QdInt status;
  // A command for saving is no command for loading. The second call fails for the token after
  // qk_close, where the list should end.
  Qv_Image_Load(&image, nullptr, &status, qk_writeheader, CMDEND);
  EXPECT_EQ(status, 1);
  Qv_Image_Load(&image, nullptr, &status, qk_close, qk_close, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(reports(), "ERR_BAD_TOKEN ERR_CMDEND_EXPECTED");
}

TEST_F(ImageCommandsTest, SavingReportsWhatIsWrong) {
  // Both sizes are refused by the header command, before the missing pixels are needed and before
  // a file is made.
  EXPECT_FALSE(save({10000, 2, {}}));
  EXPECT_FALSE(save({2, 1, {}}));
  EXPECT_EQ(reports(), "ERR_IMGSAV_BADX ERR_IMGSAV_BADY");
  EXPECT_FALSE(std::ifstream(file()).is_open());
  // Five channels are reported, but unlike a bad width or height they do not stop the image from
  // being saved.
  EXPECT_TRUE(save(make_picture(2, 2), 5));
  EXPECT_EQ(reports(), "ERR_IMGSAV_BADZ");

  QdImageSaveInfo image = {};
  QdInt status;
  // No header command has been given for this struct, so it has no image to add a row to.
  Qv_Image_Save(&image, &status, qk_writescanline, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(reports(), "ERR_IMAGE_STRUCT_BAD2");

  image.width = image.height = 3;  // closed before its rows have come
  image.channels = 3;
  Qv_Image_Save(&image, &status, qk_writeheader, CMDEND);
  ASSERT_EQ(status, 0);
  Qv_Image_Save(&image, &status, qk_close, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(reports(), "OUTERR_OD_CLOSE");

  // Writes to /dev/full fail for want of space. So small a picture gets through its rows, and the
  // failure comes out when the image is closed.
  Qv_Output_Driver("picture", qk_filename, "/dev/full", CMDEND);
  EXPECT_FALSE(save(make_picture(10, 2)));
  EXPECT_EQ(reports(), "OUTERR_FILE_WRITE OUTERR_OD_CLOSE");
}

TEST_F(ImageCommandsTest, ASecondImageTakesTheDevice) {
  QdImageSaveInfo images[2] = {};
  QdInt status;
  // The second header command succeeds although it cuts off the first image, which is reported but
  // not told through the status.
  for (QdImageSaveInfo &image : images) {
    image.width = image.height = 2;
    image.channels = 3;
    Qv_Image_Save(&image, &status, qk_writeheader, CMDEND);
    ASSERT_EQ(status, 0);
  }
  EXPECT_EQ(reports(), "OUTERR_OD_CLOSE");  // the first one is not complete
  Qv_Image_Save(&images[0], &status, qk_writescanline, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(reports(), "ERR_IMAGE_STRUCT_BAD2");
  // Closing the image that lost the device must not close the one that has it now; the loop below
  // still writes both of its rows.
  Qv_Image_Save(&images[0], &status, qk_close, CMDEND);
  for (const QdToken command : {qk_writescanline, qk_writescanline, qk_close}) {
    Qv_Image_Save(&images[1], &status, command, CMDEND);
    EXPECT_EQ(status, 0);
  }
  EXPECT_EQ(reports(), "");
}

TEST_F(ImageCommandsTest, AnImageCanBeClosedAfterAFatalReport) {
  Qv_Output_Driver("picture", qk_filename, "/dev/full", CMDEND);
  QdImageSaveInfo image = {};
  // 3000 * 30 * 4 = 360000 bytes, enough for the full disk to be noticed while rows are still
  // being written.
  image.width = 3000;
  image.height = 30;
  image.channels = 4;
  QdInt status;
  Qv_Image_Save(&image, &status, qk_writeheader, CMDEND);
  const auto write_rows = [&] {
    for (int y = 0; y < image.height; ++y) {
      for (int x = 0; x < image.width; ++x) image.red[x] = static_cast<uint8_t>(x);
      Qv_Image_Save(&image, &status, qk_writescanline, CMDEND);
    }
  };
  EXPECT_THROW(write_rows(), FatalReport);
  // The exception has left the row command halfway. Closing must still work: it answers 1 for the
  // incomplete image and frees the device for the picture saved below.
  Qv_Image_Save(&image, &status, qk_close, CMDEND);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(reports(), "OUTERR_FILE_WRITE OUTERR_OD_SL OUTERR_OD_CLOSE");
  Qv_Output_Driver("picture", qk_filename, file().c_str(), CMDEND);
  EXPECT_TRUE(save(make_picture(3, 3)));
}

}  // namespace
