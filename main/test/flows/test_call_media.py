"""What becomes of a call's media: hold, keys, early sound, transfers and fax, between a phone and foreign peers."""

import array
import audioop
import shutil
import struct
import unittest

from peers import SipPeer, Softphone, share
from test_scripts import serve
from unit import FAR_ADDRESS, PATIENCE, SOURCE, UNIT_ADDRESS, Unit, main, wait_until


def answer_softphone(unit, phone):
    unit.wait_for_phones()
    phone.do(f"dial sip:1001@{UNIT_ADDRESS}", "CALL_RINGING")
    unit.wait("Port1 rings")
    unit.do("Port1 lift", "Port1 hears 600")
    unit.do("Port1 tone 1000")
    phone.hears(1000)


def answer_peer(unit, peer):
    unit.wait_for_phones()
    call = peer.dialog().invite(body=peer.sdp("0", "a=sendrecv"))
    unit.wait("Port1 rings")
    unit.do("Port1 lift")
    call.acknowledge()
    return call


def call_next_phone(unit):
    unit.wait_for_phones()
    unit.do("Port1 lift", "Port1 hears 350+440")
    unit.do("Port1 dial 1002", "Port2 rings")
    unit.do("Port2 lift", "Port2 stops ringing")


def write_page(folder):
    """A TIFF file of one row."""
    short, long, ratio = 3, 4, 5
    tags = ((256, short, 1728), (257, short, 1), (258, short, 1), (262, short, 0), (273, long, 24), (279, long, 216),
            (282, ratio, 8), (283, ratio, 16))
    (folder / "page.tif").write_bytes(
        struct.pack("<2sH5I", b"II", 42, 240, 204, 1, 98, 1) + b"\x0f" * 216 + struct.pack("<H", len(tags)) +
        b"".join(struct.pack("<HHII", tag, kind, 1, value) for tag, kind, value in tags) + bytes(4))


class CallMedia(unittest.TestCase):
    def test_each_side_holds_and_resumes(self):
        with Unit() as unit:
            phone = Softphone(unit, account="mediaenc=srtp")
            answer_softphone(unit, phone)
            unit.do("Port1 flash", "Port1 hears 350+440")
            unit.do("Port1 flash", "Port1 hears 600")
            unit.do("Port1 tone 1400")
            phone.hears(1400)
            unit.events.forget()
            phone.do("hold")
            unit.wait("Port1 hears silence")
            phone.do("resume")
            unit.wait("Port1 hears 600")

    def test_a_softphone_agrees_on_keys_by_sdes(self):
        with Unit() as unit:
            unit.set("Mipt.DefaultSecurityRtpMode=Secure", "Mipt.DefaultSecurityKeyManagement=Sdes")
            phone = Softphone(unit, account="mediaenc=srtp-mand")
            answer_softphone(unit, phone)
            unit.do("Port1 flash", "Port1 hears 350+440")
            unit.do("Port1 flash", "Port1 hears 600")
            unit.events.forget()
            phone.do("hold")
            unit.wait("Port1 hears silence")
            phone.do("resume")
            unit.wait("Port1 hears 600")
            # Its recording of a secure call ends with the first hold, but it tells of each packet that it cannot read.
            self.assertNotRegex("\n".join(phone.program.output.all), "failed to decrypt")

    def test_two_phones_agree_on_keys_by_mikey(self):
        with Unit() as unit:
            unit.set("Mipt.DefaultSecurityRtpMode=Secure", "Mipt.DefaultSecurityKeyManagement=Mikey")
            call_next_phone(unit)
            unit.do("Port2 tone 1400", "Port1 hears 1400")
            unit.do("Port1 flash", "Port1 hears 350+440")
            unit.do("Port1 flash", "Port1 hears 1400")
            unit.do("Port1 tone 1000", "Port2 hears 1000")

    def test_a_secure_call_is_held_with_music(self):
        with Unit() as unit:
            shutil.copy(SOURCE / "components/cp_ApaSip/Moh/test/440Hz.mp3", unit.folder)
            unit.do(f"Moh.FileUrl=http://{serve(unit)}/440Hz.mp3")
            unit.do("Moh.Transfer")
            unit.wait_for_value("Moh.FileStatus", "FileReady")
            unit.set("TelIf.MusicOnHoldStreamingEnable=Enable", "Mipt.DefaultSecurityRtpMode=Secure",
                     "Mipt.DefaultSecurityKeyManagement=Sdes")
            call_next_phone(unit)
            unit.do("Port1 flash", "Port2 hears 440")
            unit.do("Port1 flash")
            unit.do("Port1 tone 1400", "Port2 hears 1400")
            unit.do("Port2 tone 1000", "Port1 hears 1000")

    def test_a_peer_transfers_the_phone_to_a_softphone(self):
        with Unit() as unit:
            peer, phone = SipPeer(unit), Softphone(unit, port=5080)
            call = answer_peer(unit, peer)
            call.request("REFER", f"Refer-To: <sip:far@{FAR_ADDRESS}:5080>")
            peer.expect("202 REFER")

            def report():
                notify = peer.expect("NOTIFY")
                peer.answer(notify, 200)
                return notify.body.split()[1]

            self.assertEqual("100", report())
            unit.wait("Port1 hears 440+480")
            phone.do("accept", "CALL_ESTABLISHED")
            status = report()  # The ringing is not reported while the first report is under way.
            self.assertEqual("200", report() if status == "180" else status)
            call.bye()
            unit.wait("Port1 hears 600")
            unit.do("Port1 tone 1000")
            phone.hears(1000)

    def test_keys_travel_as_events_or_as_sound_where_the_peer_has_none(self):
        with Unit() as unit:
            peer = SipPeer(unit)
            peer.rtp.settimeout(PATIENCE)
            call = answer_peer(unit, peer)
            unit.do("Port1 dial 5")
            for tone in 770, 1336:
                wait_until(lambda: share(array.array("h", audioop.ulaw2lin(peer.rtp.recv(2000)[12:], 2)), tone) > 0.3, tone)

            call.bye()

            unit.do("Port1 hangup")
            unit.wait_for_phones()
            unit.do("Port1 lift", "Port1 hears 350+440")
            unit.do("Port1 dial 7")
            invite = peer.expect("INVITE")
            # Who announces and who answers have each a number of their own.
            peer.answer(invite, 183, body=peer.sdp("0 100", "a=rtpmap:100 telephone-event/8000"))
            peer.accept(invite, peer.sdp("0 101", "a=rtpmap:101 telephone-event/8000"))
            unit.do("Port1 dial 5")
            wait_until(lambda: (packet := peer.rtp.recv(2000))[1] & 0x7F == 101 and packet[12] == 5, "the event")
            # It may send them under the number that it was offered, or under its own.
            for digit, number in enumerate((96, 101), 1):
                for packet in range(8):
                    event = struct.pack(">BBHIIBBH", 0x80, number, 8 * digit + packet, 1600 * digit, 1, digit, 0x8A, 800)
                    peer.rtp.sendto(event, (UNIT_ADDRESS, invite.media[1]))
                unit.wait(f"Port1 hears digit {digit}")

    def test_a_fax_goes_from_phone_to_phone(self):
        with Unit(prepare=write_page) as unit:
            call_next_phone(unit)
            unit.do("Port1 fax send page.tif")
            unit.do("Port2 fax receive got.tif")
            unit.wait("Port1 fax ok 1", "Port2 fax ok 1", seconds=3 * PATIENCE)

    def test_a_fax_that_is_refused_t38_goes_on_in_a_clear_channel(self):
        with Unit(prepare=write_page) as unit:
            peer = SipPeer(unit)
            call = answer_peer(unit, peer)
            unit.do("Port1 fax send page.tif")
            invite = peer.expect("INVITE")
            self.assertRegex(invite.body, r"m=image [1-9]\d* udptl t38")
            self.assertNotIn("a=T38FaxFillBitRemoval", invite.body, "whatever follows, servers take it for an ability")
            peer.answer(invite, 488)
            invite = peer.expect("INVITE")
            self.assertRegex(invite.body, r"m=audio [1-9]")
            peer.accept(invite)
            call.bye()


if __name__ == "__main__":
    main()
