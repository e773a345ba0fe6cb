import { permissionResult } from '../system/permission-result';
import { permissions } from '../system/permissions';
import type { Permission } from '../system/permissions.types';

/** Asks only who can still be asked. */
async function isAllowed(permission: Permission, complaint: string): Promise<boolean> {
  const known = await permissionResult(permissions.check(permission), complaint);
  return known.isGranted || (known.canAskAgain && (await permissionResult(permissions.request(permission), complaint)).isGranted);
}

export const requestCameraPermission = () => isAllowed('camera', '[iOS Permission] Error requesting camera permission:');
export const requestGalleryPermission = () => isAllowed('photos', '[iOS Permission] Error requesting gallery permission:');
/** For files that other apps find too. Only older Androids want to be asked. */
export const requestStoragePermission = () => isAllowed('storage', '[MediaPickerUtil] Error requesting storage permission:');
