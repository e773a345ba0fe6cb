/*
 * Draws the inner parts of a list row: picture, title, second line, content column and metadata
 * column. Colours come from the theme, and only the metadata column asks for the row's context.
 * The two columns share a pattern: what the caller nests can replace the built-in content, and
 * otherwise the loose props go on to a private component that draws it. Any counted child is
 * enough for the content column, while the metadata column needs an icon part among its children.
 */
import { Children, isValidElement, type ReactNode } from 'react';
import { type ColorValue, Image, type ImageProps, type StyleProp, type TextStyle, View, type ViewStyle } from 'react-native';
import { getInitials } from '@/chat/people-names';
import { GLYPHS } from '../../icons/glyphs';
import { useTheme } from '../../theme/theme-context';
import { QueltText } from '../../typography/QueltText';
import { useSwipeableListItemContext } from './row-context';

/**
 * `source` is taken out of the image props and put back as optional, because an avatar without a
 * picture is a normal case here.
 */
type AvatarProps = Omit<ImageProps, 'source' | 'style'> & {
  source?: ImageProps['source'];
  fallbackName?: string;
  size?: number;
  style?: StyleProp<ViewStyle>;
};

/**
 * The remaining image props reach only the picture; without a source they are dropped and a filled
 * circle takes its place. `style` goes to the outer view, so it spaces the avatar but leaves the
 * circle's size to `size`. A missing or empty name leaves the circle blank, while a name for which
 * getInitials gives an empty result shows "?".
 */
export function SwipeableListItemAvatar({ source, fallbackName, size = 56, style, ...others }: AvatarProps) {
  const { colors } = useTheme();
  // Half the side as radius turns the square into a circle: the default 56 gives 28. Picture and
  // fallback share these measures, so the row keeps its layout whichever is drawn.
  const circle = { width: size, height: size, borderRadius: size / 2 };
  return (
    <View style={[{ marginRight: 12.66 }, style]} aria-hidden>
      {source ? (
        <Image {...others} source={source} style={circle} />
      ) : (
        <View style={[circle, { alignItems: 'center', justifyContent: 'center', backgroundColor: colors.fill_tertiary }]}>
          {Boolean(fallbackName) && (
            <QueltText BodyEmphasized color={colors.labels_secondary}>
              {getInitials(fallbackName) || '?'}
            </QueltText>
          )}
        </View>
      )}
    </View>
  );
}

type TextProps = { children?: ReactNode; numberOfLines?: number; style?: StyleProp<TextStyle> };

/**
 * The caller's style comes last in the list, so it can override the bottom margin.
 */
export function SwipeableListItemTitle({ children, numberOfLines = 1, style }: TextProps) {
  const { colors } = useTheme();
  return (
    <QueltText BodyEmphasized numberOfLines={numberOfLines} color={colors.labels_primary} style={[{ marginBottom: 2 }, style]}>
      {children}
    </QueltText>
  );
}

export function SwipeableListItemSubTitle({ children, numberOfLines = 2, style }: TextProps) {
  const { colors } = useTheme();
  return (
    <QueltText SubheadRegular numberOfLines={numberOfLines} color={colors.figure_secondary} style={[{ flex: 1 }, style]}>
      {children}
    </QueltText>
  );
}

type ContentProps = {
  children?: ReactNode;
  name?: string;
  message?: string;
  messageIcon?: string;
  messageIconColor?: ColorValue;
  isTyping?: boolean;
  isDeleted?: boolean;
};

/**
 * Children.count gives 0 for missing children, and then title and preview are built from the
 * props. A lone `false`, as left by a condition in JSX, counts as 1 and so suppresses the built-in
 * content too.
 */
export function SwipeableListItemContent({ children, name, ...preview }: ContentProps) {
  return (
    <View style={{ flex: 1, justifyContent: 'center', marginRight: 8 }}>
      {Children.count(children) > 0 ? (
        children
      ) : (
        <>
          {Boolean(name) && <SwipeableListItemTitle>{name}</SwipeableListItemTitle>}
          <View style={{ flex: 1 }}>
            <Preview name={name} {...preview} />
          </View>
        </>
      )}
    </View>
  );
}

/**
 * The order of the checks sets the priority: deleted beats typing, and typing beats the message.
 * With both flags set the row says that the message was deleted.
 */
function Preview({ name = '', message = '', messageIcon, messageIconColor, isTyping, isDeleted }: ContentProps) {
  const { colors } = useTheme();
  if (isDeleted)
    return (
      <View style={{ flexDirection: 'row', alignItems: 'center' }}>
        <QueltText Caption1Emphasized style={{ marginRight: 2 }} aria-hidden>
          {GLYPHS.nosign.char}
        </QueltText>
        <QueltText SubheadItalic numberOfLines={1} color={colors.figure_secondary}>
          This message was deleted.
        </QueltText>
      </View>
    );
  // Only the part of the name before the first space is used: "Sales Team" gives "Sales is
  // typing...".
  if (isTyping)
    return (
      <QueltText SubheadItalic numberOfLines={1} color={colors.labels_secondary}>
        {`${name.split(' ')[0]} is typing...`}
      </QueltText>
    );
  return (
    <View style={{ flexDirection: 'row', alignItems: 'flex-start' }}>
      {Boolean(messageIcon) && (
        <QueltText SubheadEmphasized color={messageIconColor ?? colors.figure_secondary} style={{ marginRight: 2 }} aria-hidden>
          {messageIcon}
        </QueltText>
      )}
      <QueltText SubheadRegular numberOfLines={2} color={colors.figure_secondary} style={{ flex: 1 }}>
        {message}
      </QueltText>
    </View>
  );
}

/** Inside the metadata column its presence replaces the built-in marks. */
export const SwipeableListItemIcon = ({ children, style }: { children?: ReactNode; style?: StyleProp<ViewStyle> }) => (
  <View style={style}>{children}</View>
);

type MetadataProps = {
  children?: ReactNode;
  timestamp?: string;
  isPinned?: boolean;
  pinnedIcon?: string;
  isMentioned?: boolean;
  unreadCount?: number;
};

export function SwipeableListItemMetadata({ children, timestamp, ...marks }: MetadataProps) {
  // Called only for its check: it throws when the column stands outside a row, and the returned
  // value isn't needed.
  useSwipeableListItemContext();
  const { colors } = useTheme();
  // Compares component identity, so a wrapper around SwipeableListItemIcon doesn't count, nor does
  // an icon inside a fragment, since toArray doesn't open fragments. One match is enough to show
  // all the children; without a match none of them is drawn and the marks appear instead.
  const hasOwnMarks = Children.toArray(children).some((child) => isValidElement(child) && child.type === SwipeableListItemIcon);
  return (
    <View style={{ alignItems: 'flex-end', justifyContent: 'flex-start', paddingTop: 2 }}>
      {Boolean(timestamp) && (
        <QueltText FootnoteRegular color={colors.labels_secondary}>
          {timestamp}
        </QueltText>
      )}
      <View style={{ flexDirection: 'row', alignItems: 'flex-start', gap: 6, marginTop: 3 }}>
        {hasOwnMarks ? children : <Marks {...marks} />}
      </View>
    </View>
  );
}

/**
 * The count is compared with 0 rather than used as a condition by itself: `unreadCount && ...`
 * would leave a bare 0 in the view, and React Native accepts text only inside a text component. So
 * 0 and negative counts show no badge, and 3 shows "3".
 */
function Marks({ isPinned, pinnedIcon, isMentioned, unreadCount }: MetadataProps) {
  const { colors } = useTheme();
  return (
    <>
      {isPinned && (
        <QueltText FootnoteRegular role="img" aria-label="Pinned">
          {pinnedIcon}
        </QueltText>
      )}
      {isMentioned && (
        <View style={{ width: 16, height: 15, alignItems: 'center', justifyContent: 'center' }}>
          <QueltText CalloutRegular color={colors.colors_blue}>
            @
          </QueltText>
        </View>
      )}
      {typeof unreadCount === 'number' && unreadCount > 0 && (
        <View
          style={{
            height: 18,
            borderRadius: 10,
            paddingHorizontal: 6,
            alignItems: 'center',
            justifyContent: 'center',
            backgroundColor: colors.colors_blue,
          }}
        >
          <QueltText FootnoteRegular color={colors.primary_white}>
            {unreadCount}
          </QueltText>
        </View>
      )}
    </>
  );
}
