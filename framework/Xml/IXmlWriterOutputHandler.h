#pragma once

#include <string_view>

namespace JxTech
{

// Takes the text that CXmlWriter writes.
class IXmlWriterOutputHandler
{
public:
    // False when the text could not be taken, which the writer's operation then answers too.
    virtual bool EvXmlWriterOutputHandlerWrite(std::string_view text) = 0;

protected:
    ~IXmlWriterOutputHandler() = default;
};

} // namespace JxTech
