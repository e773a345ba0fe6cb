/*
 * Draws the card for a link and opens its target when pressed. LinkPreview chooses by status first
 * and metadata second: a pulsing skeleton while the link is pending, nothing for a status it
 * doesn't know, then a place card if the metadata holds a place, or else title and description.
 * PlaceCard can also be used by itself with a point and a label. It falls back to a line of text
 * when there is no map picture or the picture fails to load.
 */
import { Image } from 'expo-image';
import { useEffect, useState } from 'react';
import { type ImageStyle, StyleSheet, View } from 'react-native';
import { LocationService } from '@/messaging/places/location-service';
import Animated, { Easing, useAnimatedStyle, useReducedMotion, useSharedValue, withRepeat, withTiming } from '@/platform/motion/motion';
import { Touchable } from '@/platform/screen/touchable';
import { openWebsite } from '@/platform/system/open-website';
import { QueltText, SPACING_4, SPACING_8, SPACING_12, useTheme } from '@/ui/design';

export type MapPoint = { latitude: number; longitude: number; address?: string | null };
export type ShownLink = {
  url: string;
  title?: string | null;
  description?: string | null;
  siteName?: string | null;
  status?: string | null;
  metadata?: unknown;
};

/**
 * The height is also that of the map's box in the styles, so the picture asked for and its frame
 * change together.
 */
const SIZE = { width: 300, height: 150, zoom: 15 };

/**
 * Gives undefined for metadata that is null, missing or without `locationData`. The cast checks
 * nothing: whoever fills the metadata must give both coordinates as numbers, since PlaceCard calls
 * `toFixed` on them.
 */
export const mapPointOf = (metadata: unknown) => (metadata as { locationData?: MapPoint } | null | undefined)?.locationData;

/** What a link leads to: a page in its own words, or a place on a map. */
export function LinkPreview({ link }: { link: ShownLink }) {
  const { colors } = useTheme();
  const place = mapPointOf(link.metadata);
  // Comes before the look at `place`, so a place too shows the skeleton until its status changes.
  if (link.status === 'pending') return <LinkPreviewSkeleton />;
  // A missing status ends here as well, and the link then has no card.
  if (link.status !== 'extracted' && link.status !== 'loaded') return null;
  // With `||` an empty address or title is passed over like a missing one, so the label is never
  // empty.
  if (place)
    return (
      <PlaceCard place={place} label={place.address || link.title || 'Shared Location'}>
        <QueltText Caption2Regular color={colors.figure_secondary}>
          {link.siteName || 'Maps'}
        </QueltText>
      </PlaceCard>
    );
  // An empty title gives way to the address of the page. `Boolean` keeps an empty description from
  // being left as a bare string in the card, where React Native allows text only inside a text
  // element.
  return (
    <Touchable
      role="link"
      activeOpacity={0.8}
      onPress={() => openWebsite(link.url)}
      style={[styles.card, styles.words, { backgroundColor: colors.overlay_attachment }]}
    >
      <QueltText SubheadEmphasized numberOfLines={2} color={colors.figure_gray}>
        {link.title || link.url}
      </QueltText>
      {Boolean(link.description) && (
        <QueltText FootnoteRegular numberOfLines={3} color={colors.figure_gray}>
          {link.description}
        </QueltText>
      )}
    </Touchable>
  );
}

/** A place on a map, which opens in the person's own app for maps. The children stand below its coordinates. */
export function PlaceCard({ place, label, children }: { place: MapPoint; label: string; children?: React.ReactNode }) {
  const { colors } = useTheme();
  // The coordinates are written with six decimals, so 52.5 is shown as 52.500000.
  const { latitude, longitude, address } = place;
  const picture = LocationService.generateStaticMapUrl(latitude, longitude, SIZE);
  // Keeps the picture that failed, not a mere flag: when the place changes, the new picture
  // differs from it and is tried without any reset.
  const [failed, setFailed] = useState<string>();
  return (
    <Touchable
      role="link"
      aria-label={`${label}: open in maps`}
      activeOpacity={0.8}
      onPress={() => void LocationService.openInMaps(latitude, longitude, label)}
      style={[styles.card, { backgroundColor: colors.overlay_attachment }]}
    >
      <View style={[styles.map, { backgroundColor: colors.fill_tertiary }]}>
        {picture && picture !== failed ? (
          <Image source={{ uri: picture }} contentFit="cover" onError={() => setFailed(picture)} style={styles.fill as ImageStyle} />
        ) : (
          <QueltText FootnoteRegular color={colors.figure_secondary}>
            📍 Map Preview
          </QueltText>
        )}
      </View>
      <View style={styles.words}>
        {Boolean(address) && (
          <QueltText SubheadEmphasized numberOfLines={2} color={colors.figure_gray}>
            {address}
          </QueltText>
        )}
        <QueltText Caption1Regular color={colors.figure_gray} style={styles.numbers}>
          {`${latitude.toFixed(6)}, ${longitude.toFixed(6)}`}
        </QueltText>
        {children}
      </View>
    </Touchable>
  );
}

function LinkPreviewSkeleton() {
  const { colors } = useTheme();
  const isStill = useReducedMotion();
  const opacity = useSharedValue(0.3);
  useEffect(() => {
    // Swings between 0.3 and 0.7 without end: -1 repeats forever and `true` runs every second pass
    // backwards, so a full swing takes 1600 ms. With reduced motion at the start the bars stay at
    // 0.3.
    if (!isStill) opacity.set(withRepeat(withTiming(0.7, { duration: 800, easing: Easing.inOut(Easing.ease) }), -1, true));
  }, [opacity, isStill]);
  const pulse = useAnimatedStyle(() => ({ opacity: opacity.get() }), [opacity]);
  // The first bar is 16 high, like a title, and the other two 12. Their widths double as keys and
  // so must differ from each other.
  return (
    <View role="progressbar" aria-label="Loading preview" style={[styles.card, { backgroundColor: colors.overlay_attachment }]}>
      <Animated.View style={[styles.words, styles.bars, pulse]}>
        {(['70%', '100%', '50%'] as const).map((width, at) => (
          <View key={width} style={{ width, height: at ? 12 : 16, borderRadius: 4, backgroundColor: colors.border_secondary }} />
        ))}
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  // Stretches to the width of the text above it, but is never narrower than this.
  card: { minWidth: 200, borderRadius: 12, overflow: 'hidden' },
  words: { gap: SPACING_4, paddingVertical: SPACING_8, paddingHorizontal: SPACING_12 },
  bars: { gap: SPACING_8 },
  map: { height: SIZE.height, alignItems: 'center', justifyContent: 'center' },
  fill: { width: '100%', height: '100%' },
  numbers: { fontFamily: 'monospace' },
});
