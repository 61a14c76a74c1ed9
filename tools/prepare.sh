# Shared by ./play and ./check: brings the packages and builds a preset. On a terminal one line tells how far it is; what
# is there already is passed over in silence.

# tell [TEXT]: the line that moves; without a text it goes away.
tell() {
    [ ! -t 2 ] || printf '\r\033[K%.*s' "$((${columns:=$(tput cols 2>/dev/null || echo 80)} - 1))" "${1:-}" >&2
}

fail() {
    tell
    echo "$*" >&2
    exit 1
}

# install_packages FILE: what the file lists, one package a line. To look for them all takes as long as everything else
# before a game. So build/ keeps a copy of the list for which none was missing, with the time of the system's own record
# of its packages: they are looked for again when either has changed.
install_packages() {
    local mark=build/installed-${1%/*} record=/var/lib/dpkg/status
    [ -f "$mark" ] && [ ! "$mark" -ot $record ] && [ ! "$mark" -nt $record ] && [ "$(<"$mark")" = "$(<"$1")" ] && return
    install_missing_packages "$1"
    mkdir -p build && cp "$1" "$mark" && touch -r $record "$mark"
}

install_missing_packages() {
    local missing root=()
    missing=$(comm -23 <(sort "$1") <(dpkg-query -W -f '${db:Status-Abbrev}${Package}\n' | sed -n 's/^ii //p' | sort -u))
    [ -n "$missing" ] || return 0
    command -v apt-get >/dev/null || fail "These Debian packages are missing, and there is no apt-get: "$missing
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || fail "These packages are missing. Install them as root: apt-get install "$missing
        root=(sudo)
    fi
    echo "Installing:" $missing
    tell "Asking for the newest packages"
    "${root[@]}" apt-get update -qq &&
        "${root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -qq -y --no-install-recommends \
            -o APT::Status-Fd=1 $missing | show_installation
    [ "${PIPESTATUS[*]}" = "0 0" ] || fail "The packages could not be installed: "$missing
    tell
}

# apt-get's own reports: KIND:PACKAGE:PERCENT:TEXT
show_installation() {
    local kind package percent text
    while IFS=: read -r kind package percent text; do
        case $kind in
            dlstatus) tell "Downloading, ${percent%.*} %: $text" ;;
            pmstatus) tell "Installing, ${percent%.*} %: $text" ;;
        esac
    done
}

# build PRESET [TARGET ...]
build() {
    local preset=$1 output
    shift
    if [ ! -f "build/$preset/build.ninja" ]; then
        tell "Preparing the build"
        output=$(cmake --preset "$preset" 2>&1) || fail "$output"
    fi
    output=$(set -o pipefail; NINJA_STATUS='@%f/%t/%e/' ninja -C "build/$preset" "$@" 2>&1 | show_build) || fail "$output"
    tell
}

# Takes ninja's status out of its output: @FINISHED/ALL/SECONDS/TEXT. The rest matters only when something fails.
show_build() {
    local line finished all seconds left
    while IFS= read -r line; do
        [[ $line == @* ]] || { echo "$line"; continue; }
        IFS=/ read -r finished all seconds _ <<<"${line#@}"
        left=
        if ((finished >= 20)); then  # before that nobody can tell
            left=$((${seconds%.*} * (all - finished) / finished))
            ((left < 60)) && left=", less than a minute left" || left=", about $(((left + 30) / 60)) min left"
        fi
        ((all < 5)) || tell "Building: $finished of $all files$left"
    done
}

# start_display WIDTHxHEIGHT: starts a virtual display with a window manager and points DISPLAY at it. Sound is
# discarded. Call stop_display when the script exits.
start_display() {
    local pipe display
    exec {pipe}<> <(:)
    Xvfb -displayfd 9 -screen 0 "$1x24" +extension GLX -nolisten tcp 9>&"$pipe" 2>/dev/null &
    display_processes=($!)
    read -r -t 120 -u "$pipe" display || fail "The virtual display (Xvfb) failed to start."
    export DISPLAY=:$display SDL_AUDIODRIVER=dummy
    unset WAYLAND_DISPLAY
    openbox >/dev/null 2>&1 &
    display_processes+=($!)
}

stop_display() {
    kill "${display_processes[@]}" 2>/dev/null
    wait "${display_processes[@]}" 2>/dev/null
}
