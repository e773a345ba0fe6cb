import { createContext, type ReactNode, useContext } from 'react';

/** The family name of each face. */
export type FontConfig = {
  regular: string;
  medium: string;
  bold: string;
  regularItalic: string;
  SemiCondensedExtraBold?: string;
};

const FontMap = createContext<FontConfig | undefined>(undefined);

export function FontProvider({ fonts, children }: { fonts: FontConfig; children?: ReactNode }) {
  return <FontMap value={fonts}>{children}</FontMap>;
}

export function useFontConfig(): FontConfig {
  const fonts = useContext(FontMap);
  if (!fonts) throw new Error('useFontConfig must be used inside FontProvider');
  return fonts;
}
