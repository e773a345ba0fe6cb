import { useEffect } from 'react';
import { createStore, useStore } from 'zustand';
import type { ChatMessage } from '@/chat/chat-message';
import type { MessageMedia } from '@/data/schema/messages';
import { useDeviceService } from '@/device/device-provider';
import type { OwnDevice } from '@/device/own-device';
import { type AttachmentState, Attachments, type KnownAttachments } from './attachments';

const attachmentsOn = (device: OwnDevice) => new Attachments(device);

/** The files of attachments on this device; null until it knows itself. */
export const useAttachments = (): Attachments | null => useDeviceService(attachmentsOn);

const UNKNOWN: AttachmentState = {};
const nothingKnown = createStore<KnownAttachments>(() => ({ files: {}, downloads: {} }));

/** Where an attachment's file is. Asking for it sets the search going. */
export function useAttachment(attachments: Attachments | null, message: ChatMessage | undefined, item: MessageMedia | undefined) {
  useEffect(() => {
    if (message && item) void attachments?.locate(message, item);
  }, [attachments, message, item]);
  return useStore(attachments?.known ?? nothingKnown, ({ files }) => (item && files[item.id]) ?? UNKNOWN);
}
