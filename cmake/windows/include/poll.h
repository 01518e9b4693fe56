#pragma once

// Sockets, under the names by which the other systems include them.

#include <winsock2.h>
#include <ws2tcpip.h>

#define SHUT_WR SD_SEND
#define SHUT_RDWR SD_BOTH

// It counts on the others.
#include <mstcpip.h>
