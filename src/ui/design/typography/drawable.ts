import type { ReactNode } from 'react';
import { fewMarks } from '@/platform/basics/few-marks';

/** Far more than a line shows. */
const LONGEST_LINE = 600;

/** What a text component was given, as it can be drawn without holding up the screen, whoever wrote it. */
export function drawable(children: ReactNode, numberOfLines?: number): ReactNode {
  if (Array.isArray(children)) return children.some(isLong) ? children.map((child) => drawable(child, numberOfLines)) : children;
  if (typeof children !== 'string' || !isLong(children)) return children;
  return fewMarks(numberOfLines ? children.slice(0, numberOfLines * LONGEST_LINE) : children);
}

/** Short texts, which most are, can't hold anybody up. */
const isLong = (child: unknown) => typeof child === 'string' && child.length > 40;
