# Helpers for ./play, ./check and other scripts: install packages, build a preset and run a virtual display. On a
# terminal, progress is shown on one status line. Steps with nothing to do print nothing.

# show_status [TEXT]: replaces the status line with TEXT, or clears it if TEXT is omitted.
show_status() {
    [ ! -t 2 ] || printf '\r\033[K%.*s' "$((${columns:=$(tput cols 2>/dev/null || echo 80)} - 1))" "${1:-}" >&2
}

fail() {
    show_status
    echo "$*" >&2
    exit 1
}

# install_packages FILE: installs the packages listed in FILE, one per line. Checking them all takes as long as the rest
# of the game's start-up, so build/ keeps a copy of the last list that was fully installed, with the timestamp of the
# package database. The check is repeated only when the list or the database changes.
install_packages() {
    local stamp=build/installed-${1%/*} database=/var/lib/dpkg/status
    [ -f "$stamp" ] && [ ! "$stamp" -ot $database ] && [ ! "$stamp" -nt $database ] &&
        [ "$(<"$stamp")" = "$(<"$1")" ] && return
    install_missing_packages "$1"
    mkdir -p build && cp "$1" "$stamp" && touch -r $database "$stamp"
}

install_missing_packages() {
    local missing root=()
    missing=$(comm -23 <(sort "$1") <(dpkg-query -W -f '${db:Status-Abbrev}${Package}\n' | sed -n 's/^ii //p' | sort -u))
    [ -n "$missing" ] || return 0
    command -v apt-get >/dev/null || fail "apt-get is not available, and these Debian packages are missing: "$missing
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || fail "Some packages are missing. Install them as root: apt-get install "$missing
        root=(sudo)
    fi
    echo "Installing:" $missing
    show_status "Updating the package lists"
    "${root[@]}" apt-get update -qq &&
        "${root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -qq -y --no-install-recommends \
            -o APT::Status-Fd=1 $missing | show_installation
    [ "${PIPESTATUS[*]}" = "0 0" ] || fail "Failed to install these packages: "$missing
    show_status
}

# Shows progress from apt-get's status lines, which have the form KIND:PACKAGE:PERCENT:TEXT.
show_installation() {
    local kind package percent text
    while IFS=: read -r kind package percent text; do
        case $kind in
            dlstatus) show_status "Downloading, ${percent%.*}%: $text" ;;
            pmstatus) show_status "Installing, ${percent%.*}%: $text" ;;
        esac
    done
}

# build PRESET [TARGET ...]
build() {
    local preset=$1 output
    shift
    if [ ! -f "build/$preset/build.ninja" ]; then
        show_status "Preparing the build"
        output=$(cmake --preset "$preset" 2>&1) || fail "$output"
    fi
    output=$(set -o pipefail; NINJA_STATUS='@%f/%t/%e/' ninja -C "build/$preset" "$@" 2>&1 | show_build) || fail "$output"
    show_status
}

# Shows progress from ninja's status lines, which have the form @FINISHED/TOTAL/SECONDS/TEXT. Other lines are passed
# through, to be printed if the build fails.
show_build() {
    local line finished all seconds left
    while IFS= read -r line; do
        [[ $line == @* ]] || { echo "$line"; continue; }
        IFS=/ read -r finished all seconds _ <<<"${line#@}"
        left=
        if ((finished >= 20)); then  # an earlier estimate would be unreliable
            left=$((${seconds%.*} * (all - finished) / finished))
            ((left < 60)) && left=", less than a minute left" || left=", about $(((left + 30) / 60)) min left"
        fi
        ((all < 5)) || show_status "Building: $finished of $all files$left"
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
