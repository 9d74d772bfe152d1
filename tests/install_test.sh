#!/bin/sh
# Installs the library and builds hosts against nothing but the installation:
# install_test.sh BUILD_FOLDER SOURCE_FOLDER
set -eu
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT
cmake --install "$1" --prefix "$prefix" >/dev/null
lib=$(dirname "$(find "$prefix" -name libquivex.so)")
doc=$prefix/share/doc/quivex

# What the pages link is there.
for page in "$doc"/*/*.md; do
  grep -oE '\]\([^)#]+' "$page" | cut -c3- | while read -r link; do
    [ -e "${page%/*}/$link" ] || { echo "$page: there is no $link"; exit 1; }
  done
done

cd "$prefix"

# One by way of pkg-config, one by way of CMake.
flags=$(PKG_CONFIG_PATH="$lib/pkgconfig" pkg-config --cflags --libs quivex)
cc -Wall -Werror "$doc/examples/ball.c" $flags -Wl,-rpath,"$lib" -o "$prefix/ball"
mkdir "$prefix/host"
cat >"$prefix/host/CMakeLists.txt" <<END
cmake_minimum_required(VERSION 3.25)
project(host CXX)
find_package(quivex 2 REQUIRED)
add_executable(errors $2/tests/host_errors.cpp)
target_link_libraries(errors quivex::quivex)
END
cmake -S "$prefix/host" -B "$prefix/host" -DCMAKE_PREFIX_PATH="$prefix" >/dev/null
cmake --build "$prefix/host" >/dev/null

# Nothing of C++ is exported.
nm -D --defined-only "$lib/libquivex.so" >exports
if grep ' _Z' exports; then exit 1; fi
./ball 2>ball.log
grep -q ERROR ball.log && { cat ball.log; exit 1; }
[ "$(wc -c <ball.tga)" -gt 10000 ]
host/errors

# The README shows that program, and the pages for hosts show examples that build on each other.
sed -n '/^```c$/,/^```$/p' "$2/README.md" | sed '1d;$d' >readme.c
sed 1d "$2/examples/ball.c" | diff - readme.c
for page in "$2"/docs/host-*.md; do
  awk '
    BEGIN {
      print "#include <quivex/quivex.h>\n#include <stdio.h>\nstatic int failures;"
      print "static void complain(const QvErrorReport *report) {"
      print "  if (report->severity > 2) { ++failures; puts(report->message); }\n}"
    }
    /^```c$/ { inside = 1; printf "static int example%d(void) {\n", ++count; next }
    /^```$/ && inside { inside = 0; print "return 0;\n}"; next }
    inside
    END {
      print "int main(void) {\nQv_Initialize(NULL, NULL);\nQv_Set_Error_Handler(complain);"
      for (i = 1; i <= count; ++i) printf "if (example%d()) return %d;\n", i, i
      print "return failures ? 100 : 0;\n}"
    }' "$page" >examples.c
  cc -Wall -Werror examples.c $flags -Wl,-rpath,"$lib" -o examples
  ./examples || { echo "$page: example $? fails"; exit 1; }
done
