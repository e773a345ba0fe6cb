import { log } from '../basics/log';
import { permissions } from '../system/permissions';
import type { Permission } from '../system/permissions.types';

/** Asks only who can still be asked. A failure counts as a refusal. */
async function isAllowed(permission: Permission, complaint: string): Promise<boolean> {
  try {
    const known = await permissions.check(permission);
    const status = known === 'denied' ? await permissions.request(permission) : known;
    return status === 'granted' || status === 'limited';
  } catch (failure) {
    log.error(`${complaint}:`, failure);
    return false;
  }
}

export const requestCameraPermission = () => isAllowed('camera', '[iOS Permission] Error requesting camera permission');
export const requestGalleryPermission = () => isAllowed('photos', '[iOS Permission] Error requesting gallery permission');
/** For files that other apps find too. Only older Androids want to be asked. */
export const requestStoragePermission = () => isAllowed('storage', '[MediaPickerUtil] Error requesting storage permission');
