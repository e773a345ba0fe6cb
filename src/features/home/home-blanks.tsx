import { useNavigation } from '@react-navigation/native';
import { StyleSheet } from 'react-native';
import { ROUTES } from '@/navigation/routes';
import { Touchable } from '@/platform/touchable';
import { Blank } from '@/ui/components/Blank';
import { QueltText, SPACING_16, SPACING_24, useTheme } from '@/ui/design';

export function FirstStep() {
  const { colors } = useTheme();
  const navigation = useNavigation();
  return (
    <Blank glyph="bubble-left-and-bubble-right" title="Say hello to someone" text="Find a friend by name and write the first message.">
      <Touchable
        activeOpacity={0.8}
        onPress={() => navigation.navigate(ROUTES.ADD_CONVERSATION_SCREEN as never)}
        style={[styles.button, { backgroundColor: colors.primary_blue }]}
      >
        <QueltText BodyEmphasized color={colors.primary_white}>
          Find a friend
        </QueltText>
      </Touchable>
    </Blank>
  );
}

export const NoHits = ({ query }: { query: string }) => (
  <Blank glyph="magnifying-glass" title="Nothing found" text={`No chat and no message matches “${query.trim()}”.`} />
);

const styles = StyleSheet.create({
  button: { marginTop: SPACING_16, paddingHorizontal: SPACING_24, minHeight: 48, borderRadius: 24, justifyContent: 'center' },
});
