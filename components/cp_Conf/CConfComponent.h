#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Conf": scripts, images and the users' files.
class CConfComponent final : public CVornComponent
{
public:
    // The features are bits of IConfProvision::EFeature.
    explicit CConfComponent(uint32_t uFeatures = UINT32_MAX) : m_uFeatures(uFeatures)
    {
        Initialize("CP_Conf", 801, 100023076);
    }

private:
    void CreateServices() override;

    const uint32_t m_uFeatures;
};

} // namespace JxTech
