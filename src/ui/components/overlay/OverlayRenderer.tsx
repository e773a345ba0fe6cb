/*
 * Sorts the open overlays by type and draws each group in its own tier, keeping the order of the
 * list within a group. Each item plays its own exit and then reports through onHide, which passes
 * the overlay's id to the owner.
 */
import { StyleSheet, View } from 'react-native';
import { ActionSheetItem } from './ActionSheetItem';
import { ModalItem } from './ModalItem';
import type { OverlayRecord } from './overlay-options';
import { ToastItem } from './ToastItem';

type Props = { overlays: OverlayRecord[]; onHide: (id: string) => void };

/** One layer over the whole window: toasts from the top down, modals above them, action sheets above everything. */
export function OverlayRenderer({ overlays, onHide }: Props) {
  if (overlays.length === 0) return null;
  // React's key is the record's key and not its id, so a new record with an old id is mounted
  // afresh.
  const toasts = overlays.filter(({ type }) => type === 'toast');
  const modals = overlays.filter(({ type }) => type === 'modal');
  const sheets = overlays.filter(({ type }) => type === 'actionSheet');
  // The last sheet, or the last modal if there is no sheet; toasts never count.
  const topmost = sheets.at(-1) ?? modals.at(-1);
  return (
    <View style={styles.layer}>
      <View style={styles.toasts}>
        {toasts.map((toast) => (
          <ToastItem key={toast.key} toast={toast} onHide={() => onHide(toast.id)} />
        ))}
      </View>
      {modals.map((modal) => (
        <ModalItem key={modal.key} modal={modal} isTopmost={modal === topmost} onHide={() => onHide(modal.id)} />
      ))}
      {sheets.map((sheet) => (
        <ActionSheetItem key={sheet.key} actionSheet={sheet} isTopmost={sheet === topmost} onHide={() => onHide(sheet.id)} />
      ))}
    </View>
  );
}

/**
 * With box-none, touches beside the overlays reach the screen underneath.
 */
const styles = StyleSheet.create({
  layer: { position: 'absolute', inset: 0, zIndex: 9999, pointerEvents: 'box-none' },
  toasts: { position: 'absolute', top: 50, left: 16, right: 16, zIndex: 10000, alignItems: 'center', pointerEvents: 'box-none' },
});
