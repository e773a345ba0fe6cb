/** Drawings made of shapes. */
export { default as Svg, Path, Polyline, Rect } from 'react-native-svg';
