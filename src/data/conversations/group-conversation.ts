type Conversation = { type?: string | null; participants?: unknown[] };

const GROUPS = ['group', 'channel', 'broadcast'];

export const isGroupConversationType = (type: string | null | undefined) => GROUPS.includes(type?.toLowerCase() ?? '');

export function isGroupConversation({ type, participants = [] }: Conversation): boolean {
  if (type?.toLowerCase() === 'direct') return false;
  return isGroupConversationType(type) || participants.length > 2;
}
