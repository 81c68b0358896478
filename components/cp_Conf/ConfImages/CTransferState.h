#pragma once

#include "ConfService/CConfService.h"
#include "ConfService/JobSteps.h"

namespace JxTech
{

// One upload or download of a job. It tells the operator why it has failed, unless the service stops.
class CTransferState final : public CConfStep
{
public:
    // Both are members of the job. Without bUpload the content is what has arrived.
    CTransferState(const char* pszName, CConfServiceState& rJob, bool bUpload, CTransferConfiguration& rTransfer,
                   CBlob& rblobContent, COnDone onDone)
        : CConfStep(pszName, rJob, std::move(onDone)), m_bUpload(bUpload), m_rTransfer(rTransfer),
          m_rblobContent(rblobContent)
    {
    }

private:
    void ActivatedAction() override;
    void ExitAction() override;
    void EvTransferResult(uint32_t uTransfer, bool bSuccess) override;
    void EvServiceStop() override { FailAndStop(); }

    const bool m_bUpload;
    CTransferConfiguration& m_rTransfer;
    CBlob& m_rblobContent;
    uint32_t m_uTransfer = 0;
};

} // namespace JxTech
