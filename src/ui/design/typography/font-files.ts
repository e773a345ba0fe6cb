import { faces } from './font-faces';

const { bold, italic, medium, regular } = faces;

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
