#pragma once

#include "LineProvision/CLineEngineProvision.h"

namespace JxTech
{

// As much of a line engine as a provision needs, for tests: a phone, a network line and a B channel on one DSP.
class CPortsOnly final : public IProvisionedLineEngine
{
public:
    unsigned GetNumberOfPhysicalPort() const override { return 3; }
    unsigned GetTotalUsableChannelCount() const override { return 10; }
    EEndPointType GetPortType(unsigned uPort) const override
    {
        return std::array{eEND_POINT_FXS, eEND_POINT_FXO, eEND_POINT_ISDN}[uPort - 1];
    }
    bool GetPortLongLoopSupport(unsigned uPort) const override { return m_bLongLoop && uPort == 1; }
    CRingManager& GetRingManager() override { return m_ringManager; }
    void EnablePcmCaptureA(unsigned uEndPointNumber, bool bEnable) override { m_bCapturing = bEnable; }

    bool m_bLongLoop = false;
    bool m_bCapturing = false;

private:
    CRingManager m_ringManager{3};
};

} // namespace JxTech
