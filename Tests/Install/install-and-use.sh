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
    [[ -L $library || ${library##*/} == *-[0-9]* ]] || { echo "${library##*/} has no version"; exit 1; }
done

# Every public header can be included first.
for header in $(cd "$prefix/include" && ls Wendrix/*.h); do
    echo "#include <$header>" >"$program/header.cpp"
    "$compiler" -std=c++20 -fsyntax-only -I"$prefix/include" "$program/header.cpp"
done

block() { # LANGUAGE FILE: the first code in it
    sed -n "/^\`\`\`$1\$/,/^\`\`\`\$/p" "$2" | sed '1d;/^```$/,$d'
}
build_program() { # FOLDER with a CMakeLists.txt
    cmake -G Ninja -S "$1" -B "$1/build" -DCMAKE_PREFIX_PATH="$prefix" -DCMAKE_CXX_COMPILER="$compiler" \
        -DCMAKE_CXX_FLAGS="-Wall -Werror" >/dev/null
    cmake --build "$1/build"
}
block cmake "$sources/README.md" >"$program/CMakeLists.txt"
block cpp "$sources/README.md" >"$program/main.cpp"
build_program "$program"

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

# A host without the sources can have hardware, too: the program in the package's own description.
mkdir "$program/Hardware"
block cpp "$prefix/include/Wendrix/Codecs.md" >"$program/Hardware/main.cpp"
sed 's/ReadJPEG/Hardware/; s/Wendrix::Wendrix/& Wendrix::NvidiaVideoSDK Wendrix::VPLRuntime Wendrix::AMF Wendrix::AMFRuntime Wendrix::Dravik/' \
    "$program/CMakeLists.txt" >"$program/Hardware/CMakeLists.txt"
build_program "$program/Hardware"
"$program/Hardware/build/Hardware" >answer
for vendor in NvidiaCodec:NVIDIA AMDMediaFoundation:AMD IntelVPL/Encoder:Intel; do
    [ ! -d "$sources/Src/${vendor%:*}" ] || grep -q "^${vendor#*:} writes HEVC" answer ||
        { echo "The program in Codecs.md finds no ${vendor#*:} card"; exit 1; }
done
