# Sourced by run and test: what both need before they begin. Everything it says goes to stderr.
set -eu
cd "$(dirname "${BASH_SOURCE[0]}")/.."

packages=(g++ cmake ninja-build ccache mold python3 iproute2 bridge-utils net-tools util-linux mount
    iputils-arping madplay iputils-ping isc-dhcp-client wpasupplicant dnsmasq-base iptables busybox
    openssl libssl-dev libexpat1-dev libcurl4-openssl-dev libgtest-dev
    libradcli-dev libsnmp-dev libspandsp-dev libsrtp2-dev libtiff-dev)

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

download_into() (
    cd "$1" &&
        lacking=$(apt-get -s install --no-install-recommends "$2" | awk '$1 == "Inst" { print $2 }') &&
        apt-get -qq -o APT::Sandbox::User="$(id -un)" download "$2" $lacking >&2 &&
        for file in *.deb; do dpkg-deb -x "$file" . && rm "$file" || exit; done
)

# build FOLDER TARGET... [-- OPTION...]: the options are CMake's. VORN_GROUP_FILES=OFF compiles each file by itself.
build() {
    local folder=$1 targets=()
    shift
    while [ $# -gt 0 ] && [ "$1" != -- ]; do
        targets+=("$1")
        shift
    done
    cmake -S . -B "$folder" -G Ninja -DVORN_GROUP_FILES="${VORN_GROUP_FILES-ON}" "${@:2}" >/dev/null
    cmake --build "$folder" --target "${targets[@]}" >&2
}
