#include "Config/CVornServiceObjects.h"

#include "Config/CVornConfigurable.h"
#include "Config/FrameworkMessages.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

namespace
{

constexpr int32_t nNEED_RESTART = 100;

uint32_t GetLeastSevere(int32_t nMinSeverity)
{
    struct SRow
    {
        int32_t m_nMinSeverity;
        EVornMessageSeverity m_eLeastSevere;
    };
    constexpr SRow astROWS[] = {
        {500, eSEV_CRITICAL}, {400, eSEV_ERROR}, {300, eSEV_WARNING}, {200, eSEV_INFO}, {100, eSEV_DEBUG}};
    for (const SRow& rstRow : astROWS)
    {
        if (rstRow.m_nMinSeverity == nMinSeverity)
        {
            return rstRow.m_eLeastSevere;
        }
    }
    return 0; // Disabled.
}

} // namespace

template <class OWNER>
void CVornServiceObjects::CObject<OWNER>::Initialize(std::string_view name, CVornServiceObjects& rSupplier)
{
    m_uIndex = CMixManager::Instance()->GetMibInformation().GetObjectIndex(rSupplier.GetConfigurable()->GetTextKey(),
                                                                           name, true);
    if (m_uIndex != 0)
    {
        OWNER::Initialize(m_uIndex, &rSupplier);
    }
}

void CVornServiceObjects::InitializeObjects()
{
    m_uLeastSevere = eSEV_WARNING;
    m_bNeedRestart = false;
    m_minSeverity.Initialize("MinSeverity", *this);
    m_needRestartInfo.Initialize("NeedRestartInfo", *this);
    m_lockConfig.Initialize("LockConfig", *this);
    m_unlockConfig.Initialize("UnlockConfig", *this);
}

void CVornServiceObjects::UninitializeObjects()
{
    m_uLeastSevere = 0;
    m_minSeverity.Uninitialize();
    m_needRestartInfo.Uninitialize();
    m_lockConfig.Uninitialize();
    m_unlockConfig.Uninitialize();
}

void CVornServiceObjects::SetNeedRestart(bool bNeedRestart)
{
    if (m_bNeedRestart.exchange(bNeedRestart) != bNeedRestart && m_needRestartInfo.GetValidator() != nullptr)
    {
        m_needRestartInfo.Set(bNeedRestart ? nNEED_RESTART : 0, true);
    }
}

void CVornServiceObjects::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                      CVornConfigRequestInfo&, bool, bool)
{
    if (uScalar == m_minSeverity.m_uIndex)
    {
        m_uLeastSevere = GetLeastSevere(rNew.GetInt32());
    }
}

JxResult CVornServiceObjects::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue&,
                                             CVornConfigRequestInfo& rReply)
{
    const bool bLock = uCommand == m_lockConfig.m_uIndex;
    if (!(bLock ? GetConfigurable()->LockConfig(rReply.m_strRequester)
                : GetConfigurable()->UnlockConfig(rReply.m_strRequester)))
    {
        BuildReply(rReply, ms_stERR_LOCKED);
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    return resS_OK;
}

} // namespace JxTech
