/*
 * Chooses 250 files through a faked file dialog and checks that each address still leads to a file
 * of the right size.
 */
import { expect, test, vi } from 'vitest';
import { fileSystem } from '../disk/file-system';
import { pickers } from './pickers';

test('of what is chosen at once each file can be read, however many there are', async () => {
  const files = Array.from({ length: 250 }, (_, n) => new File(['a note'], `${n}.txt`));
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    // An input takes no plain array as its `files`, so the property is defined anew on this one.
    Object.defineProperty(this, 'files', { value: files });
    this.dispatchEvent(new Event('change'));
  });
  for (let times = 0; times < 2; times++) {
    const chosen = await pickers.documents({ allowMultiSelection: true });
    expect(await Promise.all(chosen.map(({ uri }) => fileSystem.sizeOf(uri)))).toEqual(files.map(({ size }) => size));
  }
});
