#pragma once
#include "base/text/base64.h"
