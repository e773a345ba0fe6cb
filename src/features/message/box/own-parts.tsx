import type { ComponentType } from 'react';
import { StyleSheet, View } from 'react-native';
import type { MessageType } from '@/data/schema/messages';
import { type MapPoint, mapPointOf, PlaceCard } from '@/ui/components/texts/LinkPreview';
import { QueltText, SPACING_4, useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';

const numberOf = (value: unknown) => (typeof value === 'string' ? Number.parseFloat(value) : (value as number));

/** Coordinates may come as text. Undefined without a valid latitude and longitude. */
function readPlace(record: unknown): (MapPoint & { accuracy?: number }) | undefined {
  const place = record as Record<string, unknown> | null | undefined;
  const [latitude, longitude] = [numberOf(place?.latitude), numberOf(place?.longitude)];
  if (!Number.isFinite(latitude) || !Number.isFinite(longitude)) return undefined;
  const address = typeof place?.address === 'string' ? place.address : undefined;
  return { latitude, longitude, address, accuracy: numberOf(place?.accuracy) || undefined };
}

/** The place that somebody shared. */
function MessageBoxLocationMessage() {
  const { message } = useMessageBoxContext();
  const { colors } = useTheme();
  const place = readPlace(message.locationData) ?? readPlace(mapPointOf(message.metadata));
  return (
    <View style={styles.place}>
      {place ? (
        <PlaceCard place={place} label={place.address || 'Shared Location'}>
          {place.accuracy && <QueltText Caption1Regular color={colors.figure_secondary}>{`±${Math.round(place.accuracy)}m`}</QueltText>}
        </PlaceCard>
      ) : (
        <QueltText FootnoteRegular color={colors.figure_gray}>
          📍 Location data unavailable
        </QueltText>
      )}
    </View>
  );
}

/** What a box shows of each kind beside text, attachments and links. A kind that has no words and no part here is named, as in the home list. */
export const OWN_PARTS: Record<MessageType, ComponentType | null> = {
  text: null,
  media: null,
  location: MessageBoxLocationMessage,
  unknown: null,
};

const styles = StyleSheet.create({ place: { padding: SPACING_4 } });
