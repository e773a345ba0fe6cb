import bold from '../../../../assets/fonts/Quelt-Bold.woff2';
import italic from '../../../../assets/fonts/Quelt-Italic.woff2';
import medium from '../../../../assets/fonts/Quelt-Medium.woff2';
import regular from '../../../../assets/fonts/Quelt-Regular.woff2';

/** The same, packed for the way over the line. */
export const faces = { bold, italic, medium, regular };
