import type { ColorValue } from 'react-native';
import { useTheme } from '../theme/theme-context';
import { Drawing } from './Drawing';
import { adjustmentDrawings, plainDrawings, selectionDrawings } from './drawings';

type Adjustment = keyof typeof adjustmentDrawings;
type IconName = keyof typeof plainDrawings | Adjustment | `inActive${Capitalize<Adjustment>}` | keyof typeof selectionDrawings;

const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

const CHOSEN = 'rgba(0, 131, 245, 1)';
const OTHER = 'rgba(142, 144, 147, 1)';

/** Drawings that come in one size and colour, whatever the caller says. */
const fixedDrawings = new Map<string, { path: string; size: number; color: string }>([
  ...Object.entries(adjustmentDrawings).flatMap(([name, [chosen, other]]): [string, { path: string; size: number; color: string }][] => [
    [name, { path: chosen, size: 24, color: CHOSEN }],
    [`inActive${capitalised(name)}`, { path: other, size: 24, color: OTHER }],
  ]),
  ['unselected', { path: selectionDrawings.unselected, size: 22, color: OTHER }],
  ['selected', { path: selectionDrawings.selected, size: 22, color: CHOSEN }],
]);

/** The names under which `IconComponent` draws. */
export const icons = Object.fromEntries([...Object.keys(plainDrawings), ...fixedDrawings.keys()].map((name) => [name, name])) as {
  [name in IconName]: name;
};

// This one is drawn narrow, so it fills a narrow box.
const viewBoxes: Record<string, string> = { back: '66 28 108 200' };

type Props = { name?: string; size?: number; width?: number; height?: number; color?: ColorValue };

/** Draws one of the kit's icons; a name without a drawing gives nothing. */
export function IconComponent({ name = '', size, width, height, color }: Props) {
  const { colors } = useTheme();
  const fixed = fixedDrawings.get(name);
  if (fixed) return <Drawing path={fixed.path} width={fixed.size} height={fixed.size} color={fixed.color} />;
  if (!Object.hasOwn(plainDrawings, name)) return null;
  return (
    <Drawing
      path={plainDrawings[name as keyof typeof plainDrawings]}
      width={width || size || 24}
      height={height || size || 24}
      color={color || colors.labels_primary}
      viewBox={viewBoxes[name]}
    />
  );
}
