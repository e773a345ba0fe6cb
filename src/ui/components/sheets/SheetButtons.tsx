/*
 * Draws the back and close buttons of a sheet, each only if its handler is given. They come in a
 * fragment, so they are placed within the header of the caller and take no room from its title.
 */
import { StyleSheet } from 'react-native';
import { SPACING_18, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { iconPaths, marks } from '../icons/drawings';
import { IconButton } from '../icons/IconButton';

type Props = { onBack?: () => void; onClose?: () => void };

/** They lie over the ends of a sheet's header, so that its title stands in the middle. */
export function SheetButtons({ onBack, onClose }: Props) {
  const { colors } = useTheme();
  return (
    <>
      {onBack && (
        <IconButton aria-label="Back" hitSlop={10} onPress={onBack} style={[styles.button, { left: SPACING_18 }]}>
          <Drawing path={iconPaths.backArrow} width={24} height={24} color={colors.figure_gray} />
        </IconButton>
      )}
      {onClose && (
        <IconButton aria-label="Close" hitSlop={10} onPress={onClose} style={[styles.button, { right: SPACING_18 }]}>
          <Drawing path={marks.close} width={24} height={24} color={colors.figure_gray} />
        </IconButton>
      )}
    </>
  );
}

/**
 * No `top` is set, so the height at which a button stands comes from the parent's `alignItems`;
 * the sides are set where the buttons are drawn.
 */
const styles = StyleSheet.create({ button: { position: 'absolute' } });
