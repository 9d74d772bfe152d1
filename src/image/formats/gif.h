// What the GIF writer and reader share.
#pragma once

#include <vector>

namespace qv {

/// The rows of an interlaced image in the order of the file: each pass fills the gaps of those
/// before.
std::vector<int> gif_interlaced_rows(int height);

}  // namespace qv
