/*
 * Gives `SlideUpModal` the look of an edged sheet with a line under its top row. The props are
 * handed on whole, and `look` comes after them so that nothing in them can replace it.
 */
import { View } from 'react-native';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';
import { SlideUpModal, type SlideUpProps } from './SlideUpModal';

/** The slide-up sheet of the profile and status screens. */
export function BottomModal(props: SlideUpProps) {
  const { colors: appColors } = useAppTheme();
  const { headerTitle, subtitle, isSwipeable } = props;
  // A swipeable sheet has only the subtitle in its `title`, not `headerTitle`; the others have
  // only `headerTitle`. `borderBottomWidth: 0` takes the bottom side out of the border of 1.
  return (
    <SlideUpModal
      {...props}
      look={{
        fadeIn: 1800,
        vanishes: false,
        sheet: {
          borderTopLeftRadius: 24,
          borderTopRightRadius: 24,
          borderWidth: 1,
          borderBottomWidth: 0,
          borderColor: appColors.border_primary,
          backgroundColor: appColors.fill_primary,
        },
        row: { borderBottomWidth: 1, borderColor: appColors.border_secondary },
        title: isSwipeable ? (
          <View style={{ alignItems: 'center' }}>{subtitle ? <MivraText Subhead>{subtitle}</MivraText> : null}</View>
        ) : (
          <MivraText role="heading" Title2_medium color={appColors.figure_gray}>
            {headerTitle}
          </MivraText>
        ),
      }}
    />
  );
}
