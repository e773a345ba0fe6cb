/*
 * Dresses `SlideUpModal` as a sheet of options: all props go through unchanged, and `look` adds
 * the colours, corners, fade and title. Only the appearance is settled here; opening and closing
 * are left to `SlideUpModal`.
 */
import { View } from 'react-native';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';
import { SlideUpModal, type SlideUpProps } from './SlideUpModal';

/** The slide-up sheet of options that stays in place while it is hidden. */
export function BottomContainerModal(props: SlideUpProps) {
  const { colors: appColors } = useAppTheme();
  const { headerTitle, subtitle, isSwipeable } = props;
  // Used by both cases below. Only a swipeable sheet gets the subtitle beneath it in `title`.
  const title = (
    <MivraText role="heading" Title3 color={appColors.figure_gray}>
      {headerTitle}
    </MivraText>
  );
  return (
    <SlideUpModal
      {...props}
      look={{
        fadeIn: 150,
        vanishes: true,
        sheet: { borderTopLeftRadius: 15, borderTopRightRadius: 15, backgroundColor: appColors.fill_tertiary },
        title: isSwipeable ? (
          <View style={{ alignItems: 'center' }}>
            {title}
            {subtitle ? <MivraText Subhead>{subtitle}</MivraText> : null}
          </View>
        ) : (
          title
        ),
      }}
    />
  );
}
