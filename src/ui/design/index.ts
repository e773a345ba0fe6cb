export { Button } from './components/Button';
export { default as CardView } from './components/CardView';
export { DateSelector } from './components/DateSelector/DateSelector';
export { Header } from './components/Header/Header';
export { default as ListCard } from './components/ListCard';
export { NavigationHeader } from './components/NavigationHeader';
export { QueltTextInput } from './components/QueltTextInput';
export { default as SwipeableComponent, type SwipeAction } from './components/SwipeableComponent';
export { SwipeableListItem } from './components/SwipeableListItem/SwipeableListItem';
export { SwitchView } from './components/SwitchView';
export { GLYPHS, type GlyphName } from './icons/glyphs';
export { IconComponent, icons } from './icons/IconComponent';
/** @public */
export { default as useThemeColors, type ThemeColorTokens } from './theme/colors';
export { ThemeContext, type ThemeContextValue, useTheme } from './theme/theme-context';
export { type FontConfig, FontProvider, useFontConfig } from './typography/font-config';
export { QueltText, type QueltTextProps } from './typography/QueltText';
export * from './typography/spacing';
