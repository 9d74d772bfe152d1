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
AutoMapParse QV_Parse_Common_AutoEnvMap_Params(QdToken sub_keyword, Args &args,
                                               QvAutoMapSettings &settings);

/// Answers a sub-keyword.
AutoMapParse QV_Retrieve_Common_AutoEnvMap_Params(QdToken sub_keyword, Args &args,
                                                  const QvAutoMapSettings &settings);

/// Reads two oversampling factors. One below 1 is reported, and both stay as they were.
bool parse_oversample(Args &args, int16_t &x, int16_t &y);

}  // namespace qv
