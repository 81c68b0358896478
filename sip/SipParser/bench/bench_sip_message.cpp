// What one SIP message costs: bench_sip_message FILE ROUNDS [write | copy]
//
// Parses the message in FILE, ROUNDS times, and reads the fields that every request needs; with "write" it also
// changes the top Via and writes the message, with "copy" it writes it as it came. Count the instructions of a
// message as a difference:
//     valgrind --tool=callgrind bench_sip_message FILE 3000, and again with 1000.
// Plain valgrind counts allocations: "copy" makes none.
#include "SipParser/CSipPacketParser.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>

using namespace JxTech;

namespace
{

// One end of each field, so that no reading of it can be left out.
size_t ReadFields(CSipPacketParser& rPacket)
{
    CHeaderList& rHeaders = rPacket.GetHeaderList();
    const CSipUri* pRequestUri = rPacket.GetRequestLine()->InternalGetSipUri();
    const CSipHeader* pVia = rHeaders.Get(eHDR_VIA, nullptr, 1);
    const CSipHeader* pFrom = rHeaders.Get(eHDR_FROM, nullptr, 1);
    const CSipHeader* pContact = rHeaders.Get(eHDR_CONTACT, nullptr, 1);
    const CSipHeader* pCSeq = rHeaders.Get(eHDR_CSEQ, nullptr, 1);
    uint32_t uCSeq = 0;
    pCSeq->GetValue().GetUint32(uCSeq);
    return pRequestUri->GetUser().GetSize() + pVia->GetParam("branch")->GetSize() + pFrom->GetParam("tag")->GetSize() +
           pContact->GetNameAddr().GetSipUri()->GetHostPort().GetHost().GetSize() + uCSeq;
}

} // namespace

int main(int nArguments, char** ppszArguments)
{
    if (nArguments < 3)
    {
        std::fprintf(stderr, "usage: %s FILE ROUNDS [write | copy]\n", ppszArguments[0]);
        return 2;
    }
    std::ifstream file(ppszArguments[1], std::ios::binary);
    const std::string message{std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>()};
    const bool bWrite = nArguments > 3;
    const bool bChange = bWrite && std::strcmp(ppszArguments[3], "write") == 0;

    CBlob blobOut(65536);
    size_t uSum = 0;
    for (long nRound = std::atol(ppszArguments[2]); nRound > 0; --nRound)
    {
        CSipPacketParser packet;
        const char* pc = message.data();
        const char* pcEnd = pc + message.size();
        if (packet.AppendRawData(pc, pcEnd) != resS_SIPPARSER_HEADERS_COMPLETE ||
            JxFailed(packet.CommitRawDataList(nullptr)) || !packet.IsRequest())
        {
            std::fprintf(stderr, "%s is no SIP request\n", ppszArguments[1]);
            return 1;
        }
        packet.SetBody(CBlob(pc, static_cast<unsigned>(pcEnd - pc)));
        uSum += ReadFields(packet);
        if (bChange)
        {
            CSipHeader* pVia = packet.GetHeaderList().Get(eHDR_VIA, nullptr, 1);
            pVia->SetParam("received", "203.0.113.9");
            pVia->RemoveRawHeader();
        }
        if (bWrite)
        {
            blobOut.EraseAll();
            packet.Serialize(blobOut);
            uSum += blobOut.GetSize();
        }
    }
    std::printf("%zu\n", uSum);
    return 0;
}
