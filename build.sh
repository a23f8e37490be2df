# What run.sh, test.sh and bench.sh share; read by them, not started.

cd "$(dirname "${BASH_SOURCE[0]}")" || exit 1

say() { printf '\033[1m%s\033[0m\n' "== $*"; }

# help_of FILE: the comment at the head of a script is its help.
help_of() { sed -n '2,/^[^#]/s/^# \{0,1\}//p' "$1"; }

# install_packages USE: installs what packages.txt lists for this use and the system lacks.
install_packages() {
    local wanted missing
    wanted=$(awk -v use="$1" '!/^#/ && NF && (NF == 1 || $2 == use) { print $1 }' packages.txt)
    missing=$(comm -23 <(sort <<<"$wanted") \
        <(dpkg-query -W -f='${db:Status-Status} ${Package}\n' 2>/dev/null | awk '$1 == "installed" { print $2 }' | sort -u))
    [ -n "$missing" ] || return 0

    say "Installing packages:" $missing
    local root=()
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || { echo "Please install these packages as root, then try again." >&2; exit 1; }
        root=(sudo)
    fi
    local apt=("${root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get -q -y -o DPkg::Lock::Timeout=300 -o Acquire::Retries=3)
    "${apt[@]}" update && "${apt[@]}" install --no-install-recommends $missing || { echo "Installing failed." >&2; exit 1; }
}

# build PRESET TARGET...: configures the first time, then compiles what changed.
build() {
    local preset=$1 folder=build
    shift
    [ "$preset" = default ] || folder=build-$preset
    if [ ! -f "$folder/build.ninja" ]; then
        say "Configuring"
        cmake --preset "$preset" >"$folder.log" 2>&1 || { cat "$folder.log"; exit 1; }
        mv "$folder.log" "$folder/configure.log"
    fi
    say "Building"
    ninja -C "$folder" "$@" || exit 1
}
