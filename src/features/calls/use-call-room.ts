import { useEffect, useState, useSyncExternalStore } from 'react';
import { callIsOver, failCall, hangUp } from '@/calls/call-control';
import { callKeepService } from '@/calls/call-keep-service';
import { type CallError, notifyJoined } from '@/calls/call-requests';
import { CallRoom } from '@/calls/call-room';
import { callActions, useCallStore } from '@/calls/call-store';
import { phoneCalls } from '@/calls/phone-calls';
import { log } from '@/platform/basics/log';
import { RingtoneService } from '@/platform/calls/ringtone-service';

/** The room of the active call, for as long as the call is on the screen. */
export function useCallRoom(callId: string) {
  const [room] = useState(() => {
    const { livekitUrl, livekitToken, e2eeKey, isMuted } = useCallStore.getState();
    return new CallRoom({
      url: livekitUrl ?? '',
      token: livekitToken ?? '',
      key: e2eeKey,
      isMuted,
      microphoneReady: callKeepService.microphoneReady(callId),
      onMicrophoneFailed: () => callActions.setMuted(true),
      onOver: (reason) => void (reason === 'ended' ? callIsOver(callId) : hangUp(callId, reason)),
    });
  });
  const state = useSyncExternalStore(room.subscribe, room.getState);
  const isMuted = useCallStore((call) => call.isMuted);
  const isCaller = useCallStore((call) => call.isInitiator);
  const isConnected = state.connection === 'connected';

  useEffect(() => {
    room.connect().catch((error) => {
      // Left on the way in: the call may go on in a window that is made anew.
      if (room.getState().connection === 'left') return;
      log.error('LiveKit Error:', error);
      void failCall(callId, `Connection error: ${error instanceof Error ? error.message : 'the room cannot be reached'}`);
    });
    return () => room.leave();
  }, [room, callId]);

  useEffect(() => void room.setMuted(isMuted), [room, isMuted]);

  useEffect(() => {
    if (!isConnected) return;
    notifyJoined(callId).catch((error: CallError) => {
      log.error('Error notifying backend of LiveKit join:', error);
      // The call ended on the way into its room, where nobody will come any more.
      if (error.status === 404) callIsOver(callId, 'connection_lost');
    });
    phoneCalls.connected(callId);
  }, [callId, isConnected]);

  const isWaiting = isCaller && !state.hasTalked;
  useEffect(() => {
    if (!isWaiting) return;
    RingtoneService.playOutgoingRingtone();
    return () => RingtoneService.stopOutgoingRingtone();
  }, [isWaiting]);

  return { room, ...state };
}
