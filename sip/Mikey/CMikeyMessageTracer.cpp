#include "Mikey/CMikeyMessageTracer.h"

#include "Mikey/MikeyResults.h"

namespace JxTech
{

namespace
{

const char* GetMessageTypeName(CMikeyMessage::EMessageType eType)
{
    switch (eType)
    {
    case CMikeyMessage::eMT_ERROR:
        return "eMT_ERROR";
    case CMikeyMessage::eMT_INITIATE:
        return "eMT_INITIATE";
    case CMikeyMessage::eMT_RESPONSE:
        return "eMT_RESPONSE";
    default:
        return "Unknown message type";
    }
}

const char* GetPayloadTypeName(uint8_t uType)
{
    switch (uType)
    {
    case CMikeyMessage::ePT_KEMAC:
        return "ePT_KEMAC";
    case CMikeyMessage::ePT_T:
        return "ePT_T";
    case CMikeyMessage::ePT_ID:
        return "ePT_ID";
    case CMikeyMessage::ePT_V:
        return "ePT_V";
    case CMikeyMessage::ePT_SP:
        return "ePT_SP";
    case CMikeyMessage::ePT_RAND:
        return "ePT_RAND";
    case CMikeyMessage::ePT_ERR:
        return "ePT_ERR";
    case CMikeyMessage::ePT_GENERAL_EXT:
        return "ePT_GENERAL_EXT";
    default:
        return "Unknown Payload Type";
    }
}

} // namespace

void CMikeyMessageTracer::TraceHeader(const CMikeyMessage& rMessage)
{
    JxTrace8(nullptr, g_stMikey, "Crypto session bundle ID = %u", rMessage.m_uCsbId);
    JxTrace8(nullptr, g_stMikey, "Message Type = %s (%u)", GetMessageTypeName(rMessage.GetMessageType()),
             rMessage.GetMessageType());
}

void CMikeyMessageTracer::TracePayload(uint8_t uType, std::span<const uint8_t> body)
{
    JxTrace8(nullptr, g_stMikey, "Payload Size = %zu", body.size());
    JxTrace8(nullptr, g_stMikey, "Payload Type is %s (%u)", GetPayloadTypeName(uType), uType);
    if (uType == CMikeyMessage::ePT_ID || uType == CMikeyMessage::ePT_GENERAL_EXT)
    {
        JxTraceHex(0x100, nullptr, g_stMikey, body.data(), body.size(), nullptr);
    }
}

} // namespace JxTech
