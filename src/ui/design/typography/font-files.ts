import bold from '../../../../assets/fonts/Quelt-Bold.ttf';
import italic from '../../../../assets/fonts/Quelt-Italic.ttf';
import medium from '../../../../assets/fonts/Quelt-Medium.ttf';
import regular from '../../../../assets/fonts/Quelt-Regular.ttf';

/** What the root loads before it shows a text: every family name that the interface uses, with its file. */
export const fontFiles = {
  'Quelt-Regular': regular,
  'Quelt-Medium': medium,
  'Quelt-Bold': bold,
  'Quelt-Italic': italic,
  Quelt: regular,
  'QueltText-Regular': regular,
  'Sohne-Buch': regular,
};
