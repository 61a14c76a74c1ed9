# Shared by ./play and ./check: brings the packages and builds a preset.

fail() {
    echo "$1" >&2
    exit 1
}

# install_packages FILE: what the file lists, one package a line
install_packages() {
    local missing root=()
    missing=$(comm -23 <(sort "$1") <(dpkg-query -W -f '${db:Status-Abbrev}${Package}\n' | sed -n 's/^ii //p' | sort -u))
    [ -n "$missing" ] || return 0
    command -v apt-get >/dev/null || fail "These Debian packages are missing, and there is no apt-get: "$missing
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || fail "These packages are missing. Install them as root: apt-get install "$missing
        root=(sudo)
    fi
    echo "Installing:" $missing
    "${root[@]}" apt-get update -qq &&
        "${root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -qq -y --no-install-recommends $missing >/dev/null ||
        fail "The packages could not be installed: "$missing
}

# build PRESET [TARGET ...]
build() {
    local preset=$1 output
    shift
    if [ ! -f "build/$preset/build.ninja" ]; then
        output=$(cmake --preset "$preset" 2>&1) || fail "$output"
    fi
    ninja -C "build/$preset" --quiet "$@"
}
