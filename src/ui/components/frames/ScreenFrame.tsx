import type { ReactNode } from 'react';
import { type ColorValue, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { COLUMN } from '@/platform/screen/screen-size';
import { Touchable } from '@/platform/screen/touchable';
import { Header, QueltText, SPACING_16, SPACING_32, useTheme } from '@/ui/design';
import { BackButton } from '../headers/BackButton';
import { HeaderCenterTitle } from '../headers/HeaderCenterTitle';
import { useGoBack } from '../headers/use-go-back';

type Action = { label: string; isDisabled?: boolean; onPress: () => void };

type HeaderProps = {
  title?: string;
  subtitle?: string;
  /** the screen's main action, at the right end of the header */
  action?: Action;
  /** a word in place of the back arrow, where something is given up */
  wayBack?: string;
  /** what happens before the screen is left by its way back */
  onLeave?: () => void;
  /** in place of one screen back */
  goBack?: () => void;
  backgroundColor: ColorValue;
};

type Props = Omit<HeaderProps, 'backgroundColor'> & {
  /** A list lies on the plain ground, cards on a shaded one. */
  isList?: boolean;
  /** makes one column of sections that scrolls */
  scrolls?: boolean;
  children?: ReactNode;
};

/** What every screen but the home screen and the conversation has in common: its title, the way back, its ground. */
export function ScreenFrame({ isList = false, scrolls = false, children, ...header }: Props) {
  const { colors } = useTheme();
  const { left, right, bottom } = useSafeAreaInsets();
  const backgroundColor = isList ? colors.fill_primary : colors.background_grouped_primary;
  return (
    <View style={[styles.screen, { backgroundColor, paddingLeft: left, paddingRight: right }]}>
      <ScreenHeader {...header} backgroundColor={backgroundColor} />
      {scrolls ? (
        <ScrollView
          keyboardShouldPersistTaps="handled"
          showsVerticalScrollIndicator={false}
          contentContainerStyle={[styles.sections, { paddingBottom: SPACING_16 + bottom }]}
        >
          {children}
        </ScrollView>
      ) : (
        children
      )}
    </View>
  );
}

export function ScreenHeader({ title, subtitle, action, wayBack, onLeave, goBack, backgroundColor }: HeaderProps) {
  const { top } = useSafeAreaInsets();
  const oneBack = useGoBack();
  const leave = () => {
    onLeave?.();
    (goBack ?? oneBack)();
  };
  return (
    <Header statusBarValue={top} style={{ backgroundColor }}>
      <Header.Row rowStyle={styles.row}>
        <Header.Left>{wayBack ? <HeaderButton label={wayBack} onPress={leave} /> : <BackButton onPress={leave} />}</Header.Left>
        {title !== undefined && <HeaderCenterTitle title={title} subtitle={subtitle} />}
        <Header.Right>{action && <HeaderButton {...action} />}</Header.Right>
      </Header.Row>
    </Header>
  );
}

function HeaderButton({ label, isDisabled = false, onPress }: Action) {
  const { colors } = useTheme();
  return (
    <Touchable activeOpacity={0.8} hitSlop={12} disabled={isDisabled} onPress={onPress} style={isDisabled && styles.off}>
      <QueltText BodyEmphasized color={colors.primary_accent_blue}>
        {label}
      </QueltText>
    </Touchable>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  // As high as the headers of the home screen and of a conversation, which stand beside it in a wide window.
  row: { minHeight: 56 },
  off: { opacity: 0.5 },
  sections: { flexGrow: 1, ...COLUMN, padding: SPACING_16, gap: SPACING_32 },
});
