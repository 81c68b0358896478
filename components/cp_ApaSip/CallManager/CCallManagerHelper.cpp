#include "CallManager/CCallManagerHelper.h"

#include "CallManager/ICallManager.h"

namespace JxTech
{

bool CCallManagerHelper::CreateTransfereeTargetCall(const CCallInterfaceId& rTransfereeId, unsigned uCallId,
                                                    const CCallProperties& rTarget, unsigned& ruNewCallId)
{
    ruNewCallId = CCall::uINVALID_ID;
    CEComPtr<ICallManager> spCallManager;
    if (!JX_ASSERT(JxSucceeded(spCallManager.CreateInstance(CLSID_CCallManager))))
    {
        return false;
    }

    const CCallTableLock table(spCallManager->GetCallTable());
    const CCall* pOld = table->GetCall(uCallId);
    if (pOld == nullptr)
    {
        return false;
    }
    const bool bIsSource = pOld->GetSrcCallId() == uCallId;
    const CCallPeer* pOwn = bIsSource ? pOld->GetSrcCallPeer() : pOld->GetDstCallPeer();
    const CCallPeer* pOther = bIsSource ? pOld->GetDstCallPeer() : pOld->GetSrcCallPeer();

    CCallProperties own = pOwn->GetProperties();
    own.ClearRecord(); // Or a target that does not answer has been connected, and the old call's packets count twice.
    own.SetPropertyInt(uCP_TRANSFERRED, 1);
    CCall* pNew = table->CreateCall(rTransfereeId, own, rTarget);
    pNew->GetDstCallPeer()->SetInterfaceId(pOther->GetInterfaceId());
    ruNewCallId = pNew->GetSrcCallId();
    return true;
}

} // namespace JxTech
