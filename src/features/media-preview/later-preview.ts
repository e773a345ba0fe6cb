import { once } from '@/platform/basics/once';
import { later } from '@/ui/components/waiting/later';

const load = () => import('./MediaPreviewScreen').then((loaded) => loaded.MediaPreviewScreen);

export const MediaPreviewScreen = later(load, { isWhole: true });

/** Whoever sees a picture may want to open it in a tunnel: the code comes with the first one. */
export const prepareMediaPreview = once(() => void load().catch(() => {}));
