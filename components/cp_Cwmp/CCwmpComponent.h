#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Cwmp": lets an auto-configuration server manage the unit by TR-069. An outside daemon speaks the protocol:
//
//     server - daemon - FIFOs - CCwmpDimarkClient - CCwmpService - CCwmpParameters - the other services' settings
//                                                                - CCwmpDownloads  - "Fpu", "Conf"
class CCwmpComponent final : public CVornComponent
{
public:
    CCwmpComponent();

private:
    void CreateServices() override;
    void OnComponentStarting() override;
    void OnComponentStopped() override;
};

// Makes the client's class known, for as long as the process runs.
class CCwmpInitializer
{
public:
    static JxResult Initialize();
    static void Finalize();
};

} // namespace JxTech
