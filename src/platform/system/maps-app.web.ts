/*
 * Opens the map page in a new tab and ignores the label; true doesn't prove that the tab opened.
 */
import { settings } from '../basics/settings';
import type { OpenMaps } from './maps-app.types';

export const openMaps: OpenMaps = async (latitude, longitude) => {
  if (!settings.mapPageUrl) return false;
  window.open(`${settings.mapPageUrl}?mlat=${latitude}&mlon=${longitude}&zoom=15`, '_blank', 'noopener');
  return true;
};
