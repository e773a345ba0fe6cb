import { createContext, type ReactNode, useContext } from 'react';

/** The family name of each face. */
export type FontConfig = {
  regular: string;
  medium: string;
  bold: string;
  regularItalic: string;
  SemiCondensedExtraBold?: string;
};

/** @public The name under which a family's faces are loaded is its own on every platform. */
export const getFontFamily = (name: string) => name;

const FontMap = createContext<FontConfig | undefined>(undefined);

export function FontProvider({ fonts, children }: { fonts: FontConfig; children?: ReactNode }) {
  return <FontMap value={fonts}>{children}</FontMap>;
}

export function useFontConfig(): FontConfig {
  const fonts = useContext(FontMap);
  if (!fonts) throw new Error('useFontConfig must be used inside FontProvider');
  return fonts;
}
