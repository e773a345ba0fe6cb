import type { ChatParticipant } from './chat-message';

type Maybe = ChatParticipant | null | undefined;

export const getRoleName = (participant: Maybe): string | null => participant?.conversationRole?.name ?? null;
/** A role may come after the person who has it, and isn't among what whoever has left keeps of a group. */
export const isRoleKnown = (participant: Maybe) => !participant?.roleId || Boolean(participant.conversationRole);
export const getRoleDisplayText = (roleName: string | null): string => roleName || 'Member';
export const isOwner = (participant: Maybe) => getRoleName(participant) === 'Owner';
export const hasAdminRole = (participant: Maybe) => isOwner(participant) || getRoleName(participant) === 'Admin';
