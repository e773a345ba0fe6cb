import { useState } from 'react';
import { startCall } from '@/calls/call-control';
import type { CallError } from '@/calls/call-requests';
import { log } from '@/platform/basics/log';
import { Touchable } from '@/platform/screen/touchable';
import { alerts } from '@/platform/system/alerts';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';

const NO_CONNECTION = 'There is no connection to the server. Check your network and try again.';

export function VoiceCallButton({ conversationId, name }: { conversationId: string; name: string }) {
  const { colors } = useTheme();
  const [isStarting, setStarting] = useState(false);
  const call = async () => {
    setStarting(true);
    try {
      await startCall({ conversationId, name });
    } catch (failure) {
      log.error('ChatHeader: Failed to initiate call:', failure);
      alerts.show('Call Failed', (failure as CallError).status ? 'Unable to initiate call. Please try again.' : NO_CONNECTION);
    } finally {
      setStarting(false);
    }
  };
  return (
    <Touchable
      aria-label="Voice call"
      disabled={isStarting}
      hitSlop={{ top: 20, bottom: 20, left: 12, right: 8 }}
      onPress={call}
      style={isStarting && { opacity: 0.4 }}
    >
      <QueltText Title2_Regular color={colors.primary_accent_blue}>
        {GLYPHS.Phone.char}
      </QueltText>
    </Touchable>
  );
}
