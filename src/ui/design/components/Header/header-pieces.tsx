/*
 * Draws the visible pieces of a header: prompt, picture button, back control, contact, text
 * button, large title and search field. Each gets its content and handlers through props, and
 * those that need default colours read them from the theme, so they work without a header context.
 * The press handlers are wrapped, so a missing one does nothing and a given one receives no event.
 */
import type { ReactNode } from 'react';
import { type ColorValue, Image, type ImageSourcePropType, type StyleProp, TextInput, View, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { IconComponent } from '../../icons/IconComponent';
import { useTheme } from '../../theme/theme-context';
import { QueltText } from '../../typography/QueltText';
import { SPACING_4, SPACING_6, SPACING_8, SPACING_10, SPACING_12, SPACING_16 } from '../../typography/spacing';

/** What the compound header and the one-piece header have in common. */

const circle = { width: 40, height: 40, borderRadius: 40 };
/**
 * Lets a picture take the size of the circle around it, which does the clipping.
 */
const fill = { width: '100%', height: '100%' } as const;

export function HeaderPrompt({ text }: { text?: string }) {
  const { colors } = useTheme();
  // The hook above has to run before this return, as React needs the same hooks in each render. An
  // empty text gives no line at all.
  if (!text) return null;
  return (
    <QueltText FootnoteRegular color={colors.labels_primary} style={{ textAlign: 'center' }}>
      {text}
    </QueltText>
  );
}

/**
 * Without a source an empty circle is left, which can still be pressed. `style` comes last and may
 * change the circle's size.
 */
type LeadingProps = { source?: ImageSourcePropType; style?: StyleProp<ViewStyle>; onPress?: () => void };

export const LeadingButton = ({ source, style, onPress }: LeadingProps) => (
  <Touchable aria-label="Profile" activeOpacity={0.8} onPress={() => onPress?.()} style={[circle, { overflow: 'hidden' }, style]}>
    {source && <Image source={source} resizeMode="cover" style={fill} />}
  </Touchable>
);

/**
 * `icon` is a finished node, so its colour is up to the caller; `labelColor` affects the label
 * only.
 */
type BackProps = { icon?: ReactNode; label?: string; labelColor?: ColorValue; onPress?: () => void };

export function BackControl({ icon, label, labelColor, onPress }: BackProps) {
  const { colors } = useTheme();
  // One of the three is enough. With `onPress` alone nothing is visible, but the touch target is
  // there and a screen reader calls it "Back".
  if (!icon && !label && !onPress) return null;
  return (
    <Touchable
      aria-label={label || 'Back'}
      activeOpacity={0.8}
      hitSlop={24}
      onPress={() => onPress?.()}
      style={{ flexDirection: 'row', alignItems: 'center', gap: SPACING_6 }}
    >
      {icon}
      {Boolean(label) && (
        <QueltText BodyRegular numberOfLines={1} color={labelColor ?? colors.labels_primary}>
          {label}
        </QueltText>
      )}
    </Touchable>
  );
}

/**
 * All are optional, and a missing title or subtitle leaves its text element empty.
 */
export type ContactProps = {
  contactSource?: ImageSourcePropType;
  /**
   * Stands inside the circle, on one line, when there is no picture. The text beside the circle
   * comes from `contactTitle`.
   */
  contactName?: string;
  contactTitle?: string;
  contactSubTitle?: string;
  isOnline?: boolean;
};

/**
 * `badgeColor` fills the 18 wide disc behind the 10 wide online icon, which leaves a rim of 4
 * around it. The disc lies beside the clipped circle, not in it: it sticks out by 2 on the right
 * and would be cut off there.
 */
export function HeaderContact({ badgeColor, ...contact }: ContactProps & { badgeColor: ColorValue }) {
  const { colors } = useTheme();
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: SPACING_10 }}>
      <View>
        <View style={[circle, { overflow: 'hidden', alignItems: 'center', justifyContent: 'center' }]}>
          {contact.contactSource ? (
            <Image source={contact.contactSource} resizeMode="cover" style={fill} />
          ) : (
            <QueltText numberOfLines={1}>{contact.contactName}</QueltText>
          )}
        </View>
        {contact.isOnline && (
          <View
            role="img"
            aria-label="Online"
            style={{
              position: 'absolute',
              bottom: 0,
              right: -2,
              width: 18,
              height: 18,
              borderRadius: 9,
              alignItems: 'center',
              justifyContent: 'center',
              backgroundColor: badgeColor,
            }}
          >
            <IconComponent name="online" size={10} color={colors.colors_green} />
          </View>
        )}
      </View>
      <View style={{ flexShrink: 1 }}>
        <QueltText BodyEmphasized numberOfLines={1} color={colors.labels_primary}>
          {contact.contactTitle}
        </QueltText>
        <QueltText FootnoteRegular numberOfLines={1} color={colors.labels_secondary}>
          {contact.contactSubTitle}
        </QueltText>
      </View>
    </View>
  );
}

/**
 * Without a colour the text takes the theme's primary label colour; `style` applies to the
 * touchable, not to the text.
 */
type TextButtonProps = { title?: string; color?: ColorValue; style?: StyleProp<ViewStyle>; onPress?: () => void };

/**
 * The `hitSlop` of 24 widens the area that reacts to touches without changing the layout.
 */
export function HeaderTextButton({ title, color, style, onPress }: TextButtonProps) {
  const { colors } = useTheme();
  return (
    <Touchable activeOpacity={0.8} hitSlop={24} onPress={() => onPress?.()} style={style}>
      <QueltText BodyRegular color={color ?? colors.labels_primary}>
        {title}
      </QueltText>
    </Touchable>
  );
}

/**
 * Has the heading role, so that screen readers can announce it and jump to it.
 */
export const LargeTitle = ({ title }: { title?: string }) => (
  <View style={{ alignItems: 'flex-start', width: '100%', paddingHorizontal: SPACING_16, paddingTop: 3, paddingBottom: SPACING_8 }}>
    <QueltText LargeTitle_Condensed role="heading" style={{ textAlign: 'left' }}>
      {title}
    </QueltText>
  </View>
);

/**
 * The colours come from the caller, since this piece doesn't read the theme itself.
 */
type SearchProps = {
  placeholder?: string;
  /**
   * The field gets no value from outside: it keeps its own text and only reports changes, so a
   * caller can't clear it through these props.
   */
  onChangeText?: (text: string) => void;
  backgroundColor: ColorValue;
  color: ColorValue;
  iconColor?: ColorValue;
};

/**
 * The placeholder is also the field's accessible name. `minWidth: 0` lets the input shrink below
 * its natural width in a browser, where it could otherwise push the microphone out of the row; an
 * outline width of 0 takes away the browser's focus ring. The microphone is a plain icon without a
 * press handler.
 */
export const SearchBlock = ({ placeholder = 'Search', onChangeText, backgroundColor, color, iconColor }: SearchProps) => (
  <View style={{ paddingHorizontal: SPACING_16, paddingTop: SPACING_4, paddingBottom: SPACING_12 }}>
    <View
      style={{
        flexDirection: 'row',
        alignItems: 'center',
        justifyContent: 'space-between',
        gap: 8,
        paddingHorizontal: 8,
        paddingVertical: 7,
        backgroundColor,
        borderRadius: SPACING_8,
      }}
    >
      <IconComponent name="search" color={iconColor} />
      <TextInput
        aria-label={placeholder}
        placeholder={placeholder}
        placeholderTextColor="#A1A1AA"
        onChangeText={onChangeText}
        style={{
          flex: 1,
          minWidth: 0,
          padding: 0,
          outlineStyle: 'solid',
          outlineWidth: 0,
          color,
          fontFamily: 'Sohne-Buch',
          fontSize: 16,
          lineHeight: 20,
        }}
      />
      <IconComponent name="microphone" color={iconColor} />
    </View>
  </View>
);
