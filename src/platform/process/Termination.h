// The end of a program that a signal asks for, or that a thread would hold up for ever.
#pragma once

namespace platform {

/// From now on SIGINT, SIGTERM and SIGHUP (unless that is ignored) only ask for the end, so that the program
/// can tidy up. At a second SIGINT, or when it takes too long, it ends all the same.
void CatchTerminationSignals();
bool IsTerminationRequested();
/// For a program that has tidied up: ends it as the signal would have, so that a shell's loop around it ends,
/// too. Returns when none has come.
void EndBySignal();
/// Ends the process after that many seconds, whatever its threads wait for; a disk that doesn't answer holds
/// them for ever. A later call replaces an earlier one.
void EndWithin(int seconds);

/// A disk that doesn't answer can hold a process behind its end, and with it the shell that waits for that.
/// So from now on this process only waits, and the program goes on in a child. To be called before any thread
/// starts.
void GoOnInChild();
/// For that child, when all is done: whoever waits for the program soon goes on with this status.
void AnnounceEnd(int status);

}  // namespace platform
