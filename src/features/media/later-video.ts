import { later } from '@/ui/components/later';

/** The player's code is large, and most conversations have no video. */
export const VideoFile = later(() => import('./VideoFile').then((loaded) => loaded.VideoFile));
