/*
 * Shows a title and a reason above a button that hangs up the call with this `callId`. The title
 * also names the dialog that `CallMessage` draws around it.
 */
import { View } from 'react-native';
import { hangUp } from '@/calls/call-control';
import { QueltText } from '@/ui/design';
import { CallMessage } from './CallMessage';
import { CallControlButton } from './call-pieces';

/** Why a call can't take place, until somebody has read it. */
export function CallError({ callId, title = 'Error', text }: { callId: string; title?: string; text: string }) {
  // The visible "Go Back" is hidden from screen readers because the button already has those words
  // as its label; otherwise they would be read twice.
  return (
    <CallMessage
      label={title}
      says={
        <>
          <QueltText HeadlineRegular role="heading" color="#FF4444">
            {title}
          </QueltText>
          <QueltText BodyRegular role="alert" color="#FFFFFF" style={{ textAlign: 'center' }}>
            {text}
          </QueltText>
        </>
      }
    >
      <View style={{ alignItems: 'center', gap: 12 }}>
        <CallControlButton glyph="chevron-left-strong" label="Go Back" onPress={() => void hangUp(callId)} />
        <QueltText SubheadRegular aria-hidden color="#FFFFFF">
          Go Back
        </QueltText>
      </View>
    </CallMessage>
  );
}
