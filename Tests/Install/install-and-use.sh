#!/usr/bin/env bash
# install-and-use.sh SOURCES BUILD WORK COMPILER
set -euo pipefail
sources=$1 build=$2 work=$3 compiler=$4
prefix=$work/Prefix program=$work/Program
rm -rf "$prefix" "$program"
mkdir -p "$program"

cmake --install "$build" --prefix "$prefix" >/dev/null

# People install after ./run, which builds the sample host alone: it has to bring every library.
built=$(ninja -C "$build" -t inputs SampleHost)
for library in "$prefix"/lib/*/*.so "$prefix"/lib/*.so; do
    [ -e "$library" ] || continue
    grep -q "/\?${library##*/}$" <<<"$built" ||
        { echo "./run doesn't build ${library##*/}, which is installed"; exit 1; }
done

# Every public header can be included first.
for header in $(cd "$prefix/include" && ls Wendrix/*.h); do
    echo "#include <$header>" >"$program/header.cpp"
    "$compiler" -std=c++20 -fsyntax-only -I"$prefix/include" "$program/header.cpp"
done

block() { # LANGUAGE: the README's code in it
    sed -n "/^\`\`\`$1\$/,/^\`\`\`\$/p" "$sources/README.md" | sed '1d;$d'
}
block cmake >"$program/CMakeLists.txt"
block cpp >"$program/main.cpp"
cmake -S "$program" -B "$program/build" -DCMAKE_PREFIX_PATH="$prefix" \
    -DCMAKE_CXX_COMPILER="$compiler" -DCMAKE_CXX_FLAGS="-Wall -Werror" >/dev/null
cmake --build "$program/build"

cd "$program"
ffmpeg -v error -f lavfi -i testsrc2=s=322x198 -frames:v 1 -pix_fmt yuvj444p -q:v 2 image.jpg
build/ReadJPEG image.jpg 322 198 picture.ppm
djpeg -rgb -outfile expected.ppm image.jpg
difference=$(compare -metric PSNR picture.ppm expected.ppm null: 2>&1) || true
case $difference in
inf* | 0 | [4-9][0-9]* | 1[0-9][0-9]*) ;;
*) echo "The picture is $difference dB from another program's"; exit 1 ;;
esac
if build/ReadJPEG main.cpp 322 198 none.ppm 2>answer; then
    echo "A text file was decoded"; exit 1
fi
grep -q "Decoding: error" answer
