# Sourced by on-board and by the tests' COwnNetwork: the surroundings of a gateway on a played board.

# For a shell in network, host-name and mount namespaces of its own. The ports lan0 and lan1 get their cables, whose
# far ends sw0 and sw1 stand in a second network: that of the process $outside, which lives as long as this shell.
lay_cables() {
    # In a process group of its own, out of the reach of Ctrl-C.
    set -m
    setpriv --pdeathsig KILL unshare -n sleep infinity </dev/null >/dev/null &
    outside=$!
    set +m
    disown
    while [ "$(readlink /proc/$outside/ns/net)" = "$(readlink /proc/$$/ns/net)" ]; do sleep 0.01; done

    ip -batch - <<END
link set lo up
link add lan0 address 02:00:00:00:00:01 type veth peer name sw0
link add lan1 address 02:00:00:00:00:02 type veth peer name sw1
link set sw0 netns $outside
link set sw1 netns $outside
link set lan0 up
link set lan1 up
END
    nsenter -t $outside -n ip -batch - <<END
link set lo up
link set sw0 up
link set sw1 up
address add 192.168.0.20/24 dev sw1
END
    # A mount that is not private would reach the machine.
    if mount --make-rprivate / 2>/dev/null; then
        [ -z "${VORN_ROOT-}" ] || [ ! -e /etc/resolv.conf ] || mount --bind "$VORN_ROOT/etc/resolv.conf" /etc/resolv.conf
        # The machine's programs that stand in for the board's would write into the machine's log.
        [ ! -e /dev/log ] || mount --bind /dev/null /dev/log
    fi

    # The gateway starts as root only where this names the namespaces that it finds itself in.
    export VORN_NETWORK="$(readlink /proc/$$/ns/net) $(readlink /proc/$$/ns/uts)"
}

# Daemons outlive a gateway that is killed. Whatever has $mark in its environment is ended when this shell ends.
end_daemons_at_exit() {
    mark=VORN_RUN_$$=${EPOCHREALTIME//[.,]/}
    trap end_daemons EXIT
}

end_daemons() {
    local file
    for file in $(grep -lzxFs "$mark" /proc/[0-9]*/environ); do
        kill -KILL "${file//[!0-9]/}" 2>/dev/null || true
    done
}
