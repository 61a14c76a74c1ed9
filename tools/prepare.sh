# Helpers for ./play, ./check and other scripts: install packages, build a preset and run a virtual display. On a
# terminal, progress is shown on one status line. Steps with nothing to do print nothing.

trap 'exit 130' INT  # on Ctrl-C, exit even if the interrupted command handles it, as apt-get does

# show_status [TEXT]: replaces the status line with TEXT, or clears it if TEXT is omitted.
show_status() {
    [ ! -t 2 ] || printf '\r\033[K%.*s' "$((${columns:=$(tput cols 2>/dev/null || echo 80)} - 1))" "${1:-}" >&2
}

advice=()  # how to install the packages that this script couldn't
# fail MESSAGE: prints MESSAGE and any advice, and exits.
fail() {
    show_status
    printf '%s\n' "$*" "${advice[@]}" >&2
    exit 1
}

# install_packages FILE: installs the packages listed in FILE, one per line. Checking them all takes as long as the rest
# of the game's start-up, so build/ keeps a copy of the last list that was fully installed, with the timestamp of the
# package database. The check is repeated only when the list or the database changes. Without apt-get or root access,
# the script continues, since the build may not need the missing packages or may find the libraries elsewhere.
install_packages() {
    local stamp=build/installed-${1//\//-} database=/var/lib/dpkg/status
    [ -f "$stamp" ] && [ ! "$stamp" -ot $database ] && [ ! "$stamp" -nt $database ] &&
        [ "$(<"$stamp")" = "$(<"$1")" ] && return
    install_missing_packages "$1" || return 0
    mkdir -p build && cp "$1" "$stamp" && touch -r $database "$stamp"
}

install_missing_packages() {
    local missing help as_root=()
    if ! command -v apt-get >/dev/null; then
        advice+=("If a program or library is missing, install your system's equivalent of its Debian package: $(paste -sd ' ' "$1")")
        return 1
    fi
    # An installed package can also provide others: libjpeg62-turbo-dev includes libjpeg-dev.
    missing=$(comm -23 <(sort "$1") <(dpkg-query -W -f '${db:Status-Abbrev}${Package}, ${Provides}\n' |
        sed -n 's/^ii //p' | sed 's/ ([^)]*)//g; s/, */\n/g' | sort -u))
    [ -n "$missing" ] || return 0
    help="Some packages are missing. Install them as root: apt-get install $(echo $missing)"
    if [ "$(id -u)" != 0 ]; then
        as_root=(sudo)
        if ! command -v sudo >/dev/null; then
            advice+=("$help")
            return 1
        fi
    fi
    echo "Installing:" $missing
    show_status "Updating the package lists"
    # An update that fails for one repository doesn't prevent an installation from the others.
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive sh -c 'apt-get update -qq; exec apt-get "$@"' - install -qq -y \
        --no-install-recommends --no-remove -o DPkg::Lock::Timeout=600 -o DPkg::StopOnInterrupt=1 \
        -o APT::Status-Fd=1 $missing | show_installation
    if [ "${PIPESTATUS[*]}" != "0 0" ]; then
        [ ${#as_root[@]} != 0 ] || fail "The installation failed. $help"
        advice+=("$help")  # the user may not be allowed to use sudo
        return 1
    fi
    show_status
}

# Shows progress from apt-get's status lines, which have the form KIND:PACKAGE:PERCENT:TEXT.
show_installation() {
    trap '' INT  # on Ctrl-C, apt-get completes the current step and still prints its status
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
    # A build folder holds absolute paths, so configure it again after the source folder was moved.
    if [ ! -f "build/$preset/build.ninja" ] ||
        ! grep -qxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "build/$preset/CMakeCache.txt"; then
        show_status "Preparing the build"
        output=$(cmake --fresh --preset "$preset" 2>&1) || fail "$output"
    fi
    output=$(set -o pipefail; NINJA_STATUS='@%f/%t/%e/' ninja -C "build/$preset" "$@" 2>&1 | show_build) || fail "$output"
    show_status
}

# Shows progress from ninja's status lines, which have the form @FINISHED/TOTAL/SECONDS/TEXT. Other lines are passed
# through, to be printed if the build fails.
show_build() {
    local line finished total seconds left
    while IFS= read -r line; do
        [[ $line == @* ]] || { echo "$line"; continue; }
        IFS=/ read -r finished total seconds _ <<<"${line#@}"
        left=
        if ((finished >= 20)); then  # an earlier estimate would be unreliable
            left=$((${seconds%.*} * (total - finished) / finished))
            ((left < 60)) && left=", less than a minute left" || left=", about $(((left + 30) / 60)) min left"
        fi
        ((total < 5)) || show_status "Building: $finished of $total files$left"
    done
}

# require PROGRAM ...: fails if one of the programs is not installed.
require() {
    local program
    for program; do command -v "$program" >/dev/null || fail "The program $program is not installed."; done
}

# start_display WIDTHxHEIGHT: starts a virtual display with a window manager and points DISPLAY at it. Sound is
# discarded. Call stop_display when the script exits.
start_display() {
    local pipe display
    require Xvfb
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
