/*
 * Draws the controls for one sound from a player that the caller owns and passes in. Whether it
 * plays, how far it has got, its length and its speed are all read from that player, and presses
 * go back to it through toggle and nextSpeed. The one thing kept here is the measured width of the
 * waveform's box, which the bars need before they can be drawn. formatLength stands apart from the
 * component, so that other code can write lengths in the same form.
 */
import { type ReactNode, useState } from 'react';
import { type ColorValue, StyleSheet, View } from 'react-native';
import type { useSoundPlayer } from '@/messaging/media/sound-player';
import { Touchable } from '@/platform/screen/touchable';
import { IconButton } from '@/ui/components/icons/IconButton';
import { mediaPaths } from '@/ui/components/icons/media-drawings';
import { QueltText, SPACING_8, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { BarsWaveform } from './BarsWaveform';
import { FileName } from './FileName';

/** Such as "1:05". */
export const formatLength = (seconds: number) => `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`;

type Props = {
  player: ReturnType<typeof useSoundPlayer>;
  /** what it is called, if not a voice note */
  name?: string;
  ground: ColorValue;
  /** in place of the play button */
  button?: ReactNode;
};

/** The strip with which a sound is played: the button, its shape, its length and the speed, below its name if it has one. */
export function SoundControls({ player, name, ground, button }: Props) {
  const { colors } = useTheme();
  // Zero means not measured yet. The bars need a width in numbers, so they wait until onLayout has
  // reported one, and a later change of layout draws them anew. The box has its own height of 32,
  // so the strip doesn't jump when they appear.
  const [width, setWidth] = useState(0);
  const isPlaying = player.state === 'playing';
  // A button passed in also takes the speed away, since both depend on it. Without a name the
  // label is joined as "Play " and trimmed to "Play". A length of 0, or one not known yet, leaves
  // its place blank instead of showing "0:00".
  const strip = (
    <View style={styles.strip}>
      {button || (
        <IconButton
          aria-label={[isPlaying ? 'Pause' : 'Play', name].join(' ').trim()}
          onPress={() => void player.toggle()}
          style={[styles.button, { backgroundColor: ground }]}
        >
          <Drawing path={isPlaying ? mediaPaths.pause : mediaPaths.play} width={16} height={16} color={colors.labels_primary} />
        </IconButton>
      )}
      <View style={styles.waveform} onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}>
        {width > 0 && (
          <BarsWaveform
            samples={player.waveform}
            width={width}
            height={32}
            color={colors.labels_tertiary}
            played={player.played}
            playedColor={colors.colors_blue}
          />
        )}
      </View>
      <View style={styles.end}>
        <QueltText Caption2Regular color={colors.labels_secondary}>
          {player.length ? formatLength(player.length) : ''}
        </QueltText>
        {!button && (
          <Touchable
            aria-label={`Speed ${player.speed}x`}
            hitSlop={6}
            onPress={player.nextSpeed}
            style={[styles.speed, { backgroundColor: ground }]}
          >
            <QueltText Caption2Regular color={colors.labels_primary}>
              {`${player.speed}x`}
            </QueltText>
          </Touchable>
        )}
      </View>
    </View>
  );
  if (!name) return strip;
  return (
    <View>
      <FileName SubheadEmphasized color={colors.labels_primary} name={name} />
      {strip}
    </View>
  );
}

/**
 * The waveform's height is the same 32 that BarsWaveform is given. The end column is at least as
 * wide as the speed button, 34, so the waveform keeps its width when that button is absent or the
 * length is blank.
 */
const styles = StyleSheet.create({
  strip: { flexDirection: 'row', alignItems: 'center', gap: SPACING_8, height: 41 },
  button: { width: 32, height: 32 },
  waveform: { flex: 1, height: 32 },
  end: { alignItems: 'center', gap: 2, minWidth: 34 },
  speed: { width: 34, height: 17, borderRadius: 21, alignItems: 'center', justifyContent: 'center' },
});
