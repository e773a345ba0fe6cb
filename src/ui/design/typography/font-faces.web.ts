import bold from '../../../../assets/fonts/Quelt-Bold.woff2';
import italic from '../../../../assets/fonts/Quelt-Italic.woff2';
import medium from '../../../../assets/fonts/Quelt-Medium.woff2';
import regular from '../../../../assets/fonts/Quelt-Regular.woff2';

/** The same fonts, compressed for the download. */
export const faces = { bold, italic, medium, regular };
