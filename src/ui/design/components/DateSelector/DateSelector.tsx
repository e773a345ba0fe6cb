/*
 * Lets the user choose a day from a month's calendar, with arrows for the next month and a picker
 * for distant ones. Dates from outside become day strings at once, and all comparisons below work
 * on those strings. The shown month is state of its own, while the selected day belongs to the
 * parent: a tap only reports midnight UTC of the day, and the mark moves when the parent passes it
 * back.
 */
import { useState } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { GLYPHS } from '../../icons/glyphs';
import { useTheme } from '../../theme/theme-context';
import { QueltText } from '../../typography/QueltText';
import CardView from '../CardView';
import { addMonths, formatDay, localDay, monthOf, utcDay } from './calendar';
import { MonthPicker } from './MonthPicker';
import { MonthView } from './MonthView';

type Props = {
  /** Read in UTC, as `onDateChange` gives it. */
  selectedDate?: Date;
  /** Called with midnight UTC of the chosen day. */
  onDateChange: (date: Date) => void;
  /**
   * Both bounds are read in local time, unlike `selectedDate`, and both days themselves can be
   * chosen.
   */
  minimumDate?: Date;
  maximumDate?: Date;
  showHeader?: boolean;
  /**
   * Replaces the formatted month in the header, which then no longer tells which month is shown.
   */
  headerTitle?: string;
  /** of YYYY, MMMM, MM and DD */
  dateFormat?: string;
  /**
   * Reaches the month names of the picker only; the header and the day labels are in English.
   */
  locale?: string;
  cardViewStyle?: StyleProp<ViewStyle>;
};

export function DateSelector({
  selectedDate,
  onDateChange,
  minimumDate,
  maximumDate,
  showHeader = true,
  headerTitle,
  dateFormat = 'MMMM YYYY',
  locale = 'en_US',
  cardViewStyle = { paddingVertical: 8, paddingHorizontal: 16 },
}: Props) {
  const { colors } = useTheme();
  // Taken anew on each render, so the default maximum moves on at midnight with the next render.
  const today = localDay(new Date());
  // Without a minimum the range goes back 1200 months, which is 100 years.
  const minimum = minimumDate ? localDay(minimumDate) : addMonths(today, -1200);
  const maximum = maximumDate ? localDay(maximumDate) : today;
  const selected = selectedDate && utcDay(selectedDate);
  const [isPicking, setPicking] = useState(false);
  const [shown, setShown] = useState(selected ?? today);
  // The selection that `shown` was last set for. Being a string, it compares by value: a parent
  // that creates an equal Date on every render doesn't throw the user back from the month they
  // have moved to.
  const [followed, setFollowed] = useState(selected);
  // State set while rendering makes React render again before it paints, so the old month never
  // flashes up. `setFollowed` has to be part of it, or the condition would hold forever.
  if (followed !== selected) {
    setFollowed(selected);
    setShown(selected ?? today);
  }

  // Builds one arrow button; `months` is -1 or 1 and its sign decides which bound counts.
  const step = (name: string, glyph: 'chevron-left-strong' | 'chevron-right-strong', months: number) => {
    const to = addMonths(shown, months);
    // Whole months are compared, not days. With a minimum of 10 February, a step from 5 March
    // leads to 5 February: too early as a day, but its month still has days to offer.
    const isOffered = months < 0 ? monthOf(to) >= monthOf(minimum) : monthOf(to) <= monthOf(maximum);
    return (
      <Touchable
        aria-label={name}
        disabled={isPicking || !isOffered}
        onPress={() => setShown(to)}
        style={{ minWidth: 44, minHeight: 44, alignItems: 'center', justifyContent: 'center', opacity: isOffered ? 1 : 0.3 }}
      >
        <QueltText BodyEmphasized color={colors.blue}>
          {GLYPHS[glyph].char}
        </QueltText>
      </Touchable>
    );
  };

  return (
    <CardView cardViewStyle={cardViewStyle}>
      {showHeader && (
        <View style={{ flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', paddingVertical: 12 }}>
          <Touchable
            aria-label="Toggle month picker"
            aria-expanded={isPicking}
            hitSlop={{ top: 12, bottom: 12 }}
            onPress={() => setPicking(!isPicking)}
            style={{ flex: 1, flexDirection: 'row', alignItems: 'center', gap: 4 }}
          >
            <QueltText BodyEmphasized numberOfLines={1} color={colors.text_primary}>
              {headerTitle || formatDay(shown, dateFormat)}
            </QueltText>
            <QueltText FootnoteEmphasized color={colors.blue}>
              {GLYPHS[isPicking ? 'chevron-down-strong' : 'chevron-right-strong'].char}
            </QueltText>
          </Touchable>
          <View style={{ flexDirection: 'row', gap: 28, opacity: isPicking ? 0 : 1 }} aria-hidden={isPicking}>
            {step('Previous month', 'chevron-left-strong', -1)}
            {step('Next month', 'chevron-right-strong', 1)}
          </View>
        </View>
      )}
      {isPicking ? (
        <MonthPicker value={shown} minimum={minimum} maximum={maximum} locale={locale} onChange={setShown} />
      ) : (
        <MonthView
          key={monthOf(shown)}
          month={monthOf(shown)}
          selected={selected}
          minimum={minimum}
          maximum={maximum}
          onPick={(day) => onDateChange(new Date(day))}
        />
      )}
    </CardView>
  );
}
