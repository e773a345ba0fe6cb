/*
 * Draws a round picture with initials as the fallback. A path on the media server takes precedence
 * over `source` and is turned into an address for the given size. When loading fails, the picture
 * that failed is remembered and the initials take its place until a different one is given.
 */
import { memo, useState } from 'react';
import { type ColorValue, Image, type ImageSourcePropType, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { QueltText, useTheme } from '@/ui/design';
import { avatarAddress } from './image-address';
import { ProgressiveImage } from './ProgressiveImage';

type Props = {
  /** The picture's path on the media server. */
  profilePicture?: string | null;
  source?: ImageSourcePropType;
  initial?: string;
  size?: number;
  backgroundColor?: ColorValue;
  textColor?: ColorValue;
  isBorderless?: boolean;
  contentStyle?: StyleProp<ViewStyle>;
};

/**
 * A number, as `require` gives for a bundled picture, and an array both count as a picture. Only a
 * missing source or an object without a usable `uri` is empty.
 */
const isEmpty = (source: ImageSourcePropType | undefined) =>
  !source || (typeof source === 'object' && !Array.isArray(source) && !('uri' in source && source.uri));

/** A person or a conversation as a circle: the picture, or the initials while there is none to show. */
export const Avatar = memo(function Avatar({ profilePicture, source, initial = '', size = 50, ...look }: Props) {
  const { colors } = useTheme();
  // Null and an empty path both give undefined, so `source` gets its turn.
  const address = profilePicture ? avatarAddress(profilePicture, size) : undefined;
  // Holds the failed address or source itself, not a flag, so a new picture is tried without any
  // reset. Sources that are objects are compared by identity.
  const [failed, setFailed] = useState<unknown>();
  const picture = address ?? source;

  return (
    <View
      aria-hidden
      style={[
        styles.circle,
        { width: size, height: size, borderRadius: size / 2 },
        { borderWidth: look.isBorderless ? 0 : 1, borderColor: colors.border_secondary, backgroundColor: look.backgroundColor },
        look.contentStyle,
      ]}
    >
      {picture === failed || (!address && isEmpty(source)) ? (
        <QueltText
          HeadlineRegular
          numberOfLines={1}
          color={look.textColor ?? colors.figure_gray}
          style={size > 64 && { fontSize: size / 3, lineHeight: size / 2.4 }}
        >
          {initial}
        </QueltText>
      ) : address ? (
        <ProgressiveImage
          source={{ uri: address }}
          resizeMode="cover"
          isSmall
          style={{ width: size, height: size }}
          onError={() => setFailed(address)}
        />
      ) : (
        <Image source={source} resizeMode="cover" style={{ width: size, height: size }} onError={() => setFailed(source)} />
      )}
    </View>
  );
});

const styles = StyleSheet.create({ circle: { alignItems: 'center', justifyContent: 'center', overflow: 'hidden', zIndex: 10 } });
