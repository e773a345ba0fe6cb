/*
 * Hands the props of each drawing unchanged to the SVG element of the same name, so React's own
 * SVG attributes apply.
 */
import type { SVGProps } from 'react';

// The browser draws them itself.
export const Svg = (props: SVGProps<SVGSVGElement>) => <svg {...props} />;
export const Path = (props: SVGProps<SVGPathElement>) => <path {...props} />;
export const Polyline = (props: SVGProps<SVGPolylineElement>) => <polyline {...props} />;
export const Rect = (props: SVGProps<SVGRectElement>) => <rect {...props} />;
