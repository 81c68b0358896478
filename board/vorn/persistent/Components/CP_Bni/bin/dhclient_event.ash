#!/bin/sh
# The DHCP client runs this at every change of its lease. It tells the gateway, and touches no address itself.
#
# FIFO takes the messages; MARKER is made after a release. The file BOUND holds the address that was reported last,
# and DECLINED one that the gateway has refused.
PATH=/usr/bin:/bin
export LC_ALL=C

# tell NAME TEXT...: one message, in one write. A line feed in a text would begin a message of the server's choosing.
tell() {
    message="$1(" separator=
    shift
    for text; do
        case $text in *[\"[:cntrl:]]*) text=$(printf %s "$text" | tr -d '[:cntrl:]' | sed 's/"/""/g') ;; esac
        message="$message$separator\"$text\"" separator=,
    done
    # Opened for reading too, it never waits for a gateway that is gone.
    [ ! -p "$FIFO" ] || printf '%s)\n' "$message" 1<>"$FIFO"
}

# The client writes bytes as "1:2:ab", or as a text with backslashes when all of them can be printed.
as_bytes() {
    case $1 in
    *[!0-9a-f:]*) ;;
    *:* | "") printf %s "$1"; return ;;
    esac
    printf %s "$1" | sed 's/\\\(.\)/\1/g' | od -An -v -tx1 | xargs | tr ' ' :
}

tell_lease() {
    printf %s "$new_ip_address" >"$BOUND"
    tell "$1" "$new_ip_address" "$new_subnet_mask" "$new_routers" "$new_domain_name_servers" "$new_ntp_servers" \
        "$new_domain_name" "$new_classless_static_routes" "$new_tftp_server_name" "${new_bootfile_name:-$new_filename}" \
        "$(as_bytes "$new_vendor_encapsulated_options")"
}

tell_lease6() {
    domain=${new_dhcp6_domain_search%% *}
    tell "$1" "$new_ip6_address" "$new_ip6_prefixlen" "" "$new_dhcp6_name_servers" "$new_dhcp6_sntp_servers" \
        "${domain%.}" "" "" "" ""
}

bound=$(cat "$BOUND" 2>/dev/null)
case $reason in
BOUND | REBOOT | RENEW | REBIND)
    # The client declines an address that the script refuses. Once: should it come again, the gateway looks anew.
    if [ "$new_ip_address" = "$(cat "$DECLINED" 2>/dev/null)" ]; then
        rm -f "$DECLINED"
        exit 1
    fi
    case $reason:$bound in
    RENEW:"$new_ip_address" | REBIND:"$new_ip_address") tell_lease renew ;;
    *: | *:"$new_ip_address") tell_lease dhcpBound ;;
    *) tell deconfig "$bound" "$old_subnet_mask"; tell_lease dhcpBound ;;
    esac
    ;;
EXPIRE | FAIL | RELEASE)
    [ -z "$bound" ] || tell deconfig "$bound" "$old_subnet_mask"
    rm -f "$BOUND"
    ;;
BOUND6) tell_lease6 dhcpBound6 ;;
RENEW6 | REBIND6) # Perhaps with a new address beside the one that ends.
    case $new_ip6_address in
    "" | "$old_ip6_address") tell_lease6 renew6 ;;
    *) tell_lease6 dhcpBound6 ;;
    esac
    ;;
EXPIRE6 | RELEASE6) tell deconfig6 "$old_ip6_address" "$old_ip6_prefixlen" ;;
TIMEOUT) exit 1 ;;
esac
case $reason in RELEASE | RELEASE6) : >"$MARKER" ;; esac
exit 0
