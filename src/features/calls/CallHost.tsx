import { type ComponentType, useEffect, useState } from 'react';
import { failCall, showCall } from '@/calls/call-control';
import { useCallError, useCallStore, useIncomingCall } from '@/calls/call-store';
import { nativeCalls } from '@/platform/calls/native-calls';
import { CallError } from './CallError';
import { CallLoading } from './CallLoading';
import { IncomingCallModal } from './IncomingCallModal';

type CallContent = ComponentType<{ callId: string }>;

/** The code of calls is large; it loads with the first one, while that still rings. */
const load = () => import('./LiveKitCallContent').then(({ LiveKitCallContent }) => LiveKitCallContent);

/** Connects a call, or says why it can't be. */
function ActiveCallScreen({ callId, Content }: { callId: string; Content?: CallContent }) {
  const failure = useCallError();
  const isAnswering = useCallStore((state) => state.nativeAnswerInProgress);
  const canConnect = useCallStore((state) => Boolean(state.livekitToken && state.livekitUrl));
  useEffect(() => showCall(callId), [callId]);
  if (failure) return <CallError callId={callId} text={failure} />;
  if (isAnswering) return <CallLoading callId={callId} />;
  if (!canConnect) return <CallError callId={callId} title="Connection failed" text="Unable to get call credentials" />;
  return Content ? <Content key={callId} callId={callId} /> : <CallLoading callId={callId} />;
}

/** Lies above the app and its sheets, which stay as they are: after a call people are where they were. */
export function CallHost() {
  const callId = useCallStore((state) => state.activeCallId);
  const isNeeded = Boolean(useIncomingCall() || callId);
  const [Content, setContent] = useState<CallContent>();

  useEffect(() => {
    if (!isNeeded || Content) return;
    load().then(
      (loaded) => setContent(() => loaded),
      () => callId && failCall(callId, "The call can't be opened without a connection."),
    );
  }, [isNeeded, callId, Content]);

  return (
    <>
      {callId && <ActiveCallScreen callId={callId} Content={Content} />}
      {nativeCalls.ringInApp && <IncomingCallModal />}
    </>
  );
}
