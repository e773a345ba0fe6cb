import { addressOfPicked, forgetOldPicks } from '../outside/picked-files.web';
import { takeWithCamera } from './camera.web';
import type { PickedAsset, Pickers } from './pickers.types';

const ACCEPTED = { photo: 'image/*', video: 'video/*' };

/** The browser's own dialog. It says nothing on some systems when it is left, so whoever waits for it holds nothing up. */
function choose(settings: { accept?: string; multiple: boolean; capture?: string }): Promise<File[]> {
  forgetOldPicks();
  const input = Object.assign(document.createElement('input'), { type: 'file', ...settings });
  input.hidden = true;
  document.body.append(input);
  return new Promise<File[]>((done) => {
    input.onchange = () => done([...(input.files ?? [])]);
    input.oncancel = () => done([]);
    input.click();
  }).finally(() => input.remove());
}

const asset = (file: File): PickedAsset => ({
  uri: addressOfPicked(file),
  fileName: file.name,
  type: file.type || undefined,
  fileSize: file.size,
});

export const pickers: Pickers = {
  needPermission: false,
  async library({ kinds, selectionLimit = 1 }) {
    const files = await choose({ accept: kinds.map((kind) => ACCEPTED[kind]).join(','), multiple: selectionLimit !== 1 });
    return files.map(asset);
  },
  async camera({ kinds: [kind = 'photo'] }) {
    // On phones a file input with `capture` opens their own camera.
    if (matchMedia('(pointer: coarse)').matches)
      return (await choose({ accept: ACCEPTED[kind], multiple: false, capture: 'environment' })).map(asset);
    const taken = await takeWithCamera(kind).catch((failure) => {
      // Whoever refuses has chosen nothing.
      if (failure?.name === 'NotAllowedError') return undefined;
      throw failure;
    });
    return taken ? [asset(taken)] : [];
  },
  documents: async ({ allowMultiSelection }) =>
    (await choose({ multiple: allowMultiSelection })).map((file) => ({
      uri: addressOfPicked(file),
      name: file.name,
      type: file.type || undefined,
      size: file.size,
    })),
};
