import { useEffect } from 'react';
import { createStore, useStore } from 'zustand';
import type { ChatMessage } from '@/chat/chat-message';
import type { MessageMedia } from '@/data/schema/messages';
import { useDeviceListener } from '@/realtime/channels-provider';
import type { DeviceListener } from '@/realtime/device-listener';
import { type AttachmentState, Attachments, type KnownAttachments } from './attachments';

const services = new WeakMap<DeviceListener, Attachments>();

/** The files of attachments on this device; null until it knows itself. */
export function useAttachments(): Attachments | null {
  const listener = useDeviceListener();
  if (!listener) return null;
  const service = services.get(listener) ?? new Attachments(listener.device);
  services.set(listener, service);
  return service;
}

const UNKNOWN: AttachmentState = {};
const nothingKnown = createStore<KnownAttachments>(() => ({ files: {}, downloads: {} }));

/** Where an attachment's file is. Asking for it sets the search going. */
export function useAttachment(attachments: Attachments | null, message: ChatMessage | undefined, item: MessageMedia | undefined) {
  useEffect(() => {
    if (message && item) void attachments?.locate(message, item);
  }, [attachments, message, item]);
  return useStore(attachments?.known ?? nothingKnown, ({ files }) => (item && files[item.id]) ?? UNKNOWN);
}
