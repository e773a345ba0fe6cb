/*
 * Puts the permission dialogue and the failure messages around the recorder, and reduces both to
 * one press handler. A press either finishes the running note or checks the microphone, asks for
 * it if needed, and then starts. Finished notes don't come back from the press: they reach the
 * caller through the completion callback given to the recorder.
 */
import { useRef } from 'react';
import type { RecordingResult } from '@/messaging/media/voice-recorder';
import { wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { MicrophonePermissionUtil, settingsButtons } from '@/platform/calls/microphone-permission';
import { alerts } from '@/platform/system/alerts';
import { impactLight } from '@/platform/system/haptics';
import type { PermissionResult } from '@/platform/system/permission-result';
import { permissions } from '@/platform/system/permissions';
import { useAudioRecorder } from './use-audio-recorder';

/** Such as "01:05". */
export const defaultFormatDuration = (seconds: number) =>
  [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, '0')).join(':');

/**
 * The utility's own message goes first, with the general sentence as a fallback. The place to
 * change it is added only for the status `denied`.
 */
function explain(result: PermissionResult) {
  const why =
    MicrophonePermissionUtil.getPermissionErrorMessage(result) ||
    'To record voice messages, please enable microphone access in your device settings.';
  const where = result.status === 'denied' ? ` Please enable it in ${permissions.microphoneSettings}.` : '';
  alerts.show('Microphone Access Required', why + where, settingsButtons());
}

/**
 * Resolves to whether recording may start, and has already explained a refusal when it resolves to
 * false. If the system can't be asked again, the first answer is used as it is.
 */
async function mayRecord(): Promise<boolean> {
  const known = await MicrophonePermissionUtil.checkMicrophonePermission();
  if (known.isGranted) return true;
  const asked = known.canAskAgain ? await MicrophonePermissionUtil.requestMicrophonePermission() : known;
  // This pause follows only a fresh grant; a permission that was already there has returned above
  // without it.
  if (asked.isGranted) await wait(permissions.settleMs);
  else explain(asked);
  return asked.isGranted;
}

const tellFailure = (failure: unknown) => {
  log.error('Recording failed:', failure);
  alerts.show('Recording Failed', `Unable to start recording: ${(failure as Error)?.message || 'Unknown error occurred'}`);
};

type Options = {
  composerKey: string;
  onRecordingComplete?: (result: RecordingResult) => void;
  /** The person has read that they have to allow the microphone. */
  onPermissionDenied?: () => void;
};

/**
 * The logic of the record button: one press starts, the next one stops. Who leaves the conversation meanwhile, or enters a call, finds
 * the note in its composer.
 */
export function useAudioRecording({ composerKey, onRecordingComplete, onPermissionDenied }: Options) {
  const recorder = useAudioRecorder({ composerKey, onComplete: onRecordingComplete, onFailure: tellFailure });
  const { isRecording, startRecording, finishRecording } = recorder;
  // A ref changes at once and without a render, so a second press while the permission dialogue is
  // open returns early and doesn't start a second recording.
  const isBusy = useRef(false);

  const handlePress = async () => {
    impactLight();
    if (isRecording) return finishRecording();
    if (isBusy.current) return;
    isBusy.current = true;
    try {
      if (await mayRecord()) await startRecording();
      else onPermissionDenied?.();
    } catch (failure) {
      // Failures that mention permission, in any letter case, get the explanation with the way to
      // the settings; all others get the general failure message.
      if (!/permission/i.test((failure as Error)?.message)) return tellFailure(failure);
      // Taken back since it was asked for, or refused by the device itself.
      explain(await MicrophonePermissionUtil.checkMicrophonePermission());
      onPermissionDenied?.();
    } finally {
      // Runs after the early return in the catch as well; otherwise one failed start would leave
      // the button dead.
      isBusy.current = false;
    }
  };
  return {
    recorderState: isRecording ? ('recording' as const) : ('stopped' as const),
    isRecording,
    recordingDuration: recorder.duration,
    formatDuration: defaultFormatDuration,
    handlePress,
    loudness: recorder.loudness,
    finishRecording,
    isEnding: recorder.isEnding,
    cancelRecording: recorder.cancelRecording,
  };
}
