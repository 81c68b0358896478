// Shows how the stack reads a SIP message: sip-message FILE
//
// Prints the start line, every value of every header as it was understood, and the bodies. What cannot be read is
// told with its result code and the place where reading stopped; the exit status is then 1.
#include "SipParser/CSipPacketParser.h"

#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>

using namespace JxTech;

namespace
{

// Tells a byte offset as a line number and shows the text from there to the end of that line. It
// returns 1, so that main can pass it on as exit status.
int Stopped(JxResult res, const std::string& rMessage, size_t uPlace)
{
    size_t uLine = 1;
    for (size_t u = 0; u < uPlace; ++u)
    {
        uLine += rMessage[u] == '\n' ? 1 : 0;
    }
    // uPlace may be the size of the message. Then nothing is found, and substr gives an empty
    // text.
    const size_t uEnd = rMessage.find_first_of("\r\n", uPlace);
    std::printf("error 0x%08X, stopped at byte %zu, line %zu: %s\n", res, uPlace, uLine,
                rMessage.substr(uPlace, uEnd - uPlace).c_str());
    return 1;
}

void Print(const char* pszPrefix, std::string_view text)
{
    // The view need not end in a zero byte, so its length is given as precision.
    std::printf("%s%.*s", pszPrefix, static_cast<int>(text.size()), text.data());
}

// Shows the raw text, as there is no parsed value to show. The false is the verdict that
// PrintHeader hands on.
bool PrintError(const CSipHeader& rReceived, JxResult res)
{
    std::printf("%s: error 0x%08X in: %s\n", std::string(rReceived.GetHeaderName()).c_str(), res,
                std::string(rReceived.GetRawHeader()->View()).c_str());
    return false;
}

// Not as it was received, but as it was understood.
void PrintValue(const std::string& rPrefix, CSipHeader& rParsed)
{
    rParsed.RemoveRawHeader();
    CBlob blob;
    CHeaderList::WriteSafely(rParsed, blob);
    Print(rPrefix.c_str(), blob.View());
}

// False when a value of the header could not be read.
bool PrintHeader(const CSipHeader& rReceived)
{
    // A copy is parsed, because parsing cuts the raw text down to the first value, and PrintError
    // needs all of it. One bad value fails the header, and none of its values is printed.
    CSipHeader header(rReceived);
    const JxResult res = header.Parse(0);
    if (JxFailed(res))
    {
        return PrintError(rReceived, res);
    }
    for (CSipHeader* pValue = &header; pValue != nullptr; pValue = pValue->InternalGetNextHeader())
    {
        PrintValue(std::string(header.GetHeaderName()) + ": ", *pValue);
        std::printf("\n");
    }
    return true;
}

// Goes down into nested parts and lengthens rNumber on the way: the second part of the first part
// is "body.1.2".
void PrintBody(const CSipMessageBody& rBody, const std::string& rNumber)
{
    if (const CHeaderList* pMimeHeaders = rBody.GetMimeHeaders(); pMimeHeaders != nullptr)
    {
        // PrintValue takes the raw text away, so it gets a copy and not the header of the body.
        CSipHeader contentType(*pMimeHeaders->Get(eHDR_CONTENT_TYPE, nullptr, 1));
        PrintValue("\nbody" + rNumber + " ", contentType);
    }
    if (rBody.IsMultipart())
    {
        std::printf(", %u parts\n", rBody.GetPartCount());
        for (unsigned u = 0; u < rBody.GetPartCount(); ++u)
        {
            PrintBody(*rBody.GetPart(u), rNumber + "." + std::to_string(u + 1));
        }
        return;
    }
    std::printf(", %u bytes\n", rBody.GetBlobBody()->GetSize());
    Print("", rBody.GetBlobBody()->View());
    std::printf("\n");
}

// Line after line, so that the place of an error is known; the body's place on success.
JxResult ReadHead(CSipPacketParser& rPacket, const std::string& rMessage,
                  std::vector<std::unique_ptr<CSipHeader>>& rvecRefused, size_t& ruPlace)
{
    // With this start value a message that is empty or ends early leaves the loop as incomplete.
    JxResult res = resSW_SIPPARSER_NEED_MORE_DATA;
    size_t uNext = 0;
    while (rMessage.compare(uNext, 2, "\r\n") == 0) // Line ends before a message keep its connection alive.
    {
        uNext += 2;
    }
    const size_t uStart = uNext;
    size_t uHeaderLine = uStart; // A header is judged when the line behind it shows that it does not go on.
    while (res != resS_SIPPARSER_HEADERS_COMPLETE && uNext < rMessage.size())
    {
        ruPlace = uNext;
        const size_t uLineFeed = rMessage.find('\n', uNext);
        uNext = uLineFeed == std::string::npos ? rMessage.size() : uLineFeed + 1;
        const char* pc = rMessage.data() + ruPlace;
        res = rPacket.AppendRawData(pc, rMessage.data() + uNext);
        if (JxFailed(res))
        {
            // A line that is sound in itself did not cause the error; it only brought the header
            // before it to judgement. In "OPTIONS sip:h SIP/2.0", "Via a", "From: b" the error
            // comes with From at byte 30, and the place goes back to Via at byte 23. The check for
            // two bytes keeps uNext - 2 inside the line.
            const bool bWholeLine = rMessage[ruPlace] != '\r' && uNext - ruPlace >= 2 && rMessage[uNext - 2] == '\r' &&
                                    rMessage.find('\0', ruPlace) >= uNext;
            ruPlace = bWholeLine || rMessage.compare(ruPlace, 2, "\r\n") == 0 ? uHeaderLine : ruPlace;
            return res;
        }
        // A line that begins with a blank goes on with the header before it, so an error there is
        // told at the start of that header.
        uHeaderLine = CStringHelper::IsBlank(rMessage[ruPlace]) ? uHeaderLine : ruPlace;
    }
    if (res != resS_SIPPARSER_HEADERS_COMPLETE)
    {
        ruPlace = rMessage.size();
        return resFE_SIPPARSER_INCOMPLETE_PACKET;
    }
    const JxResult resCommit = rPacket.CommitRawDataList(&rvecRefused);
    // The commit names no line, so its failure is told at the start line. Refused headers are not
    // a failure and come back in rvecRefused.
    ruPlace = JxFailed(resCommit) ? uStart : uNext;
    return resCommit;
}

} // namespace

int main(int nArguments, char** ppszArguments)
{
    // Binary, because the parser insists on CR LF and the places are counted in bytes. Exit status
    // 2 means that there was no file to read, 1 that something in the message is wrong.
    std::ifstream file(nArguments == 2 ? ppszArguments[1] : "", std::ios::binary);
    if (!file)
    {
        std::fprintf(stderr, "usage: %s FILE\n", ppszArguments[0]);
        return 2;
    }
    std::ostringstream content;
    content << file.rdbuf();
    const std::string message = content.str();

    CSipPacketParser packet;
    std::vector<std::unique_ptr<CSipHeader>> vecRefused;
    size_t uPlace = 0;
    if (const JxResult res = ReadHead(packet, message, vecRefused, uPlace); JxFailed(res))
    {
        return Stopped(res, message, uPlace);
    }

    CBlob blobStartLine;
    packet.IsRequest() ? packet.GetRequestLine()->Serialize(blobStartLine)
                       : packet.GetStatusLine()->Serialize(blobStartLine);
    Print("", blobStartLine.View());
    bool bGood = true;
    for (unsigned u = 0; u < packet.GetHeaderList().GetSize(); ++u)
    {
        // PrintHeader stands on the left, so that the remaining headers are printed after a bad
        // one too.
        bGood = PrintHeader(*packet.GetHeaderList().GetAt(u)) && bGood;
    }
    for (const std::unique_ptr<CSipHeader>& rpSecond : vecRefused)
    {
        bGood = PrintError(*rpSecond, resSW_SIPPARSER_HEADERS_REFUSED);
    }

    // Without a Content-Length all that follows the head is body. With one, fewer bytes than
    // announced are an error, and surplus bytes are left out: of 10 bytes with a length of 4 the
    // first 4 are read.
    uint32_t uLength = static_cast<uint32_t>(message.size() - uPlace);
    if (const CSipHeader* pLength = packet.GetHeaderList().Get(eHDR_CONTENT_LENGTH, nullptr, 1); pLength != nullptr)
    {
        uint32_t uAnnounced = 0;
        if (JxFailed(pLength->GetValue().GetUint32(uAnnounced)) || uAnnounced > uLength)
        {
            std::printf("error: the Content-Length is %s, but %u bytes follow\n", pLength->GetValue().CStr(), uLength);
            return 1;
        }
        uLength = uAnnounced;
    }
    if (uLength != 0)
    {
        packet.SetBody(CBlob(message.data() + uPlace, uLength));
        if (const CSipMessageBody* pBody = packet.CreateSipMessageBody(); pBody != nullptr)
        {
            PrintBody(*pBody, "");
        }
        else
        {
            std::printf("error: a body of %u bytes that cannot be read\n", uLength);
            bGood = false;
        }
    }
    return bGood ? 0 : 1;
}
