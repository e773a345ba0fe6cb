/*
 * Gathers the four TrueType files under short names, from which the family map is built.
 */
import bold from '../../../../assets/fonts/Quelt-Bold.ttf';
import italic from '../../../../assets/fonts/Quelt-Italic.ttf';
import medium from '../../../../assets/fonts/Quelt-Medium.ttf';
import regular from '../../../../assets/fonts/Quelt-Regular.ttf';

export const faces = { bold, italic, medium, regular };
