// Loaded together, once a composer is on the screen: it consists of the same.
export { AttachmentChoices } from './parts/AttachmentChoices';
export { MessageComposerLocationButton } from './parts/MessageComposerLocationButton';
export { mergeSharedDataMetadata, processSharedDataToMedia, processSharedDataToText } from './shared-data';
