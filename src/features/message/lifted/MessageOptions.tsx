/*
 * Shows the actions for a lifted message as a scrolling card, and gives the portal the card's full
 * height beforehand. Both the height and the rows come from MessageOptionsData with the same
 * context, so they agree on the number of rows. A press starts the chosen action and then tells
 * the parent, which closes the menu.
 */
import { useEffect, useReducer } from 'react';
import { ScrollView, StyleSheet } from 'react-native';
import { ageOf, EDIT_TIME_LIMIT_MS } from '@/chat/editing';
import { Touchable } from '@/platform/screen/touchable';
import { runAction } from '@/ui/components/overlay/run-action';
import { cornersOf } from '@/ui/components/rows/CircleCard';
import { QueltText, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { MivraText } from '@/ui/design/typography/MivraText';
import { type MessageActionContext, type MessageOption, MessageOptionsData } from './message-options';

const ROW = 44;
export const OPTIONS_WIDTH = 220;

/**
 * The 2 is for the card's upper and lower border: five options need 5 * 44 + 2 = 222. Rows have a
 * fixed height, so nothing has to be measured.
 */
export const optionsHeight = (context: MessageActionContext) => MessageOptionsData(context).length * ROW + 2;

/** Renders again when the time for edits is over, so that "Edit" goes. */
function useEditLimit({ message }: MessageActionContext) {
  // The count itself is never read; raising it just forces a render.
  const [, passed] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const left = EDIT_TIME_LIMIT_MS - ageOf(message);
    // Past the limit there is nothing to wait for. Otherwise one timer runs for the time left, and
    // is cleared when the message changes or the menu goes.
    if (left <= 0) return;
    const timer = setTimeout(passed, left);
    return () => clearTimeout(timer);
  }, [message]);
}

type Props = {
  context: MessageActionContext;
  /** the most that there is room for */
  height: number;
  onChosen: () => void;
};

/** The list of what can be done with a message. */
export function MessageOptions({ context, height, onChosen }: Props) {
  const { colors } = useTheme();
  useEditLimit(context);
  // Built anew on each render, which is why the timer's render is enough to update the list. The
  // texts serve as keys, so no two options may share one.
  const options = MessageOptionsData(context);
  return (
    <ScrollView
      bounces={false}
      style={[styles.card, { maxHeight: height, backgroundColor: colors.background_control_primary, borderColor: colors.border_10 }]}
    >
      {options.map((option, at) => (
        <Touchable
          key={option.text}
          role="menuitem"
          activeOpacity={0.5}
          onPress={() => {
            // Not awaited, so the menu closes without waiting for the action to finish. The
            // closure holds the context, which therefore outlives the menu.
            void runAction({ label: option.text, onPress: () => option.action(context) });
            onChosen();
          }}
          style={[styles.row, cornersOf(at, options.length, 11), at > 0 && { borderTopWidth: 1, borderTopColor: colors.border_secondary }]}
        >
          <MivraText Callout color={colors.figure_gray} numberOfLines={1} style={styles.label}>
            {option.text}
          </MivraText>
          <Icon option={option} />
        </Touchable>
      ))}
    </ScrollView>
  );
}

function Icon({ option: { icon } }: { option: MessageOption }) {
  const { colors } = useTheme();
  // An icon is either a path to draw or a glyph set as text. Both take a width of 22, so they line
  // up at the right edge, where the label's flex pushes them.
  if ('path' in icon) return <Drawing path={icon.path} width={22} height={22} color={colors.figure_gray} />;
  return (
    <QueltText BodyEmphasized color={colors.figure_gray} style={styles.glyph}>
      {icon.glyph}
    </QueltText>
  );
}

/** Stands out from a dark conversation by its edge, from a light one by its shadow. */
export const floating = {
  borderRadius: 12,
  borderWidth: 1,
  boxShadow: '0 2px 8px rgba(0, 0, 0, 0.1), 0 8px 28px rgba(0, 0, 0, 0.14)',
} as const;

const styles = StyleSheet.create({
  card: { ...floating, overflow: 'hidden', width: OPTIONS_WIDTH },
  row: { height: ROW, flexDirection: 'row', alignItems: 'center', paddingHorizontal: 16, gap: 12 },
  label: { flex: 1 },
  glyph: { width: 22, textAlign: 'center' },
});
