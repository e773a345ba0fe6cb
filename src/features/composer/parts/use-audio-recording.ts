import { useEffect, useRef, useState } from 'react';
import type { ChatMedia } from '@/chat/chat-message';
import { VoiceRecorder } from '@/messaging/media/voice-recorder';
import { wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { MicrophonePermissionUtil, settingsButtons } from '@/platform/calls/microphone-permission';
import { alerts } from '@/platform/system/alerts';
import { impactLight } from '@/platform/system/haptics';
import type { PermissionResult } from '@/platform/system/permission-result';
import { permissions } from '@/platform/system/permissions';

/** Such as "01:05". */
export const formatDuration = (seconds: number) =>
  [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, '0')).join(':');

function explain(result: PermissionResult) {
  const why = MicrophonePermissionUtil.getPermissionErrorMessage(result);
  const where = result.status === 'denied' ? ` Please enable it in ${permissions.microphoneSettings}.` : '';
  alerts.show('Microphone Access Required', why + where, settingsButtons());
}

async function mayRecord(): Promise<boolean> {
  const known = await MicrophonePermissionUtil.checkMicrophonePermission();
  if (known.isGranted) return true;
  const asked = known.canAskAgain ? await MicrophonePermissionUtil.requestMicrophonePermission() : known;
  if (asked.isGranted) await wait(permissions.settleMs);
  else explain(asked);
  return asked.isGranted;
}

const tellFailure = (failure: unknown) => {
  log.error('Recording failed:', failure);
  alerts.show('Recording Failed', `Unable to start recording: ${(failure as Error)?.message || 'Unknown error occurred'}`);
};

/**
 * The logic of the record button: one press starts, the next one stops. Who leaves the conversation meanwhile, or enters a call, finds
 * the note in its composer.
 */
export function useAudioRecording(composerKey: string, onRecordingComplete: (note: ChatMedia) => void) {
  const [isRecording, setRecording] = useState(false);
  const [recordingDuration, setDuration] = useState(0);
  const recorder = useRef<VoiceRecorder>(undefined);

  useEffect(() => {
    const end = () => {
      setRecording(false);
      setDuration(0);
    };
    const own = new VoiceRecorder({
      onProgress: setDuration,
      onComplete(note) {
        end();
        onRecordingComplete(note);
      },
      onFailure(failure) {
        end();
        tellFailure(failure);
      },
    });
    recorder.current = own;
    const leaveIt = events.on('listens', (what) => void (what === 'call' && own.stop()));
    return () => {
      leaveIt();
      void own.stop();
      end();
    };
  }, [composerKey]);

  const handlePress = async () => {
    impactLight();
    const own = recorder.current;
    if (isRecording) return own?.stop();
    try {
      if ((await mayRecord()) && own === recorder.current && (await own?.start())) setRecording(true);
    } catch (failure) {
      tellFailure(failure);
    }
  };
  return { isRecording, recordingDuration, handlePress };
}
