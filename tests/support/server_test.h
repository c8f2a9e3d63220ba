// The fixture for tests of operations, and all that goes with it.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "attribute_lists.h"
#include "collector.h"
#include "local_files.h"
#include "server_calls.h"
#include "stage.h"
#include "sweep.h"
#include "taken.h"
#include "text_array.h"

using printserver::Answer;
using printserver::Bend;
using printserver::Received;
using printserver::Value;
using testing::ElementsAre;
using testing::IsEmpty;

class ServerTest : public testing::Test, public Stage {
protected:
    explicit ServerTest(const ConnectionOptions &options = {}) : Stage(options) {}
};
