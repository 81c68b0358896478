#include "DcmCore/CVornHwComponent.h"

#include "DcmCore/CDcmCore.h"

namespace JxTech
{

JxResult CVornHwComponent::Initialize(CDcmCore* pCore)
{
    m_pCore = pCore;
    return CVornConfigurable::Initialize(pCore, 0);
}

} // namespace JxTech
