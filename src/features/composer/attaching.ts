// Loaded together, and not before somebody attaches something: it consists of the same.
export { AttachmentChoices } from './parts/AttachmentChoices';
export { mergeSharedDataMetadata, processSharedDataToMedia, processSharedDataToText } from './shared-data';
