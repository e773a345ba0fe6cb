import { View } from 'react-native';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';
import { type SlideUpProps, SlideUpSheet } from './SlideUpSheet';

/** The slide-up sheet of options that stays in place while it is hidden. */
export function BottomContainerModal(props: SlideUpProps) {
  const { colors } = useAppTheme();
  const { headerTitle, subtitle, isSwipeable } = props;
  const fill = { backgroundColor: colors.fill_tertiary };
  const top = { borderTopLeftRadius: 15, borderTopRightRadius: 15, ...fill };
  return (
    <SlideUpSheet
      {...props}
      look={{
        fadeIn: 150,
        fallBack: 150,
        vanishes: true,
        sheet: top,
        head: top,
        row: fill,
        title: isSwipeable ? (
          <View style={{ alignItems: 'center' }}>
            <MivraText role="heading" Title3>
              {headerTitle}
            </MivraText>
            {subtitle ? <MivraText Subhead>{subtitle}</MivraText> : null}
          </View>
        ) : (
          <MivraText role="heading" Title3>
            {headerTitle}
          </MivraText>
        ),
      }}
    />
  );
}
