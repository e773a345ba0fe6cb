/*
 * Shows a running recording: the timer, a moving waveform and a button to discard it. The duration
 * comes in as a prop, while the loudness comes from a store that Level alone subscribes to, so a
 * new sample redraws the waveform and not the whole bar.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { type StoreApi, useStore } from 'zustand';
import { BarsWaveform } from '@/features/media/BarsWaveform';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { MessageComposerRecordingTimer } from './voice-controls';

type Props = { duration: number; loudness: StoreApi<number[]>; onDiscard: () => void };

/** Shows that the microphone hears something, where the note will stand once it is recorded. */
export function RecordingBar({ duration, loudness, onDiscard }: Props) {
  const { colors } = useTheme();
  // Stays 0 until the first layout has measured the room. Level isn't drawn before that, as it
  // needs the width to know how many samples fit.
  const [width, setWidth] = useState(0);
  return (
    <View style={styles.bar}>
      <MessageComposerRecordingTimer duration={duration} />
      <View style={styles.level} onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}>
        {width > 0 && <Level loudness={loudness} width={width} />}
      </View>
      <IconButton aria-label="Discard recording" hitSlop={12} onPress={onDiscard}>
        <Drawing path={marks.close} width={20} height={20} color={colors.figure_gray} />
      </IconButton>
    </View>
  );
}

const BAR = 5;

/** The newest at the right. */
function Level({ loudness, width }: Pick<Props, 'loudness'> & { width: number }) {
  const { colors } = useTheme();
  const levels = useStore(loudness);
  const count = Math.floor(width / BAR);
  // Zeros in front fill up a recording that is still short, and the slice keeps the newest
  // samples. At a width of 20 there is room for 4: levels 3 and 7 become 0, 0, 3, 7, and later
  // ones push the oldest out at the left.
  const samples = [...Array.from({ length: count }, () => 0), ...levels].slice(-count);
  return <BarsWaveform samples={samples} width={width} height={32} color={colors.colors_red} />;
}

const styles = StyleSheet.create({
  bar: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, paddingHorizontal: SPACING_16, paddingTop: SPACING_12 },
  level: { flex: 1, height: 32 },
});
