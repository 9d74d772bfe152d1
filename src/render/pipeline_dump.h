// The listing of every polygon on its way through the pipeline, for the output type `debug`.
#pragma once

#include <cstdio>

#include "quivex/geometry.h"

namespace qv {

/// Where it goes; null in a pass without one.
extern FILE *g_pipe_dump;

/// The pass has a listing when the scene's debug value asks for one: on standard output, or at the
/// end of the file debug.log.
void open_pipe_dump();
void close_pipe_dump();

void print_pipe_data(FILE *stream, const char *title, const QvPipePoly &poly);

}  // namespace qv
