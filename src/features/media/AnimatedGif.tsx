import { Image } from 'expo-image';
import { useEffect, useState } from 'react';
import type { ChatMedia } from '@/chat/chat-message';
import { useShownAddress } from '@/platform/media/shown-address';
import { Touchable } from '@/platform/screen/touchable';
import { MOST_POINTS } from '@/ui/components/pictures/ProgressiveImage';

const SECONDS = 3;
const text = (value: unknown) => (typeof value === 'string' ? value : '');

/** Plays twice, then rests as a still. The first press on the still plays it again, one on the moving picture opens it. */
export function AnimatedGif({ item, onOpen }: { item: ChatMedia; onOpen: () => void }) {
  const { previewUrl, duration } = item.metadata ?? {};
  const [round, setRound] = useState(1);
  const [isPlaying, setPlaying] = useState(true);
  const seconds = typeof duration === 'number' && duration ? duration * 2 : SECONDS;

  useEffect(() => {
    setPlaying(true);
    const timer = setTimeout(() => setPlaying(false), seconds * 1000);
    return () => clearTimeout(timer);
  }, [item.url, previewUrl, seconds, round]);

  const press = () => {
    if (isPlaying) onOpen();
    else setRound(round + 1);
  };
  const shown = useShownAddress((isPlaying && item.url) || text(previewUrl) || item.url || '', MOST_POINTS.small);
  const fill = { width: '100%', height: '100%' } as const;
  return (
    <Touchable aria-label={isPlaying ? 'Open GIF' : 'Play GIF'} activeOpacity={0.8} onPress={press} style={fill}>
      <Image accessibilityLabel="" source={shown ? { uri: shown } : undefined} contentFit="cover" style={fill} />
    </Touchable>
  );
}
