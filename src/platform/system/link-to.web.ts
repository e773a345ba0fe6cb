import type { TextProps } from 'react-native';

/** A link of the browser's own: it has the keyboard, and all that a right click offers. */
export const linkTo = (url: string) => ({ href: url, hrefAttrs: { target: '_blank', rel: 'noopener noreferrer' } }) as TextProps;
