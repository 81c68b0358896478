#include "Resolver/test/Modules.cpp"
