/*
 * Tries the platform's first address, then the second, and gives false if neither can be opened.
 */
import { Linking, Platform } from 'react-native';
import { settings } from '../basics/settings';
import type { OpenMaps } from './maps-app.types';

export const openMaps: OpenMaps = async (latitude, longitude, label) => {
  const place = `${latitude},${longitude}`;
  const name = label && encodeURIComponent(label);
  const query = name ? `&q=${name}` : '';
  // On Android 52.5, 13.4 with the label "My Café" becomes
  // `geo:52.5,13.4?q=52.5,13.4(My%20Caf%C3%A9)`; without a label the query is left out.
  const [own, other] =
    Platform.OS === 'ios'
      ? [`https://maps.apple.com/?ll=${place}${query}`, `comgooglemaps://?center=${place}&zoom=15${query}`]
      : [`geo:${place}${name ? `?q=${place}(${name})` : ''}`, `${settings.mapPageUrl}?mlat=${latitude}&mlon=${longitude}&zoom=15`];
  const address = (await Linking.canOpenURL(own)) ? own : other;
  if (!(await Linking.canOpenURL(address))) return false;
  await Linking.openURL(address);
  return true;
};
