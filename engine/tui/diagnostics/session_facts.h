#pragma once
#include "engine/agent/diagnostics/report.h"
#include "engine/tui/transcript/transcript.h"

namespace zelk::tui {

struct Face;

// What a report on this session needs of the terminal, gathered on its loop in a few milliseconds.
struct GatheredFacts {
    agent::SessionFacts facts;
    Transcript::Texts texts;  // the long part: put into the facts by take_texts()
};
GatheredFacts gather_facts(Face& face);
agent::SessionFacts take_texts(GatheredFacts gathered);  // any thread

}  // namespace zelk::tui
