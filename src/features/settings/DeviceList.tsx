import { StyleSheet, View } from 'react-native';
import { timeOf } from '@/chat/message-order';
import { localFormat } from '@/platform/app/time-zone';
import { cornersOf } from '@/ui/components/rows/CircleCard';
import { GLYPHS, ListCard, QueltText, SPACING_8, SPACING_24, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { deviceDisplayName } from './device-display-name';
import { SettingsSection } from './SettingsFrame';
import type { DeviceListItem } from './use-devices';

const timeFormat = localFormat('en-US', {
  month: 'short',
  day: 'numeric',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});

function stateOf({ isCurrentDevice, isOnline, lastSeenAt }: DeviceListItem): string {
  if (isCurrentDevice) return 'This device';
  if (isOnline) return 'Online';
  const seenAt = timeOf(lastSeenAt);
  return `Last seen: ${seenAt ? timeFormat(seenAt) : 'Never'}`;
}

type Props = { devices: DeviceListItem[]; selectedId?: string; onSelect: (device: DeviceListItem) => void };

export function DeviceList({ devices, selectedId, onSelect }: Props) {
  const others = devices.filter(({ isCurrentDevice }) => !isCurrentDevice);
  const current = devices.find(({ isCurrentDevice }) => isCurrentDevice);
  return (
    <>
      <SettingsSection
        heading="Select a device to sync from"
        footnote="Syncs all messages from the selected device. Make sure the device is online."
      >
        {others.length > 0 ? (
          others.map((device, at) => (
            <DeviceRow
              key={device.id}
              device={device}
              isSelected={device.deviceId === selectedId}
              at={at}
              count={others.length}
              onPress={device.isOnline ? () => onSelect(device) : undefined}
            />
          ))
        ) : (
          <NoOthers isAlone={devices.length === 1} />
        )}
      </SettingsSection>
      {current && (
        <SettingsSection heading="Current Device">
          <DeviceRow device={current} at={0} count={1} />
        </SettingsSection>
      )}
    </>
  );
}

function NoOthers({ isAlone }: { isAlone: boolean }) {
  const { colors } = useTheme();
  return (
    <View style={styles.none}>
      <QueltText BodyEmphasized color={colors.labels_primary}>
        No Other Devices
      </QueltText>
      <QueltText SubheadRegular color={colors.labels_secondary} style={styles.centred}>
        {isAlone
          ? "You don't have any other devices registered yet. Install the app on another device to enable sync."
          : 'You need another device online to sync messages.'}
      </QueltText>
    </View>
  );
}

type RowProps = { device: DeviceListItem; isSelected?: boolean; at: number; count: number; onPress?: () => void };

function DeviceRow({ device, isSelected, at, count, onPress }: RowProps) {
  const { colors } = useTheme();
  const dot = { ...styles.dot, backgroundColor: device.isOnline ? colors.colors_green : colors.labels_tertiary };
  return (
    <ListCard
      title={deviceDisplayName(device)}
      subtitle={stateOf(device)}
      tallList
      showImage
      imageContainerStyle={dot}
      isRightIcon={isSelected}
      rightIconName={GLYPHS['checkmark-circle-fill'].char}
      righticonColor={colors.colors_green}
      handlePressListCard={onPress}
      containerStyle={cornersOf(at, count)}
      wrapperStyle={{ ...(at === count - 1 && { borderBottomWidth: 0 }), opacity: device.isCurrentDevice ? 0.5 : 1 }}
    />
  );
}

const styles = StyleSheet.create({
  none: { alignItems: 'center', gap: SPACING_8, padding: SPACING_24 },
  centred: { ...CENTRED, maxWidth: 320 },
  dot: { width: 12, height: 12, borderRadius: 6 },
});
