import type { ReactNode } from 'react';
import { fewMarks } from '@/platform/basics/few-marks';

/** Characters a line; far more than fit. */
const LONGEST_LINE = 600;

/** Limits a text that others wrote to what can be drawn quickly: its length, and how many combining marks it piles up. */
export function drawable(children: ReactNode, numberOfLines?: number): ReactNode {
  if (Array.isArray(children)) return children.some(isLong) ? children.map((child) => drawable(child, numberOfLines)) : children;
  if (typeof children !== 'string' || !isLong(children)) return children;
  return fewMarks(numberOfLines ? children.slice(0, numberOfLines * LONGEST_LINE) : children);
}

/** Short texts, which most are, need no check. */
const isLong = (child: unknown) => typeof child === 'string' && child.length > 40;
