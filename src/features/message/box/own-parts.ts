import type { ComponentType } from 'react';
import type { MessageType } from '@/data/schema/messages';
import { MessageBoxLocationMessage } from './MessageBoxLocationMessage';

/** What a box shows of each kind beside text, attachments and links. A kind that has no words and no part here is named, as in the home list. */
export const OWN_PARTS: Record<MessageType, ComponentType | null> = {
  text: null,
  media: null,
  location: MessageBoxLocationMessage,
  unknown: null,
};
