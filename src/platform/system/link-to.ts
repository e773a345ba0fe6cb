import type { TextProps } from 'react-native';
import { openWebsite } from './open-website';

/** Makes a part of a text lead to a website. */
export const linkTo = (url: string): TextProps => ({ role: 'link', onPress: () => openWebsite(url) });
