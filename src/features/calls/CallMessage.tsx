import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useDialog } from '@/ui/components/overlay/use-dialog';
import { CallGround, KeyboardRest } from './call-pieces';

/** What there is to say in place of a call: it stands above a way out. */
export function CallMessage({ label, says, children }: { label: string; says: ReactNode; children: ReactNode }) {
  const box = useDialog(true, () => {});
  return (
    <CallGround>
      <View ref={box} role="dialog" aria-label={label} style={styles.box}>
        <KeyboardRest style={styles.says}>{says}</KeyboardRest>
        {children}
      </View>
    </CallGround>
  );
}

const styles = StyleSheet.create({
  box: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: 32, padding: 24 },
  says: { alignItems: 'center', gap: 12, maxWidth: 420 },
});
