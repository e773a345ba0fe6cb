/*
 * Draws a round check mark that is either a control of its own or a mere picture, depending on
 * whether a press handler is given. The same circle is used in both cases, so they look alike. It
 * holds no state: the mark changes only when the caller passes another `selected`.
 */
import { View } from 'react-native';
import { Polyline, Svg } from '@/platform/screen/svg';
import { Touchable } from '@/platform/screen/touchable';
import { useTheme } from '@/ui/design';

type Props = { selected: boolean; onPress?: () => void; size?: number; 'aria-label'?: string };

/** How small a target a finger still hits. */
const TOUCH = 44;

/** A round check mark. Without `onPress` it is a picture only, and the row around it takes the tap. */
export function CircleCheckbox({ selected, onPress, size = 24, 'aria-label': label }: Props) {
  const { colors } = useTheme();
  // Hidden from screen readers, because the state is told by the `aria-checked` of whatever takes
  // the press. The tick scales with the circle: at size 24 it is 13.2 wide.
  const circle = (
    <View
      aria-hidden
      style={{
        width: size,
        height: size,
        borderRadius: size / 2,
        alignItems: 'center',
        justifyContent: 'center',
        ...(selected ? { backgroundColor: colors.primary_accent_blue } : { borderWidth: 1.5, borderColor: colors.figure_tertiary }),
      }}
    >
      {selected && (
        <Svg width={size * 0.55} height={size * 0.55} viewBox="0 0 12 12">
          <Polyline
            points="2,6 5,9 10,3"
            fill="none"
            stroke={colors.primary_white}
            strokeWidth={2}
            strokeLinecap="round"
            strokeLinejoin="round"
          />
        </Svg>
      )}
    </View>
  );
  if (!onPress) return circle;
  // At size 24 the slop is (44 - 24) / 2 = 10 on each side; from size 44 on it is 0, never
  // negative.
  return (
    <Touchable
      role="checkbox"
      aria-label={label}
      aria-checked={selected}
      activeOpacity={0.7}
      hitSlop={Math.max(0, Math.floor((TOUCH - size) / 2))}
      onPress={onPress}
      style={{ minWidth: TOUCH, minHeight: TOUCH, alignItems: 'center', justifyContent: 'center' }}
    >
      {circle}
    </Touchable>
  );
}
