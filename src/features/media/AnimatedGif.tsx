import { Image } from 'expo-image';
import { useEffect, useState } from 'react';
import type { ImageStyle, StyleProp } from 'react-native';
import { loadable } from '@/platform/basics/settings';
import { useShownAddress } from '@/platform/media/shown-address';
import { Touchable } from '@/platform/screen/touchable';
import { MOST_POINTS } from '@/ui/components/pictures/ProgressiveImage';

const FILL = { width: '100%', height: '100%' } as const;

type Props = {
  gifUrl: string;
  previewUrl: string;
  /** seconds until it rests */
  duration?: number;
  /** told whether it was still moving */
  onPress: (isPlaying: boolean) => void;
  style?: StyleProp<ImageStyle>;
  activeOpacity?: number;
};

/** Plays for a while, then rests as a still. The first press on the still plays it again. */
export function AnimatedGif({ gifUrl, previewUrl, duration = 3, onPress, style = FILL, activeOpacity = 0.8 }: Props) {
  const [round, setRound] = useState(1);
  const [isPlaying, setPlaying] = useState(true);

  useEffect(() => {
    setPlaying(true);
    const timer = setTimeout(() => setPlaying(false), duration * 1000);
    return () => clearTimeout(timer);
  }, [gifUrl, previewUrl, duration, round]);

  const press = () => {
    if (!isPlaying) setRound(round + 1);
    onPress(isPlaying);
  };
  const shown = useShownAddress(loadable((isPlaying && gifUrl) || previewUrl || gifUrl), MOST_POINTS.small);
  return (
    <Touchable aria-label={isPlaying ? 'Open GIF' : 'Play GIF'} activeOpacity={activeOpacity} onPress={press} style={style}>
      <Image accessibilityLabel="" source={shown ? { uri: shown } : undefined} contentFit="cover" style={style} />
    </Touchable>
  );
}
