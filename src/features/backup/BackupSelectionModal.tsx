import { ScrollView, StyleSheet, View } from 'react-native';
import { dateText, sizeText, timeText } from '@/backup/backup-texts';
import type { BackupListEntry } from '@/backup/history/backup-progress';
import { Touchable } from '@/platform/screen/touchable';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { RowEnd } from '@/ui/components/rows/SettingsCard';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { QueltResponsiveText } from '@/ui/components/texts/QueltResponsiveText';
import { Waiting } from '@/ui/components/waiting/Waiting';
import { SPACING_4, SPACING_8, SPACING_12, SPACING_16, SPACING_24, SwipeableComponent, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';

type Props = {
  visible: boolean;
  /** the newest first */
  backups: BackupListEntry[];
  isLoading?: boolean;
  onSelect: (backup: BackupListEntry) => void;
  onDelete: (backup: BackupListEntry) => void;
  onCancel: () => void;
};

export function BackupSelectionModal({ visible, onCancel, ...list }: Props) {
  const { colors } = useTheme();
  return (
    <BottomSheetModal
      visible={visible}
      onClose={onCancel}
      headerTitle="Select Backup"
      initialHeight={600}
      enableDynamicSizing={false}
      enableContentPanningGesture={false}
      isRenderBackdrop
      backgroundStyle={{ backgroundColor: colors.fill_primary }}
    >
      <ScrollView contentContainerStyle={styles.content}>
        <QueltResponsiveText Subhead color={colors.text_secondary} style={styles.centred}>
          Choose a backup to restore. Your current data will be replaced.
        </QueltResponsiveText>
        <Backups {...list} />
      </ScrollView>
    </BottomSheetModal>
  );
}

function Backups({ backups, isLoading = false, onSelect, onDelete }: Omit<Props, 'visible' | 'onCancel'>) {
  const { colors } = useTheme();
  if (isLoading) return <Waiting text="Loading backups..." />;
  if (!backups.length)
    return (
      <View role="status" style={styles.state}>
        <AppIconComponent name="storage" size={48} color={colors.labels_tertiary} />
        <QueltResponsiveText Body color={colors.text_secondary}>
          No backups found
        </QueltResponsiveText>
      </View>
    );
  return backups.map((backup, at) => (
    <BackupRow key={backup.path} backup={backup} isLatest={at === 0} onSelect={onSelect} onDelete={onDelete} />
  ));
}

type RowProps = Pick<Props, 'onSelect' | 'onDelete'> & { backup: BackupListEntry; isLatest: boolean };

function BackupRow({ backup, isLatest, onSelect, onDelete }: RowProps) {
  const { colors } = useTheme();
  const remove = {
    color: '#FF3B30',
    width: 80,
    onPress: () => onDelete(backup),
    comp: (
      <View style={styles.delete}>
        <QueltResponsiveText Body aria-hidden>
          🗑️
        </QueltResponsiveText>
        <QueltResponsiveText Footnote color={colors.white}>
          Delete
        </QueltResponsiveText>
      </View>
    ),
  };
  return (
    <View style={styles.frame}>
      <SwipeableComponent rowId={backup.path} leftActions={[remove]} rightActions={[remove]}>
        <Touchable
          role="button"
          activeOpacity={0.7}
          onPress={() => onSelect(backup)}
          style={[styles.row, { backgroundColor: colors.fill_secondary }]}
        >
          <View style={[styles.disc, { backgroundColor: colors.fill_primary }]}>
            <AppIconComponent name="storage" size={24} />
          </View>
          <View style={styles.texts}>
            <View style={styles.title}>
              <QueltResponsiveText Body_strong color={colors.labels_primary}>
                {dateText(backup.createdAt)}
              </QueltResponsiveText>
              {isLatest && (
                <View style={[styles.badge, { backgroundColor: colors.primary_blue }]}>
                  <QueltResponsiveText Caption1 color={colors.white}>
                    Latest
                  </QueltResponsiveText>
                </View>
              )}
            </View>
            <QueltResponsiveText Subhead color={colors.text_secondary}>
              {timeText(backup.createdAt)}
            </QueltResponsiveText>
            <QueltResponsiveText Footnote color={colors.text_secondary}>
              {sizeText(backup.size)}
            </QueltResponsiveText>
          </View>
          <RowEnd />
        </Touchable>
      </SwipeableComponent>
    </View>
  );
}

const styles = StyleSheet.create({
  content: { padding: SPACING_16, paddingBottom: SPACING_24, gap: SPACING_8 },
  centred: { ...CENTRED, paddingBottom: SPACING_8 },
  state: { alignItems: 'center', gap: SPACING_12, paddingVertical: 64 },
  frame: { borderRadius: 12, overflow: 'hidden' },
  row: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, padding: SPACING_12 },
  disc: { width: 44, height: 44, borderRadius: 22, alignItems: 'center', justifyContent: 'center' },
  texts: { flex: 1, gap: 2 },
  title: { flexDirection: 'row', alignItems: 'center', gap: SPACING_8 },
  badge: { borderRadius: 8, paddingHorizontal: SPACING_8, paddingVertical: SPACING_4 / 2 },
  delete: { width: 80, height: '100%', alignItems: 'center', justifyContent: 'center', gap: SPACING_4 },
});
