#include "Mix/CMixManager.h"

namespace JxTech
{

CMixManager::CMixManager(const SMixMibDescription& rstDescription) : m_mibInformation(rstDescription) {}

CMixManager::~CMixManager() = default;

JxResult CMixManager::Create(const SMixMibDescription& rstDescription)
{
    if (!JX_ASSERT(ms_pInstance == nullptr))
    {
        return resFE_MIX_ALREADY_INITIALIZED;
    }
    ms_pInstance = new (std::nothrow) CMixManager(rstDescription);
    return ms_pInstance == nullptr ? resFE_FAIL : resS_OK;
}

void CMixManager::Destroy()
{
    if (ms_pInstance != nullptr)
    {
        ms_pInstance->Release();
        ms_pInstance->m_semReleased.Wait();
        delete std::exchange(ms_pInstance, nullptr);
    }
}

void CMixManager::DeleteThis() { m_semReleased.Signal(); }

JxResult CMixManager::Initialize(IEComUnknown* pServicingThread)
{
    if (m_pstObject != nullptr)
    {
        return resFE_MIX_ALREADY_INITIALIZED;
    }
    const JxResult res = Activate(pServicingThread, nullptr, 0, CThread::eNORMAL);
    if (JxSucceeded(res))
    {
        m_pstObject = std::make_unique<SObject[]>(m_mibInformation.GetLastObjectIndex() + 1u);
    }
    return res;
}

} // namespace JxTech
