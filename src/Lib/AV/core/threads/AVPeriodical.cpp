/*
 * Runs each periodical's Tick from its timer unless one shared flag, read at every firing,
 * suspends them all.
 */
#include "Lib/AV/core/threads/AVPeriodical.h"

#include <atomic>

namespace av {
namespace {

std::atomic<bool> areSuspended = false;

}  // namespace

AVPeriodical::AVPeriodical()
    : timer_([this] {
          if (!areSuspended) Tick();
      }) {}

bool AVPeriodical::SuspendAll() {
    // Answering the former state lets suspensions nest: an inner restore puts back true.
    return areSuspended.exchange(true);
}

void AVPeriodical::RestoreSuspendState(bool saved) {
    areSuspended = saved;
}

}  // namespace av
