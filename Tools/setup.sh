# Sourced by the scripts: goes to the project's root and installs what is missing.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

install_missing_packages() {
    command -v dpkg-query >/dev/null || return 0
    local missing=() package
    for package in $(sed 's/#.*//' Tools/packages.txt); do
        [ "$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null)" = installed ] ||
            missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0

    echo "Installing, about a minute: ${missing[*]}"
    local as_root=()
    [ "$(id -u)" = 0 ] || as_root=(sudo)
    if ! { "${as_root[@]}" apt-get update -qq &&
        DEBIAN_FRONTEND=noninteractive "${as_root[@]}" apt-get install -y -qq \
            --no-install-recommends "${missing[@]}" >/dev/null; }; then
        echo "Could not install them. Have somebody do it who may:" >&2
        echo "apt-get install --no-install-recommends ${missing[*]}" >&2
        type cmake ninja c++ >/dev/null 2>&1 || exit 1
        echo "Going on with what is here." >&2
    fi
}

# configure PRESET: once, and anew when CXX names another compiler, and in a checkout that was copied
# or moved: the build folder that came with it would build the sources of the old place.
configure() {
    local folder=build/$1 log=build/$1.log home compiler wanted=${CXX:-}
    home=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$folder/CMakeCache.txt" 2>/dev/null) || :
    [ -z "$home" ] || [ "$home" -ef . ] || rm -r "$folder"
    compiler=$(sed -n 's/^CMAKE_CXX_COMPILER:.*=//p' "$folder/CMakeCache.txt" 2>/dev/null) || :
    wanted=$(command -v "${wanted%% *}") || wanted=$compiler
    # The preset "fuzz" names its own.
    [ -z "$compiler" ] || [ "$1" = fuzz ] || [ "$wanted" -ef "$compiler" ] || rm -r "$folder"
    mkdir -p build
    [ -f "$folder/build.ninja" ] || cmake --preset "$1" >"$log" || { cat "$log"; return 1; }
}

# build PRESET [TARGET...]: quiet when nothing changed.
build() {
    local folder=build/$1
    configure "$1"
    shift

    local files
    files=$(ninja -C "$folder" -t inputs "${@:-all}" | sed -n 's/\.o$/&/p' |
        while read -r file; do [ -e "$folder/$file" ] || echo; done | wc -l)
    [ "$files" -le 20 ] || echo "Building $files files in $folder"
    local quiet=(--quiet)
    [ ! -t 1 ] || quiet=() # a terminal gets one line that moves
    cmake --build "$folder" ${1:+--target "$@"} -- "${quiet[@]}"
}

install_missing_packages
