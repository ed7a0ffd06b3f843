#pragma once

// The signals that wake the loop of the screen: a new size, a return from a stop, a wish that the process
// ends.
namespace zelk::tui {

void hear_signals(int pipe);  // each writes a byte there
void stop_hearing_signals();
void stop_job();  // as Ctrl-Z does; returns when it goes on

bool size_changed();  // since the last call
bool went_on();       // after a stop from outside, since the last call
int asked_to_end();   // by that signal; 0: nobody did

}  // namespace zelk::tui
