import { type ReactNode, useMemo, useState } from 'react';
import type { ColorValue, StyleProp, ViewStyle } from 'react-native';
import { Touchable, type TouchableProps } from '@/platform/screen/touchable';
import { useTheme } from '../../theme/theme-context';
import { Separator } from '../Separator';
import SwipeableComponent from '../SwipeableComponent';
import { SwipeableListItemContext } from './row-context';
import {
  SwipeableListItemAvatar,
  SwipeableListItemContent,
  SwipeableListItemIcon,
  SwipeableListItemMetadata,
  SwipeableListItemSubTitle,
  SwipeableListItemTitle,
} from './row-parts';
import { SwipeableListItemSelected, SwipeableListItemSelection, SwipeableListItemUnselected } from './SwipeableListItemSelection';
import {
  buildLeftSwipeActions,
  buildRightSwipeActions,
  readDeclarations,
  SwipeActions,
  SwipeLeftAction,
  SwipeLeftActions,
  SwipeRightAction,
  SwipeRightActions,
} from './swipe-actions';

type Props = Omit<TouchableProps, 'onPress' | 'onLongPress'> & {
  children?: ReactNode;
  /** The id of what the row shows. Lists that recycle rows need it: a recycled row must not come back open. */
  rowId?: string;
  containerStyle?: StyleProp<ViewStyle>;
  backgroundColor?: ColorValue;
  isSelection?: boolean;
  selected?: boolean;
  onSelectChange?: (selected: boolean) => void;
  onPress?: () => void;
  onLongPress?: () => void;
};

function Row({
  children,
  rowId,
  containerStyle,
  backgroundColor,
  isSelection = false,
  selected = false,
  onSelectChange,
  onPress,
  onLongPress,
  ...others
}: Props) {
  const { colors } = useTheme();
  const [isHeld, setHeld] = useState(false);
  const hold = () => {
    setHeld(true);
    onLongPress?.();
  };
  const { content, config, left, right } = useMemo(() => readDeclarations(children), [children]);
  const leftActions = useMemo(() => (left.length > 0 ? left : buildLeftSwipeActions(config, colors)), [left, config, colors]);
  const rightActions = useMemo(() => (right.length > 0 ? right : buildRightSwipeActions(config, colors)), [right, config, colors]);

  const row = (
    <Touchable
      activeOpacity={0.8}
      onPress={onPress}
      onLongPress={onLongPress && hold}
      onPressOut={() => setHeld(false)}
      // During a selection the control inside is the button, and the row has no role. The change waits until the finger is lifted: with
      // another role browsers get a new element, and the old one's release would never be heard.
      role={isSelection && !isHeld ? undefined : 'button'}
      style={[
        {
          flexDirection: 'row',
          alignItems: 'flex-start',
          width: '100%',
          height: 77.33,
          paddingLeft: 16,
          paddingTop: 10,
          paddingRight: 31,
          backgroundColor: backgroundColor || colors.background_primary,
        },
        containerStyle,
      ]}
      {...others}
    >
      {content}
      {/* starts below the texts, not below the picture */}
      <Separator width={0.3} style={{ position: 'absolute', left: 84, right: 0, bottom: 0.1 }} />
    </Touchable>
  );

  return (
    <SwipeableListItemContext value={{ backgroundColor, onPress, onLongPress, selected, onSelectChange, isSelection, swipeConfig: config }}>
      {/* Stays mounted during a selection. Without it the row would be mounted anew while the finger of the long press still lies on it,
          and lifting that finger would press the new row. */}
      {leftActions.length || rightActions.length ? (
        <SwipeableComponent
          rowId={rowId}
          leftSwipeEnabled={!isSelection && leftActions.length > 0}
          rightSwipeEnabled={!isSelection && rightActions.length > 0}
          leftActions={leftActions}
          rightActions={rightActions}
        >
          {row}
        </SwipeableComponent>
      ) : (
        row
      )}
    </SwipeableListItemContext>
  );
}

/** A row of a list: picture, texts, marks, and actions behind it on both sides. */
export const SwipeableListItem = Object.assign(Row, {
  Avatar: SwipeableListItemAvatar,
  Content: SwipeableListItemContent,
  Title: SwipeableListItemTitle,
  SubTitle: SwipeableListItemSubTitle,
  Metadata: SwipeableListItemMetadata,
  Icon: SwipeableListItemIcon,
  Selection: SwipeableListItemSelection,
  Selected: SwipeableListItemSelected,
  Unselected: SwipeableListItemUnselected,
  SwipeActions,
  SwipeLeftActions,
  SwipeLeftAction,
  SwipeRightActions,
  SwipeRightAction,
});
