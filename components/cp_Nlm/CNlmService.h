#pragma once

#include "Services/CVornService.h"

#include <memory>

namespace JxTech
{

class CNlmProvisionSupplier;

// "Nlm": decides where the process's syslog lines go, and which diagnostic traces are among them.
class CNlmService final : public CVornService
{
public:
    static constexpr char szTEXT_KEY[] = "Nlm";
    static constexpr uint16_t uNUM_KEY = 1100;
    static constexpr uint16_t uSTART_ORDER = 100; // Early: the others have something to tell.

    CNlmService();

private:
    ~CNlmService() override;

    void OnServiceStarting() override;
    void OnServiceStopped() override;

    std::unique_ptr<CNlmProvisionSupplier> m_pSupplier;
};

} // namespace JxTech
