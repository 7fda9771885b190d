// The window of the first start, which shows the notice that the person agrees to.
#pragma once

/// Returns when the person has agreed or cancelled; at once when it runs already. Without an agreement to
/// this build, cancelling quits the application.
void RunSetupAssistant();
