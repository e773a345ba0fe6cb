import { Image, type ImageErrorEventData, type ImageProps } from 'expo-image';
import { useRef } from 'react';
import type { StyleProp, ViewProps, ViewStyle } from 'react-native';
import { log } from '@/platform/basics/log';
import { useShownAddress } from '@/platform/media/shown-address';
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from '@/platform/motion/motion';
import { formatImageAddress } from './image-address';

type Props = {
  source: { uri?: string | null };
  resizeMode?: 'cover' | 'contain' | 'stretch' | 'center';
  /** It is shown unasked, and its maker had no reason to make it large. */
  isSmall?: boolean;
  /** This place never shows another picture, only its file moves: what is seen of it stays until it is found again. */
  isSame?: boolean;
  style?: StyleProp<ViewStyle>;
  setLoading?: (isLoaded: boolean) => void;
  onError?: () => void;
  onTouchEnd?: ViewProps['onTouchEnd'];
  media?: unknown;
  thumbnailSource?: unknown;
  loading?: unknown;
};

const fits: Record<NonNullable<Props['resizeMode']>, ImageProps['contentFit']> = {
  cover: 'cover',
  contain: 'contain',
  stretch: 'fill',
  center: 'none',
};

/** So large a page can bear photos beside each other, and pictures that stand for people or for photos. */
export const MOST_POINTS = { photo: 50_000_000, small: 4096 ** 2 };

// What was on screen before is still in the image view's memory and shows at once.
const seen = new Set<string>();
const MOST_SEEN = 1000;
function remember(address: string) {
  seen.delete(address);
  seen.add(address);
  for (const oldest of seen) {
    if (seen.size <= MOST_SEEN) return;
    seen.delete(oldest);
  }
}

/** The picture itself and the keys of a signed address are nobody's business. */
const forLog = (address: string) => (address.startsWith('data:') ? 'data:' : address.replace(/[?#].*/s, ''));

/** An image that fades in once it has loaded. */
export function ProgressiveImage({ source, resizeMode, isSmall = false, isSame = false, style, setLoading, onError, onTouchEnd }: Props) {
  const given = source.uri ?? '';
  const address = formatImageAddress(given);
  const shown = useShownAddress(address, isSmall ? MOST_POINTS.small : MOST_POINTS.photo);
  const last = useRef('');
  if (shown) last.current = shown;
  const drawn = shown || (isSame && last.current);
  const opacity = useSharedValue(seen.has(address) ? 1 : 0);
  const fade = useAnimatedStyle(() => ({ opacity: opacity.get() }), [opacity]);

  const loaded = () => {
    remember(address);
    setLoading?.(true);
    if (opacity.get() < 1) opacity.set(withTiming(1, { duration: 500 }));
  };
  const failed = ({ error }: ImageErrorEventData) => {
    if (address.startsWith('file://')) {
      log.warn('ProgressiveImage: Local file load warning (likely race condition):', forLog(address));
    } else {
      log.error('ProgressiveImage load error:', forLog(error), 'URI:', forLog(given));
    }
    onError?.();
  };

  return (
    <Animated.View onTouchEnd={onTouchEnd} style={[{ width: '100%', height: '100%', overflow: 'hidden' }, style, fade]}>
      <Image
        // Whoever shows it says what it is.
        accessibilityLabel=""
        source={drawn ? { uri: drawn } : undefined}
        recyclingKey={isSame ? undefined : address}
        contentFit={resizeMode && fits[resizeMode]}
        onLoad={loaded}
        onError={failed}
        style={{ width: '100%', height: '100%' }}
      />
    </Animated.View>
  );
}
