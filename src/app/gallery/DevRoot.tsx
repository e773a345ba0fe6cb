import { useEffect, useState } from 'react';
import { DevSettings } from 'react-native';
import { App } from '../App';
import { Gallery } from './Gallery';

/** The app, or the gallery: in the browser at /gallery, on a phone from the developer menu. */
export function DevRoot() {
  const [isGallery, setGallery] = useState(globalThis.location?.pathname === '/gallery');
  useEffect(() => DevSettings?.addMenuItem?.('Gallery', () => setGallery((isShown) => !isShown)), []);
  return isGallery ? <Gallery /> : <App />;
}
