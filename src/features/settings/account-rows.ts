import type { UserData } from '@/chat/user-data';

const isFilled = (text: unknown): text is string => typeof text === 'string' && text !== '';

/** First and last name, as far as there are any. */
export const fullName = ({ firstName, lastName }: Pick<UserData, 'firstName' | 'lastName'>) =>
  [firstName, lastName].filter(isFilled).join(' ');
