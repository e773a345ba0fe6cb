import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import type { NewConversationSettings } from '@/chat/store/chat-state';
import type { Conversation, ConversationType } from '@/data/schema/conversations';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import { apiClient } from './api-client';
import { convertRequestToSnakeCase, convertResponseToCamelCase } from './key-case';
import { isUnanswered } from './unanswered';

export type CreateConversationRequest = {
  type: ConversationType;
  name?: string;
  /** user ids, the creator's not among them */
  participants: string[];
  settings?: Partial<Omit<NewConversationSettings, 'name'>>;
};

/** A page of the server's history, with the position of the next one. */
export type ServerMessagePage = { messages: ChatMessage[]; hasMore: boolean; cursor?: string | null };

export const conversationAddress = (id: string, rest = '') => `${apiUrl()}/conversations/${encodeURIComponent(id)}${rest}`;

/** `nextOwnerId`: who owns the group if the person, its owner, leaves. */
export async function getConversation(id: string): Promise<ChatConversation & { nextOwnerId?: string | null }> {
  let cause: unknown;
  try {
    const { data } = await apiClient.get(conversationAddress(id));
    if (data) return convertResponseToCamelCase(data);
  } catch (failure) {
    log.error('Fetch conversation request failed:', failure);
    cause = failure;
  }
  throw new Error('Failed to fetch conversation', { cause });
}

/** The ids of groups that were asked for without an answer. Asked for again under its id, the server gives the group if it made one. */
const unanswered = new Map<string, string>();

export async function createConversation(request: CreateConversationRequest): Promise<ChatConversation> {
  const asked = JSON.stringify(request);
  const id = unanswered.get(asked) ?? newId();
  unanswered.set(asked, id);
  try {
    const { data } = await apiClient.post(`${apiUrl()}/conversations`, convertRequestToSnakeCase({ id, ...request }));
    unanswered.delete(asked);
    return convertResponseToCamelCase(data);
  } catch (failure) {
    if (!isUnanswered(failure)) unanswered.delete(asked);
    throw failure;
  }
}

/** Gives nothing when the server or the network refused. */
export async function updateConversation(change: {
  conversation: Partial<Conversation> & { id: string };
}): Promise<ChatConversation | undefined> {
  try {
    const { data } = await apiClient.put(conversationAddress(change.conversation.id), convertRequestToSnakeCase(change));
    return convertResponseToCamelCase<{ data?: ChatConversation }>(data).data;
  } catch (failure) {
    log.error('Update conversation request failed:', failure);
    return undefined;
  }
}

/** @public */
export async function deleteConversation(id: string): Promise<unknown> {
  const { data } = await apiClient.delete(conversationAddress(id));
  return convertResponseToCamelCase(data);
}

/** The group's key epoch: it moves on whenever somebody joins or leaves. Under anything but a number nobody could read what is written. */
export async function fetchGroupEpoch(id: string): Promise<number> {
  try {
    const { data } = await apiClient.get(conversationAddress(id, '/group-epoch'));
    const groupEpoch = Number(convertResponseToCamelCase<{ groupEpoch?: unknown }>(data).groupEpoch ?? 0);
    if (!Number.isSafeInteger(groupEpoch)) throw new Error('This is no epoch.');
    return groupEpoch;
  } catch (failure) {
    log.error('Fetch group epoch request failed:', failure);
    throw new Error('Failed to fetch group epoch', { cause: failure });
  }
}

export async function getConversationMessages(id: string, limit: number, cursor?: string | null): Promise<ServerMessagePage> {
  const query = new URLSearchParams({ ...(cursor && { cursor }), limit: String(limit) });
  const { data } = await apiClient.get(conversationAddress(id, `/messages?${query}`));
  return convertResponseToCamelCase(data);
}

/** @public */
export async function getConversationMedia(id: string, limit: number, cursor: string): Promise<unknown> {
  const { data } = await apiClient.get(conversationAddress(id, `/media?${new URLSearchParams({ limit: String(limit), cursor })}`));
  return convertResponseToCamelCase(data);
}
