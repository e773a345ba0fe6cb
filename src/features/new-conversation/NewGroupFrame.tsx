import type { ComponentProps } from 'react';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { MOST_MEMBERS } from './picker-rules';

type Props = Pick<ComponentProps<typeof ScreenFrame>, 'action' | 'children'> & { members: number };

/** The two steps to a new group share their title and the way back. */
export const NewGroupFrame = ({ members, ...frame }: Props) => (
  <ScreenFrame {...frame} title="New Group" subtitle={`${members} of ${MOST_MEMBERS} members`} wayBack="Cancel" />
);
