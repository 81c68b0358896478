# Sourced by run and test: what both need before they begin. Everything it says goes to stderr.
set -eu
cd "$(dirname "${BASH_SOURCE[0]}")/.."

packages=(g++ cmake ninja-build ccache mold python3 iproute2 bridge-utils net-tools util-linux mount
    iputils-arping isc-dhcp-client wpasupplicant
    openssl libssl-dev libexpat1-dev libcurl4-openssl-dev libgtest-dev)

install_packages() {
    local missing=() package
    for package in "${packages[@]}"; do
        [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0

    echo "Installing ${missing[*]}" >&2
    local install="apt-get -q update; DEBIAN_FRONTEND=noninteractive apt-get -qy install --no-install-recommends ${missing[*]}"
    if [ "$(id -u)" = 0 ]; then
        sh -c "$install" >&2
    elif command -v sudo >/dev/null; then
        sudo sh -c "$install" >&2
    else
        echo "This needs root's password:" >&2
        su -c "$install" >&2
    fi
}

# build FOLDER TARGET... [-- OPTION...]: the options are CMake's.
build() {
    local folder=$1 targets=()
    shift
    while [ $# -gt 0 ] && [ "$1" != -- ]; do
        targets+=("$1")
        shift
    done
    cmake -S . -B "$folder" -G Ninja "${@:2}" >/dev/null
    cmake --build "$folder" --target "${targets[@]}" >&2
}
