#pragma once

namespace JxTech
{

// Holds the place of the framework's TLS sessions until its TLS sockets are there.
class CTlsSession
{
};

} // namespace JxTech
