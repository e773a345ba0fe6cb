import { useEffect, useMemo, useState } from 'react';
import { createStore } from 'zustand';
import { LONGEST_S, type RecordingResult, VoiceRecorder } from '@/messaging/media/voice-recorder';
import { events } from '@/platform/basics/events';

type Options = {
  /** A recording that was begun for one composer ends with it. */
  composerKey?: string;
  /** The note of a recording that nobody stopped by `stopRecording`: it became too long, its microphone was lost, a call came, or somebody left. */
  onComplete?: (result: RecordingResult) => void;
  onFailure?: (failure: unknown) => void;
};

/** as many levels as the widest composer shows */
const KEPT = 150;

/** Records voice notes, one at a time. Each operation fails with a sentence. */
export function useAudioRecorder({ composerKey, onComplete, onFailure }: Options = {}) {
  const [session, setSession] = useState<{ id: string; isPaused: boolean }>();
  const [duration, setDuration] = useState(0);
  const [loudness] = useState(() => createStore<number[]>(() => []));
  // Whoever leaves finds the note where they began it, so what is told of it stays as it was then.
  const recorder = useMemo(
    () =>
      new VoiceRecorder({
        onProgress: (seconds, level) => {
          setDuration(seconds);
          loudness.setState((levels) => [...levels, level].slice(-KEPT), true);
        },
        onSession: (now) => {
          setSession(now && { id: now.id, isPaused: now.isPaused });
          if (!now) loudness.setState([], true);
        },
        onComplete: (result) => onComplete?.(result),
        onFailure: (failure) => onFailure?.(failure),
      }),
    [composerKey],
  );
  useEffect(() => {
    const leaveIt = events.on('listens', (what) => void (what === 'call' && recorder.finish()));
    return () => {
      leaveIt();
      recorder.leave();
    };
  }, [recorder]);

  return {
    isRecording: session?.isPaused === false,
    isPaused: session?.isPaused === true,
    /** in seconds */
    duration,
    /** How loud the last seconds were. It changes too often to be drawn by whoever holds this. */
    loudness,
    currentSessionId: session?.id ?? null,
    startRecording: () => recorder.start(),
    stopRecording: () => recorder.stop(),
    /** Ends it, if it hasn't ended by itself just now: `onComplete` gets the note either way. */
    finishRecording: () => recorder.finish(),
    isEnding: recorder.isEnding,
    pauseRecording: async () => recorder.pause(),
    resumeRecording: async () => recorder.resume(),
    cancelRecording: () => recorder.cancel(),
    maxDuration: LONGEST_S,
  };
}
