import { type ComponentType, useEffect, useState } from 'react';
import { useGlobalState } from '@/api/global-state';
import { useCallStore } from '@/calls/call-store';
import { useCallChannel } from '@/calls/use-call-channel';
import { nativeCalls } from '@/platform/native-calls';
import { CallLoading } from './CallLoading';
import { IncomingCallModal } from './IncomingCallModal';

/** The code of calls is large; it loads with the first one, while that still rings. */
const load = () => import('./ActiveCallScreen').then(({ ActiveCallScreen }) => ActiveCallScreen);

/** Lies above the app, which stays as it is: after a call people are where they were. */
export function CallHost() {
  const { userData } = useGlobalState();
  useCallChannel(userData);
  const callId = useCallStore((state) => state.activeCallId);
  const incoming = useCallStore((state) => state.incomingCall);
  const [Screen, setScreen] = useState<ComponentType<{ callId: string }>>();
  const [hasFailed, setFailed] = useState(false);
  const isNeeded = Boolean(callId || incoming);

  useEffect(() => {
    if (!isNeeded || Screen) return;
    setFailed(false);
    load().then(
      (loaded) => setScreen(() => loaded),
      () => setFailed(true),
    );
  }, [isNeeded, Screen]);

  if (callId) return Screen ? <Screen key={callId} callId={callId} /> : <CallLoading callId={callId} hasFailed={hasFailed} />;
  return incoming && nativeCalls.ringInApp ? <IncomingCallModal key={incoming.callId} call={incoming} /> : null;
}
