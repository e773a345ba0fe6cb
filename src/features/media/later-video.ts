import { later } from '@/ui/components/waiting/later';

/** The player's code is large, and most conversations have no video. */
const load = () => import('./VideoFile').then((loaded) => loaded.VideoFile);
export const VideoFile = later(load);
/** for the first picture alone */
export const VideoStill = later(load, { isNeeded: false });
