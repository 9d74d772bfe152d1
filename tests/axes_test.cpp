/*
 * Checks how an object's axes, origin and scale come from its bounding box or, without one, from
 * its primitives, and when stored axes are kept.
 */
#include "scene/axes.h"

#include "scene/scene.h"
#include "support.h"

using namespace qv;

using AxesTest = LibraryTest;

TEST_F(AxesTest, ComputedFromTheBoundingBox) {
  Object &object = *create_null_object("o");
  compute_object_axes(object, false);
  EXPECT_FALSE(object.axes.axes_valid);

  // The origin is the middle of the box, ((-1+3)/2, (0+1)/2, (2+4)/2) = (1, 0.5, 3), and the scale
  // is 0.4 of the longest side, 4.
  object.bounding_box = {{-1, 0, 2}, {3, 1, 4}};
  object.axes.axes_valid = 1;  // without a valid origin they are computed anew
  compute_object_axes(object, false);
  testing::internal::CaptureStdout();
  list_axes(object.axes);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "\t\t\tX axis = (1.00 0.00 0.00).\n"
            "\t\t\tY axis = (0.00 1.00 0.00).\n"
            "\t\t\tZ axis = (0.00 0.00 1.00).\n"
            "\t\t\tOrigin = (1.00 0.50 3.00).\n"
            "\t\t\tScale = 1.6\n"
            "\t\t\t'Axes valid' flag is on\n"
            "\t\t\t'Origin valid' flag is on\n"
            "\t\t\t'Aligned to Global Axes' flag is on\n");

  // A scale of 7 can't come from this box, so it tells kept axes from new ones: false keeps valid
  // axes, true computes them again.
  object.axes.scale = 7;
  compute_object_axes(object, false);
  EXPECT_EQ(object.axes.scale, 7);
  compute_object_axes(object, true);
  EXPECT_FLOAT_EQ(object.axes.scale, 1.6f);
}

TEST_F(AxesTest, ComputedFromThePrimitivesOfAnObjectWithoutABox) {
  Qv_Object_Define("ball", CMDEND);
  Qv_Primitive(qk_sphere, CMDEND);
  Qv_Object_End(CMDEND);
  const Object &ball = *find_object("ball");
  ASSERT_FALSE(ball.bounding_box);
  EXPECT_TRUE(ball.axes.axes_valid && ball.axes.origin_valid);
  EXPECT_FLOAT_EQ(ball.axes.scale, 0.8f);
}
