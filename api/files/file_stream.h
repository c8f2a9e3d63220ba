// The parts of a streamed read that run on threads of their own. They share its state.
#pragma once

#include "zorpcore.h"

ZORP_BEGIN

// On the connection's event thread.
void trpc_callback_FT_streamFile(zorpcore_event *event, void *stream);
void push_to_buffer(zorpcore_event *event, void *stream);

// Writes the pieces to the local file. The result: TESSARY_RESULT_OK at the file's end, TESSARY_RESULT_CANCELED when told to
// stop.
TessaryResult ft_stream_writer(void *stream);

ZORP_END
