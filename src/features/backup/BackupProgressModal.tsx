import { StyleSheet, View } from 'react-native';
import type { BackupProgress } from '@/backup/history/backup-progress';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { QueltResponsiveText } from '@/ui/components/texts/QueltResponsiveText';
import { SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';

export type BackupMode = 'backup' | 'restore';
type Props = { visible: boolean; progress?: BackupProgress; mode: BackupMode; onCancel: () => void };

const TITLES = {
  backup: { completed: 'Backup Complete', failed: 'Backup Failed', running: 'Backing up...' },
  restore: { completed: 'Restore Complete', failed: 'Restore Failed', running: 'Restoring...' },
};

function titleOf(mode: BackupMode, status: BackupProgress['status']) {
  if (status === 'cancelled') return 'Cancelled';
  return TITLES[mode][status === 'completed' || status === 'failed' ? status : 'running'];
}

/** How far a backup or a restore has come, and how it ended. */
export function BackupProgressModal({ visible, progress, mode, onCancel }: Props) {
  const { colors } = useTheme();
  if (!progress) return null;
  const isFailed = progress.status === 'failed';
  const hasEnded = isFailed || progress.status === 'completed' || progress.status === 'cancelled';
  const percent = Math.round(progress.progress);
  return (
    <BottomSheetModal
      visible={visible}
      onClose={onCancel}
      headerTitle={titleOf(mode, progress.status)}
      isRenderBackdrop
      backgroundStyle={{ backgroundColor: colors.fill_primary }}
      enableContentPanningGesture={false}
    >
      <View style={styles.body}>
        <View style={styles.line}>
          <View
            role="progressbar"
            aria-valuenow={percent}
            aria-valuemin={0}
            aria-valuemax={100}
            style={[styles.track, { backgroundColor: colors.border_secondary }]}
          >
            <View
              style={[styles.bar, { width: `${progress.progress}%`, backgroundColor: isFailed ? colors.soft_red : colors.primary_blue }]}
            />
          </View>
          <QueltResponsiveText Callout_strong color={colors.labels_primary} style={styles.percent}>
            {percent}%
          </QueltResponsiveText>
        </View>
        <QueltResponsiveText
          role={isFailed ? 'alert' : 'status'}
          Subhead
          color={isFailed ? colors.soft_red : colors.text_secondary}
          style={styles.step}
        >
          {progress.error ?? progress.currentStep}
        </QueltResponsiveText>
        <ActionButton
          title={hasEnded ? 'Close' : 'Cancel'}
          look={hasEnded ? 'main' : 'stop'}
          disabled={!hasEnded && progress.isFinal}
          onPress={onCancel}
        />
      </View>
    </BottomSheetModal>
  );
}

const styles = StyleSheet.create({
  body: { padding: SPACING_24, gap: SPACING_16 },
  line: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12 },
  track: { flex: 1, height: 8, borderRadius: 4, overflow: 'hidden' },
  bar: { height: 8, borderRadius: 4 },
  percent: { minWidth: 44, textAlign: 'right' },
  step: { textAlign: 'center' },
});
