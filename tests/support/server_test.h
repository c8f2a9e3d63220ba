// The fixture for tests of operations, and all that goes with it.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "attribute_lists.h"
#include "collector.h"
#include "local_files.h"
#include "stage.h"
#include "sweep.h"

class ServerTest : public testing::Test, public Stage {
protected:
    explicit ServerTest(const ConnectionOptions &options = {}) : Stage(options) {}
};
