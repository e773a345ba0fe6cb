/*
 * Lays out a whole screen with a header and puts the children beneath it, with one background
 * colour for both. The button at the right of the header appears only when an `action` is given.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { HeaderComponent as Header } from '@/ui/components/headers/HeaderComponent';
import { QueltText, useTheme } from '@/ui/design';

/**
 * Leaving `isDisabled` out gives a button that can be pressed. When it is true, presses are
 * blocked and the label takes a different colour.
 */
type Action = { label: string; isDisabled?: boolean; onPress: () => void };

/** A screen about a conversation: its title, the way back, and one thing to do. */
export function InfoFrame({ title, action, children }: { title: string; action?: Action; children: ReactNode }) {
  const { colors } = useTheme();
  return (
    <View style={[styles.screen, { backgroundColor: colors.background_grouped_primary }]}>
      <Header backgroundColor={colors.background_grouped_primary}>
        <Header.Left>
          <Header.BackButton />
        </Header.Left>
        <Header.Center>
          <Header.Title>{title}</Header.Title>
        </Header.Center>
        <Header.Right>
          {action && (
            <Touchable hitSlop={10} disabled={action.isDisabled} onPress={action.onPress}>
              <QueltText BodyEmphasized color={action.isDisabled ? colors.labels_tertiary : colors.primary_accent_blue}>
                {action.label}
              </QueltText>
            </Touchable>
          )}
        </Header.Right>
      </Header>
      {children}
    </View>
  );
}

/**
 * Fills the height that the parent gives, so that a scrolling child has a bound to scroll within.
 */
const styles = StyleSheet.create({ screen: { flex: 1 } });
