// The settings of automatic environment and reflection maps in argument lists. Instances and the
// scene's options take them alike.
#pragma once

#include "core/args.h"
#include "scene/exceptions.h"

namespace qv {

/// What became of a sub-keyword and its values.
enum class AutoMapParse {
  failed,     ///< reported: the command ends
  more,       ///< another sub-keyword may follow
  separator,  ///< the antialias values ended at a separator, which is still to be read
  finished    ///< the group is over: its separator or the end of the list must follow
};

/// Reads the values of a sub-keyword into the settings.
AutoMapParse parse_auto_map_setting(QdToken sub_keyword, Args &args, AutoMapSettings &settings);

/// Answers a sub-keyword.
AutoMapParse answer_auto_map_setting(QdToken sub_keyword, Args &args,
                                     const AutoMapSettings &settings);

/// Reads two oversampling factors. One below 1 is reported, and both stay as they were.
bool parse_oversample(Args &args, int16_t &x, int16_t &y);

}  // namespace qv
