/*
 * Defines the rows of the attachment sheet and picks those that a composer offers. The list is
 * built once, when the module loads.
 */
import type { SpecialKind } from '@/chat/message-kinds';
import { features } from '@/platform/basics/features';
import type { AppIconName } from '@/ui/components/icons/AppIconComponent';
import type { AttachmentSource } from './pick-attachments';

export type AttachmentOption = { id: AttachmentSource | SpecialKind; icon: AppIconName; label: string };

const files: AttachmentOption[] = [
  { id: 'capture', icon: 'camera', label: 'Capture Photo' },
  { id: 'video', icon: 'video', label: 'Record Video' },
  { id: 'media', icon: 'image', label: 'Select Photos & Videos' },
  { id: 'files', icon: 'file', label: 'Select Files' },
];
/**
 * The mapped type demands an entry for every SpecialKind, with an id equal to its key.
 */
const special: { [Kind in SpecialKind]: AttachmentOption & { id: Kind } } = {
  location: { id: 'location', icon: 'location', label: 'Share Current Location' },
};
/**
 * Special rows stay even when media is switched off or `sources` is given: ['media'] yields media
 * and location, in this order.
 */
const all: AttachmentOption[] = [...(features.media ? files : []), ...Object.values(special)];

/** The rows of the sheet with all that can be sent along. Without `sources` they are all there. */
export const attachmentOptions = (sources?: AttachmentSource[]) =>
  sources ? all.filter(({ id }) => id in special || sources.some((source) => source === id)) : all;
