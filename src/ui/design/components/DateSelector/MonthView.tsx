/*
 * Lays out one month as rows of seven cells under the weekday names and reports the day that is
 * tapped. It keeps no state: the selected day and the bounds come in as day strings, and the
 * month's weeks come from `weeksOf`.
 */
import { Text, View } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { useTheme } from '../../theme/theme-context';
import { type Day, formatDay, type Month, weeksOf } from './calendar';

/**
 * `onPick` gets a day string; turning it into a Date is left to the parent.
 */
type Props = { month: Month; selected?: Day; minimum: Day; maximum: Day; onPick: (day: Day) => void };

/**
 * Half of it is the radius that makes the selected day's mark a circle.
 */
const SIZE = 44;
/**
 * In the order of `weeksOf`, which starts its weeks on Sunday. The names also serve as keys for
 * the empty cells.
 */
const WEEKDAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];
const face = { fontFamily: 'Quelt', fontWeight: '400' } as const;
/**
 * Shared by the names and the days, so that the columns line up.
 */
const week = { flexDirection: 'row', justifyContent: 'space-around' } as const;
const cell = { width: SIZE, height: SIZE, alignItems: 'center', justifyContent: 'center' } as const;

/** The days of one month, to choose one from. */
export function MonthView({ month, selected, minimum, maximum, onPick }: Props) {
  const { colors } = useTheme();
  return (
    <View style={{ backgroundColor: colors.background_grouped_secondary }}>
      <View style={week} aria-hidden>
        {WEEKDAYS.map((name) => (
          <View key={name} style={[cell, { height: 32 }]}>
            <Text style={{ ...face, fontSize: 13, color: colors.labels_tertiary }}>{name}</Text>
          </View>
        ))}
      </View>
      {weeksOf(month).map((days) => (
        <View key={days.find(Boolean)} style={week}>
          {days.map((day, at) => {
            // An empty cell keeps its width, or the days beside it would slide into the wrong
            // weekday's column.
            if (!day) return <View key={WEEKDAYS[at]} style={cell} />;
            const isSelected = day === selected;
            // Day strings have a fixed length with the year first, so comparing text compares
            // dates. Both bounds are included.
            const isOffered = day >= minimum && day <= maximum;
            // A selected day outside the bounds keeps its blue mark, though it can't be tapped.
            const color = isSelected ? colors.blue : isOffered ? colors.labels_primary : colors.labels_secondary;
            return (
              <Touchable
                key={day}
                aria-label={formatDay(day, 'D MMMM YYYY')}
                aria-pressed={isSelected}
                accessibilityState={{ selected: isSelected }}
                disabled={!isOffered}
                onPress={() => onPick(day)}
                style={[cell, isSelected && { borderRadius: SIZE / 2, backgroundColor: colors.blue_50 }]}
              >
                <Text style={{ ...face, fontSize: 16, color }}>{Number(day.slice(8))}</Text>
              </Touchable>
            );
          })}
        </View>
      ))}
    </View>
  );
}
