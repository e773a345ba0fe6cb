/*
 * Shows a spinner and a line about the state of the call above a button that hangs up. The same
 * line names the dialog, so both change together.
 */
import { ActivityIndicator } from 'react-native';
import { hangUp } from '@/calls/call-control';
import { useAsksForMicrophone, useIsInitiator } from '@/calls/call-store';
import { QueltText } from '@/ui/design';
import { CallMessage } from './CallMessage';
import { CallControlButton, UNLOCK } from './call-pieces';

/** Stands in for a call that is on its way, and can be left like it. */
export function CallLoading({ callId }: { callId: string }) {
  const isStarting = useIsInitiator();
  // The microphone comes first: while it is being asked for, even the person who started the call
  // reads `UNLOCK` instead of "Starting call...".
  const text = useAsksForMicrophone() ? UNLOCK : isStarting ? 'Starting call...' : 'Joining call...';
  return (
    <CallMessage
      label={text}
      says={
        <>
          <ActivityIndicator aria-label="Loading" size="large" color="#FFFFFF" />
          <QueltText BodyRegular role="status" color="#FFFFFF">
            {text}
          </QueltText>
        </>
      }
    >
      <CallControlButton glyph="Phone-down-fill" label="Hang up" isDestructive onPress={() => void hangUp(callId)} />
    </CallMessage>
  );
}
