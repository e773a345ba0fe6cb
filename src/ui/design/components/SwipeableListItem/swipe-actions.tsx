/*
 * Turns two ways of describing swipe panels into the same SwipeAction records. In the first,
 * callers nest marker components in a row; these draw nothing, and readDeclarations reads their
 * props off the element tree, separating them from the visible content. In the second, callers
 * fill a configuration object, from which buildLeftSwipeActions and buildRightSwipeActions make
 * ready-styled cells. Neither path depends on the other here: the reader only hands the
 * configuration on, and combining the results is left to its caller.
 */
import { Children, isValidElement, type ReactElement, type ReactNode } from 'react';
import { type ColorValue, type StyleProp, View, type ViewStyle } from 'react-native';
import { Touchable, type TouchableProps } from '@/platform/screen/touchable';
import { GLYPHS, type GlyphName } from '../../icons/glyphs';
import type { ThemeColorTokens } from '../../theme/colors';
import { useTheme } from '../../theme/theme-context';
import { QueltText } from '../../typography/QueltText';
import type { SwipeAction } from '../SwipeableComponent';

/** The usual actions of a conversation row, for callers that don't declare their own. */
export type SwipeActionsConfig = {
  /**
   * A list with entries replaces the usual cells of its side completely; an empty one counts as
   * not given.
   */
  leftActions?: SwipeAction[];
  rightActions?: SwipeAction[];
  /**
   * Missing or empty means no read cell. "unread" labels it "Unread", and any other text labels it
   * "Read".
   */
  readStatus?: string;
  onToggleReadStatus?: () => void;
  showPinAction?: boolean;
  onTogglePin?: () => void;
  leftActionColors?: { read?: string; pin?: string };
  onMute?: () => void;
  onArchive?: () => void;
  onMore?: () => void;
  rightActionColors?: { mute?: string; archive?: string; more?: string };
};

type SwipeActionProps = Omit<TouchableProps, 'style' | 'onPress'> & {
  children?: ReactNode;
  backgroundColor?: ColorValue;
  width?: number;
  onPress?: () => void;
  style?: StyleProp<ViewStyle>;
};

/**
 * These three return null because their props are read from the elements and never from a rendered
 * result. They also serve as identity marks, so wrapping one in another component hides it from
 * readDeclarations.
 */
export const SwipeActions = (_: SwipeActionsConfig) => null;
export const SwipeLeftActions = (_: { children?: ReactNode }) => null;
export const SwipeRightActions = (_: { children?: ReactNode }) => null;

// Inside its block an action is only a declaration that the row reads; anywhere else it draws itself.
function LooseAction({ children, backgroundColor, width = 80, style, ...others }: SwipeActionProps) {
  return (
    <Touchable
      activeOpacity={0.7}
      {...others}
      style={[{ height: '100%', alignItems: 'center', justifyContent: 'center', paddingHorizontal: 8, backgroundColor, width }, style]}
    >
      {children}
    </Touchable>
  );
}

/**
 * The colour is set after the spread, so an undefined `backgroundColor` in the props can't wipe
 * out the fallback.
 */
export function SwipeLeftAction(props: SwipeActionProps) {
  const { colors } = useTheme();
  return <LooseAction {...props} backgroundColor={props.backgroundColor || colors.colors_blue} />;
}

export function SwipeRightAction(props: SwipeActionProps) {
  const { colors } = useTheme();
  return <LooseAction {...props} backgroundColor={props.backgroundColor || colors.red} />;
}

type Declared = { content: ReactNode[]; config?: SwipeActionsConfig; left: SwipeAction[]; right: SwipeAction[] };

const declaredActions = (block: ReactElement<{ children?: ReactNode }>, kind: unknown): SwipeAction[] =>
  Children.toArray(block.props.children).flatMap((child) => {
    // Anything but the expected kind is skipped, so a right action inside the left block vanishes
    // without a message.
    if (!isValidElement<SwipeActionProps>(child) || child.type !== kind) return [];
    const { children, backgroundColor, width, onPress } = child.props;
    // Only these four values survive the reading; other touchable props and `style` have an effect
    // only when the action draws itself. A width of 0 becomes 80, just like a missing one.
    return [{ comp: children, color: backgroundColor, width: width || 80, onPress }];
  });

/** Takes a row's children apart: what it shows, and what it declares for its swipe panels. */
export function readDeclarations(children: ReactNode): Declared {
  const declared: Declared = { content: [], left: [], right: [] };
  // toArray drops null and booleans and flattens nested arrays, but a fragment stays one child, so
  // markers inside it end up in the content. Repeated blocks of one side add up in their order,
  // whereas of several SwipeActions the last one wins.
  for (const child of Children.toArray(children)) {
    // Text and numbers aren't elements and have no `type` to compare, so they go straight to the
    // content.
    if (!isValidElement<{ children?: ReactNode }>(child)) declared.content.push(child);
    else if (child.type === SwipeActions) declared.config = child.props as SwipeActionsConfig;
    else if (child.type === SwipeLeftActions) declared.left.push(...declaredActions(child, SwipeLeftAction));
    else if (child.type === SwipeRightActions) declared.right.push(...declaredActions(child, SwipeRightAction));
    else declared.content.push(child);
  }
  return declared;
}

type UsualCell = { glyph: GlyphName; label: string; strong?: boolean; color: ColorValue; onPress?: () => void };

/**
 * The record's width and the view's width are both 64 and have to change together, or the cell no
 * longer fills the width it reports.
 */
const usualCell = ({ glyph, label, strong, color, onPress }: UsualCell, colors: ThemeColorTokens): SwipeAction => ({
  color,
  width: 64,
  onPress,
  comp: (
    <View style={{ width: 64, height: '100%', alignItems: 'center', justifyContent: 'center', gap: 5 }}>
      <QueltText BodyEmphasized color={colors.white} aria-hidden>
        {GLYPHS[glyph].char}
      </QueltText>
      <QueltText BodyEmphasized={strong} FootnoteRegular={!strong} color={colors.white}>
        {label}
      </QueltText>
    </View>
  ),
});

/**
 * The read cell always precedes the pin cell. Both depend on `readStatus` and `showPinAction`, not
 * on their handlers, so a cell can appear without a handler.
 */
export function buildLeftSwipeActions(config: SwipeActionsConfig | undefined, colors: ThemeColorTokens): SwipeAction[] {
  if (!config) return [];
  if (config.leftActions?.length) return config.leftActions;
  const { readStatus, onToggleReadStatus, showPinAction, onTogglePin, leftActionColors: own } = config;
  const cells: UsualCell[] = [];
  if (readStatus) {
    const label = readStatus === 'unread' ? 'Unread' : 'Read';
    cells.push({ glyph: 'checkmark-message-fill', label, color: own?.read ?? colors.colors_blue, onPress: onToggleReadStatus });
  }
  if (showPinAction) cells.push({ glyph: 'pin-fill', label: 'Pin', strong: true, color: own?.pin ?? colors.gray_3, onPress: onTogglePin });
  return cells.map((cell) => usualCell(cell, colors));
}

/**
 * Here the handler itself decides whether a cell exists: with only `onMute` and `onMore` given,
 * the panel has two cells, Mute and More, in that order.
 */
export function buildRightSwipeActions(config: SwipeActionsConfig | undefined, colors: ThemeColorTokens): SwipeAction[] {
  if (!config) return [];
  if (config.rightActions?.length) return config.rightActions;
  const { onMute, onArchive, onMore, rightActionColors: own } = config;
  const cells: UsualCell[] = [];
  if (onMute) cells.push({ glyph: 'bell-slash-fill', label: 'Mute', color: own?.mute ?? colors.red, onPress: onMute });
  if (onArchive) cells.push({ glyph: 'archive-fill', label: 'Archive', color: own?.archive ?? colors.colors_orange, onPress: onArchive });
  if (onMore) cells.push({ glyph: 'menu-vertical', label: 'More', color: own?.more ?? colors.gray_3, onPress: onMore });
  return cells.map((cell) => usualCell(cell, colors));
}
