import { ActivityIndicator, View } from 'react-native';
import { hangUp } from '@/calls/call-control';
import { QueltText } from '@/ui/design';
import { CallControlButton, CallGround } from './call-pieces';

/** Stands in for the call while its code loads, and can be left like it. */
export function CallLoading({ callId, hasFailed }: { callId: string; hasFailed: boolean }) {
  return (
    <CallGround>
      <View style={{ flex: 1, alignItems: 'center', justifyContent: 'center', gap: 24, padding: 24 }}>
        {hasFailed ? (
          <QueltText BodyRegular role="alert" color="#FFFFFF" style={{ textAlign: 'center' }}>
            The call can't be opened without a connection.
          </QueltText>
        ) : (
          <ActivityIndicator size="large" color="#FFFFFF" />
        )}
        <CallControlButton glyph="Phone-down-fill" label="Hang up" isDestructive onPress={() => void hangUp(callId)} />
      </View>
    </CallGround>
  );
}
