import { muteEnd } from '@/chat/mute';
import type { ConversationParticipant } from '@/data/schema/conversations';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import { apiClient, RequestError, SessionOver } from './api-client';
import { convertResponseToCamelCase } from './key-case';

/** A person in a group with the devices that need its keys. */
export type ParticipantWithDevices = { userId: string; devices: { deviceId: string }[] };

const participant = (id: string) => `${apiUrl()}/participants/${encodeURIComponent(id)}`;
const participantsOf = (conversationId: string, rest = '') =>
  `${apiUrl()}/conversations/${encodeURIComponent(conversationId)}/participants${rest}`;

/** How far a request came that failed. */
function stageOf(failure: unknown): string {
  if (failure instanceof RequestError && failure.response) return '';
  return failure instanceof RequestError && !(failure instanceof SessionOver) ? ' No response received:' : ' Error setting up request:';
}

async function request<Answer>(name: string, send: () => Promise<{ data: unknown }>): Promise<Answer> {
  try {
    return convertResponseToCamelCase<Answer>((await send()).data);
  } catch (failure) {
    log.error(`${name} request failed:${stageOf(failure)}`, failure);
    throw failure;
  }
}

export const addParticipants = (conversationId: string, userIds: string[]) =>
  request<unknown>('Add participants', () => apiClient.post(participantsOf(conversationId), { participant_ids: userIds }));

export async function fetchGroupParticipantsWithDevices(conversationId: string): Promise<ParticipantWithDevices[]> {
  const answer = await request<{ participants?: ParticipantWithDevices[] | null }>('Fetch participants with devices', () =>
    apiClient.get(participantsOf(conversationId, '/devices')),
  );
  return answer.participants ?? [];
}

/** The patch goes out as it stands: its fields bear the server's names. */
export const updateParticipant = (participantId: string, patch: Record<string, unknown>) =>
  request<unknown>('Update participant', () => apiClient.put(participant(participantId), patch));

/** Gives nothing when the server or the network refused. @public */
export async function updateConversationParticipantStatus(participantId: string, status: ConversationParticipant['status']) {
  try {
    return (await apiClient.put(participant(participantId), { status })).data as unknown;
  } catch (failure) {
    log.error('Update participant status request failed:', failure);
    return undefined;
  }
}

const isTime = (text: string) => text.includes('T') && text.includes('Z');

/** The duration is a name such as "1hour", the time of the end, or "until_manual". @public */
export const muteConversation = (participantId: string, duration = '') =>
  updateParticipant(participantId, { is_muted: true, muted_until: muteEnd(duration) ?? (isTime(duration) ? duration : undefined) });

/** @public */
export const unmuteConversation = (participantId: string) => updateParticipant(participantId, { is_muted: false });

/** @public */
export const removeParticipant = (_conversationId: string, participantId: string) =>
  request<unknown>('Remove participant', () => apiClient.delete(participant(participantId)));
