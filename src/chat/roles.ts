import type { ChatParticipant } from './chat-message';

type Maybe = ChatParticipant | null | undefined;

export const getRoleName = (participant: Maybe): string | null => participant?.conversationRole?.name ?? null;
export const getRoleDisplayText = (roleName: string | null): string => roleName || 'Member';
export const isOwner = (participant: Maybe) => getRoleName(participant) === 'Owner';
export const hasAdminRole = (participant: Maybe) => isOwner(participant) || getRoleName(participant) === 'Admin';
