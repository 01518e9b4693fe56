#pragma once

#include <afunix.h>
#include <poll.h>
