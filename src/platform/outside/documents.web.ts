import { fileAt } from '../disk/file-system.web';
import type { Documents } from './documents.types';

const KEPT_MS = 60_000;

function addressOf(content: Blob) {
  const address = URL.createObjectURL(content);
  setTimeout(() => URL.revokeObjectURL(address), KEPT_MS);
  return address;
}

function download(content: Blob, name: string) {
  const link = Object.assign(document.createElement('a'), { href: addressOf(content), download: name });
  link.click();
}

/**
 * A page that is opened from here could read all that this one can. So a file is only ever shown as a type that runs nothing, whatever
 * it calls itself; any other is handed to the person.
 */
const harmless = (mimeType: string, name: string) => {
  if (mimeType === 'application/pdf') return mimeType;
  return mimeType === 'text/plain' || /\.(txt|md|markdown|csv|json)$/i.test(name) ? 'text/plain;charset=utf-8' : undefined;
};

export const documents: Documents = {
  mayHaveMoved: false,
  windowFor({ name, mimeType }) {
    const type = harmless(mimeType, name);
    // A browser may refuse the new tab.
    const tab = type && globalThis.window?.open('', '_blank');
    if (!tab) return undefined;
    // It may have to be fetched first.
    tab.document.title = name;
    tab.document.documentElement.style.cssText = 'color-scheme: light dark; font: 17px system-ui';
    tab.document.body?.append(`${name} is on its way.`);
    return {
      show: (content) => tab.location.replace(addressOf(content.slice(0, content.size, type))),
      close: () => tab.close(),
    };
  },
  async open({ path, name }, tab) {
    const file = await fileAt(path);
    if (tab) tab.show(file);
    else download(file, name);
  },
  async save({ path, name, mimeType }) {
    const file = await fileAt(path);
    download(file.slice(0, file.size, mimeType), name);
    return undefined;
  },
};
