/*
 * Runs the gateway on its own, without a companion, and returns its exit code.
 */
#include "main/RunGateway.h"

int main()
{
    return JxTech::RunGateway();
}
