/*
 * Shows a wheel of month names and one of years, and turns a tap on either into a number of months
 * to move. That number is added to the current day, and the result is held within the bounds
 * before it goes to the parent. The parent's new value then decides which entries are marked.
 */
import { useRef } from 'react';
import { ScrollView, View } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { useTheme } from '../../theme/theme-context';
import { QueltText } from '../../typography/QueltText';
import { addMonths, type Day, monthOf } from './calendar';

type Props = { value: Day; minimum: Day; maximum: Day; locale: string; onChange: (day: Day) => void };

/**
 * Each entry has exactly this height, as the scroll position is worked out from it.
 */
const ROW = 44;
/**
 * 198 in all: with the chosen row in the middle, 1.75 rows show above and below it.
 */
const HEIGHT = 4.5 * ROW;

/** Two wheels, month and year, to reach a month that is far away. */
export function MonthPicker({ value, minimum, maximum, locale, onChange }: Props) {
  const [year = 0, month = 1] = value.split('-').map(Number);
  // Intl rejects "en_US" and wants "en-US". The names are made from UTC dates, so they have to be
  // formatted in UTC too: west of Greenwich, 1 January would otherwise be named December.
  const names = new Intl.DateTimeFormat(locale.replace('_', '-'), { month: 'long', timeZone: 'UTC' });
  const firstYear = Number(minimum.slice(0, 4));
  // Both end years are included: 2022 to 2024 gives three entries.
  const years = Array.from({ length: Number(maximum.slice(0, 4)) - firstYear + 1 }, (_, at) => firstYear + at);

  // In the first and last year not every month is in range: the nearest one that is gets chosen.
  const move = (months: number) => {
    // Keeps the date where the month has it: 31 March and one month back gives 29 February in a
    // leap year.
    const to = addMonths(value, months);
    // With a minimum of 2024-02-10, choosing January 2024 gives 2024-02-10. Only months are
    // compared, so a day just outside a bound but in its month passes, and the calendar disables
    // it there.
    if (monthOf(to) < monthOf(minimum)) onChange(minimum);
    else onChange(monthOf(to) > monthOf(maximum) ? maximum : to);
  };
  return (
    <View style={{ flexDirection: 'row', justifyContent: 'center', gap: 8, height: HEIGHT, marginVertical: 16 }}>
      <Wheel
        label="Month"
        chosen={month - 1}
        entries={Array.from({ length: 12 }, (_, at) => names.format(Date.UTC(2000, at)))}
        onChoose={(at) => move(at + 1 - month)}
      />
      <Wheel label="Year" chosen={year - firstYear} entries={years.map(String)} onChoose={(at) => move((firstYear + at - year) * 12)} />
    </View>
  );
}

/**
 * `chosen` and `at` are positions in `entries`, counted from 0. The entries serve as keys, so they
 * must differ from each other.
 */
type WheelProps = { label: string; entries: string[]; chosen: number; onChoose: (at: number) => void };

function Wheel({ label, entries, chosen, onChoose }: WheelProps) {
  const { colors } = useTheme();
  // Needed to scroll the chosen row to the middle once the list has its size: for entry 5 that is
  // 5 * 44 - 77 = 143. A later choice moves the mark but doesn't scroll by itself.
  const list = useRef<ScrollView>(null);
  return (
    <ScrollView
      ref={list}
      role="radiogroup"
      aria-label={label}
      showsVerticalScrollIndicator={false}
      onLayout={() => list.current?.scrollTo({ y: chosen * ROW - (HEIGHT - ROW) / 2, animated: false })}
      style={{ maxWidth: 160 }}
    >
      {entries.map((entry, at) => (
        <Touchable
          key={entry}
          role="radio"
          aria-checked={at === chosen}
          onPress={() => onChoose(at)}
          style={{
            height: ROW,
            alignItems: 'center',
            justifyContent: 'center',
            borderRadius: 12,
            backgroundColor: at === chosen ? colors.fills_tertiary : undefined,
          }}
        >
          <QueltText
            BodyRegular={at !== chosen}
            BodyEmphasized={at === chosen}
            color={at === chosen ? colors.labels_primary : colors.labels_secondary}
          >
            {entry}
          </QueltText>
        </Touchable>
      ))}
    </ScrollView>
  );
}
