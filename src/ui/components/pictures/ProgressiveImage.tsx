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
  /** For avatars, previews and the like, which are shown without being asked for: the limit for their size is lower. */
  isSmall?: boolean;
  /** The picture is always the same, only its file may move: the last address stays on the screen until the new one is known. */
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

/** The largest pictures that are decoded, in pixels: several of them side by side must not exhaust the page's memory. */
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

/** Without the data of inline pictures and the keys of signed addresses, which don't belong in a log. */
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
        // The surrounding component names it for screen readers.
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
