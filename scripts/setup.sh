# Sourced by run and test: what both need before they begin. Everything it says goes to stderr.
set -eu
cd "$(dirname "${BASH_SOURCE[0]}")/.."

# The gateway's own, and those of the played board and the tests.
libraries=(libssl-dev libexpat1-dev libcurl4-openssl-dev libradcli-dev libsnmp-dev
    libgtest-dev libspandsp-dev libsrtp2-dev libtiff-dev)

packages=(g++ cmake ninja-build ccache mold python3 iproute2 bridge-utils net-tools util-linux mount
    iputils-arping madplay iputils-ping isc-dhcp-client wpasupplicant dnsmasq-base iptables busybox
    openssl "${libraries[@]}")

# The peers and judges of the tests.
test_packages=(clang-format-14 sip-tester baresip-core tshark tcpdump libtiff-tools valgrind)

# Peers that would start a server on this machine if they were installed. scripts/peer runs them.
unpacked_packages=(freeradius isc-dhcp-server hostapd kamailio kamailio-tls-modules)

as_root() {
    if [ "$(id -u)" = 0 ]; then
        sh -c "$1" >&2
    elif command -v sudo >/dev/null; then
        sudo sh -c "$1" >&2
    else
        echo "This needs root's password:" >&2
        su -c "$1" >&2
    fi
}

# install_packages PACKAGE...
install_packages() {
    local missing=() package
    for package in "$@"; do
        [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0

    echo "Installing ${missing[*]}" >&2
    as_root "apt-get -q update; DEBIAN_FRONTEND=noninteractive apt-get -qy install --no-install-recommends ${missing[*]}"
}

# unpack_packages PACKAGE...: into build/peers, with whatever they need and this machine lacks.
unpack_packages() {
    local peers=$PWD/build/peers package
    for package in "$@"; do
        [ ! -e "$peers/unpacked/$package" ] || continue
        echo "Unpacking $package" >&2
        mkdir -p "$peers/unpacked"
        download_into "$peers" "$package" || { as_root "apt-get -q update"; download_into "$peers" "$package"; }
        touch "$peers/unpacked/$package"
    done
}

# download_into FOLDER PACKAGE...
download_into() (
    cd "$1" && shift &&
        lacking=$(apt-get -s install --no-install-recommends "$@" | awk '$1 == "Inst" { print $2 }') &&
        apt-get -qq -o APT::Sandbox::User="$(id -un)" download "$@" $lacking >&2 &&
        for file in *.deb; do dpkg-deb -x "$file" . && rm "$file" || exit; done
)

# unpack_libraries PROCESSOR: into build/PROCESSOR/root, by an apt that knows nothing of this machine.
unpack_libraries() (
    root=$PWD/build/$1/root
    [ ! -e "$root/unpacked" ] || exit 0
    echo "Unpacking the libraries for $1" >&2
    mkdir -p "$root/apt/lists/partial"
    export APT_CONFIG=$root/apt/apt.conf
    cat >"$APT_CONFIG" <<END
APT { Architecture "$1"; Architectures { "$1"; }; };
Dir { State "$root/apt"; State::status "/dev/null"; Cache "$root/apt"; };
END
    apt-get -qq -o APT::Sandbox::User="$(id -un)" update
    download_into "$root" "${libraries[@]}"
    # Links that begin at the root begin at this one.
    find "$root" -lname '/*' -printf '%l %p\n' | while read -r to link; do ln -sfn "$root$to" "$link"; done
    # Under an emulator, a mutex with priority inheritance can wait for ever.
    "$1-linux-gnu-g++" -shared -nostdlib -xc -o "$root/lib/plain_mutexes.so" - <<<'int pthread_mutexattr_setprotocol() { return 0; }'
    echo /lib/plain_mutexes.so >"$root/etc/ld.so.preload"
    touch "$root/unpacked"
)

# build FOLDER TARGET... [-- OPTION...]: the options are CMake's. VORN_GROUP_FILES=OFF compiles each file by itself.
build() {
    local folder=$1 targets=()
    shift
    while [ $# -gt 0 ] && [ "$1" != -- ]; do
        targets+=("$1")
        shift
    done
    # Two builds at once would leave half-written files, on which later ones fail too.
    mkdir -p "$folder"
    flock -n "$folder" true || echo "Waiting for another build in $folder" >&2
    flock "$folder" cmake -S . -B "$folder" -G Ninja -DVORN_GROUP_FILES="${VORN_GROUP_FILES-ON}" "${@:2}" >/dev/null
    flock "$folder" cmake --build "$folder" --target "${targets[@]}" >&2
}
