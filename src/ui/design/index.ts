export { GLYPHS, type GlyphName } from './icons/glyphs';
export { default as useThemeColors, type ThemeColorTokens } from './theme/colors';
export { ThemeContext, type ThemeContextValue, useTheme } from './theme/theme-context';
export { type FontConfig, FontProvider, useFontConfig } from './typography/font-config';
export { QueltText } from './typography/QueltText';
export * from './typography/spacing';
