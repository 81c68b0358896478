#include "cp_Cwmp/CCwmpComponent.h"

#include "ECom/ECom.h"
#include "Services/ICwmpCtrl.h"
#include "cp_Cwmp/CCwmpDimarkClient.h"
#include "cp_Cwmp/CCwmpService.h"
#include "cp_Cwmp/CwmpBase.h"

namespace JxTech
{

namespace
{

// By this a DHCP server knows a device that wants the address of its auto-configuration server.
constexpr char szVENDOR_CLASS[] = "dslforum.org";

CString GetCtrlName()
{
    return CString(szCWMP_SERVICE) + '/' + ICwmpCtrl::szINTERFACE;
}

} // namespace

CCwmpComponent::CCwmpComponent()
{
    Initialize(szCWMP_COMPONENT, 3901, 100023018);
}

void CCwmpComponent::CreateServices()
{
    (new CCwmpService)->Initialize(this);
}

void CCwmpComponent::OnComponentStarting()
{
    const auto spCtrl = std::make_shared<CCwmpCtrlSerializer>();
    spCtrl->SetDhcpOption(szVENDOR_CLASS);
    CVornRegistry::Instance()->RegisterCtrlInterface(GetCtrlName(), spCtrl);
}

void CCwmpComponent::OnComponentStopped()
{
    CVornRegistry::Instance()->UnregisterCtrlInterface(GetCtrlName());
}

JxResult CCwmpInitializer::Initialize()
{
    return RegisterECom(CLSID_CCwmpDimarkClient, &CCwmpDimarkClient::Create);
}

void CCwmpInitializer::Finalize()
{
    JX_ASSERT(!CCwmpDimarkClient::Exists());
    UnregisterECom(CLSID_CCwmpDimarkClient);
}

} // namespace JxTech
