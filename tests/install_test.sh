#!/bin/sh
# Installs the library and builds hosts against nothing but the installation:
# install_test.sh BUILD_FOLDER SOURCE_FOLDER
set -eu
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT
cmake --install "$1" --prefix "$prefix" >/dev/null
lib=$(dirname "$(find "$prefix" -name libquivex.so)")

cc -Wall -Werror -I"$prefix/include" "$2/examples/ball.c" -L"$lib" -lquivex -Wl,-rpath,"$lib" -o "$prefix/ball"
c++ -Wall -Werror -I"$prefix/include" "$2/tests/host_errors.cpp" -L"$lib" -lquivex -Wl,-rpath,"$lib" -o "$prefix/errors"
cd "$prefix"
./ball 2>ball.log
grep -q ERROR ball.log && { cat ball.log; exit 1; }
[ "$(wc -c <ball.tga)" -gt 10000 ]
./errors
