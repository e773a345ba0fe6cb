/*
 * Looks up the app's native media module when first imported; null where the build lacks it.
 */
import { requireOptionalNativeModule } from 'expo';
import type { MediaStorageModule } from './media-storage.types';

export const mediaStorageModule = requireOptionalNativeModule<MediaStorageModule>('MediaStorageModule');
