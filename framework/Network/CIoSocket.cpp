/*
 * Adapts the blob calls to the IIoSocket overloads that work on raw bytes, and keeps the peer's
 * address and the connected flag for the derived sockets. The blob versions check their pointers
 * and leave the transfer, and the check of the size pointer, to those overloads.
 */
#include "Network/CIoSocket.h"

namespace JxTech
{

// The peer is forgotten before the handle is closed, so IsConnected answers false even if closing
// fails.
JxResult CIoSocket::Close(unsigned uCloseMode)
{
    m_bConnected = false;
    m_peerAddress.Reset();
    return CSocket::Close(uCloseMode);
}

// Answers from the stored address without asking the system. After Close it succeeds and gives the
// reset address.
JxResult CIoSocket::GetPeerAddress(CSocketAddr* pPeerAddress)
{
    if (pPeerAddress == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "GetPeerAddress-Invalid parameter.");
    }
    *pPeerAddress = m_peerAddress;
    return resS_OK;
}

JxResult CIoSocket::Recv(CBlob* pblobData)
{
    if (pblobData == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "Recv-Invalid parameter.");
    }
    // RecvBlob supplies the buffer, and the lambda picks the raw overload that fills it.
    return RecvBlob(pblobData, [this](uint8_t* puData, unsigned uSize, unsigned* puReceived) {
        return Recv(puData, uSize, puReceived);
    });
}

JxResult CIoSocket::RecvFrom(CBlob* pblobData, CSocketAddr* pPeerAddress)
{
    if (pblobData == nullptr || pPeerAddress == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "RecvFrom-Invalid parameter.");
    }
    return RecvBlob(pblobData, [&](uint8_t* puData, unsigned uSize, unsigned* puReceived) {
        return RecvFrom(puData, uSize, puReceived, pPeerAddress);
    });
}

JxResult CIoSocket::Send(const CBlob* pblobData, unsigned* puSizeSent)
{
    if (pblobData == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "Send-Invalid parameter.");
    }
    return Send(pblobData->GetFirstIndexPtr(), pblobData->GetSize(), puSizeSent);
}

JxResult CIoSocket::SendTo(const CBlob* pblobData, unsigned* puSizeSent, const CSocketAddr* pPeerAddress)
{
    if (pblobData == nullptr || pPeerAddress == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "SendTo-Invalid parameter.");
    }
    return SendTo(pblobData->GetFirstIndexPtr(), pblobData->GetSize(), puSizeSent, pPeerAddress);
}

} // namespace JxTech
