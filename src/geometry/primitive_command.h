// Qv_Primitive: the frame that the kinds of primitives share.
//
// A kind joins with a function that reads its part of the argument list and adds the primitive,
// and a row in the table of primitive_command.cpp:
//
//   bool define_thing(Args &args) {
//     auto thing = std::make_unique<Thing>();
//     const bool complete = parse_groups(args, [&](Keyword keyword) -> GroupResult {
//       switch (keyword) {
//         case kw_radius: return args.parse_nonneg_float(thing->radius);
//         default: return std::nullopt;
//       }
//     });
//     if (complete) add_primitive_entry(std::move(thing));
//     return complete;
//   }
//
// It answers false after a report when the list is refused. The primitive then does not count for
// the object, which goes when nothing in its definition has counted.
#pragma once

#include <optional>

#include "core/args.h"

namespace qv {

/// What reading a group's values came to; none for a keyword that the kind does not take.
using GroupResult = std::optional<bool>;

/// Reads keyword groups up to the end of the list.
template <class Parse>
bool parse_groups(Args &args, Parse &&parse) {
  for (;;) {
    while (args.peek() == CMDSEP) args.next();
    if (args.peek() == CMDEND) return true;
    const QdToken keyword = args.next_group();
    if (!keyword) return false;
    const GroupResult read = parse(keyword_of(keyword));
    if (!read) {
      if (!args.skip_bad_token()) return false;
    } else if (!*read || !args.end_group()) {
      return false;
    }
  }
}

/// An angle from 0 to 360 degrees. Another one is reported and taken as 360.
bool parse_sweep(Args &args, float &angle);

/// An integer of which the low 16 bits are kept.
bool parse_short(Args &args, int16_t &value);

/// A pointer that may be null.
template <class T>
bool parse_optional_pointer(Args &args, T *&out) {
  if (args.peek()) return args.parse_pointer(out);
  args.next_word();
  out = nullptr;
  return true;
}

/// Carries out Qv_Primitive once its kind is known.
void define_primitive(QdToken kind, Args &args);

}  // namespace qv
