#include "Dim/Legacy/Legacy.h"

namespace JxTech
{

const DIM_CHN_REQ_IF dim_chn_req_if = [] {
    DIM_CHN_REQ_IF st{};
    AddSimpleRequests(st);
    AddOpenRequests(st);
    AddChangeRequests(st);
    AddModeRequests(st);
    AddSignalRequests(st);
    return st;
}();

} // namespace JxTech
