import { type Ref, useEffect, useImperativeHandle, useRef, useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useMentionSearchQuery } from '@/api/queries/mention-search';
import type { MentionCandidate } from '@/data/people/mention-candidates';
import { Touchable } from '@/platform/screen/touchable';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { QueltText, SPACING_4, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';

export type MentionSuggestionsHandle = {
  /** Walks through the list, or picks from it. True when the key was for the list. */
  press(key: string): boolean;
};

type Props = {
  /** the letters after the "@" */
  keyword: string;
  conversationId: string;
  onPick: (user: MentionCandidate) => void;
  onDismiss: () => void;
  ref?: Ref<MentionSuggestionsHandle>;
};

const ROW = 56;
const MOST = 10;
/** React Native has no name for it. */
const LISTBOX = { role: 'listbox' } as object;
const NOBODY: MentionCandidate[] = [];

/** The people of the conversation whose names begin so. It lies over what is above the composer. */
export function MentionSuggestions({ keyword, conversationId, onPick, onDismiss, ref }: Props) {
  const { colors } = useTheme();
  const found = useMentionSearchQuery(keyword, conversationId, MOST).data ?? NOBODY;
  const [chosen, setChosen] = useState(0);
  const list = useRef<ScrollView>(null);
  useEffect(() => setChosen(0), [found]);

  const move = (by: number) => {
    const next = (chosen + by + found.length) % found.length;
    setChosen(next);
    list.current?.scrollTo({ y: ROW * (next - 1), animated: false });
  };
  useImperativeHandle(ref, () => ({
    press(key) {
      const user = found[chosen];
      if (!user) return false;
      if (key === 'ArrowDown') move(1);
      else if (key === 'ArrowUp') move(-1);
      else if (key === 'Enter' || key === 'Tab') onPick(user);
      else if (key === 'Escape') onDismiss();
      else return false;
      return true;
    },
  }));

  if (!found.length) return null;
  return (
    <View style={styles.place}>
      <ScrollView
        ref={list}
        {...LISTBOX}
        aria-label="Mention"
        bounces={false}
        keyboardShouldPersistTaps="always"
        style={[styles.list, { backgroundColor: colors.fill_primary, borderColor: colors.border_secondary }]}
      >
        {found.map((user, at) => (
          <Touchable
            key={user.id}
            role="option"
            aria-label={user.alias}
            aria-selected={at === chosen}
            activeOpacity={0.8}
            onPress={() => onPick(user)}
            style={[styles.row, at === chosen && { backgroundColor: colors.fill_tertiary }]}
          >
            <NameAvatar name={user.alias} picture={user.avatar} size={36} />
            <View style={styles.names}>
              <QueltText BodyRegular numberOfLines={1} color={colors.figure_gray}>
                {user.alias}
              </QueltText>
              <QueltText Caption1Regular numberOfLines={1} color={colors.figure_secondary}>
                {user.fullname}
              </QueltText>
            </View>
          </Touchable>
        ))}
      </ScrollView>
    </View>
  );
}

const styles = StyleSheet.create({
  place: { position: 'absolute', left: SPACING_8, right: SPACING_8, bottom: '100%', marginBottom: SPACING_4, zIndex: 10 },
  list: { maxHeight: 200, borderRadius: 12, borderWidth: StyleSheet.hairlineWidth },
  row: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, height: ROW, paddingHorizontal: SPACING_16 },
  names: { flex: 1, minWidth: 0 },
});
