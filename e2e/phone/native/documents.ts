import { existsSync } from 'node:fs';
import type { Host } from './host';

/** Other apps, which show files. */
export function documentModules(host: Host) {
  const pathOf = (address: string) => decodeURIComponent(new URL(address).pathname);
  const show = (address: string, name: string, by: string) => {
    if (!existsSync(pathOf(address))) throw new Error(`No such file: ${address}`);
    host.note(`showed ${name} by ${by}`);
  };
  return {
    react: {
      RNDocumentViewer: {
        /** It lends only what lies in the app's own folders. */
        async viewDocument(address: string, _permissions: string, _mimeType: string, title: string) {
          const isOwn = ['files', 'cache', 'Documents', 'Library'].some((folder) =>
            pathOf(address).startsWith(`${host.folder}/${folder}/`),
          );
          if (!isOwn) throw new Error(`Failed to find configured root that contains ${address}`);
          show(address, title, 'the viewer');
        },
      },
    },
    expo: {
      FileIntentModule: {
        /** This phone has no app for Markdown. */
        async openFileWithIntent(address: string, name: string) {
          if (name.endsWith('.md')) throw new Error(`No Activity found to handle ${name}`);
          show(address, name, 'another app');
        },
      },
    },
  };
}
