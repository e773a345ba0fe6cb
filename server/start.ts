import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type DemoPerson, settleDemoPeople } from './accounts/demo-people';
import { Controls } from './controls';
import { Membership } from './conversations/membership';
import { type RuntimeOptions, run } from './runtime';
import { Store } from './store/store';

export type ServerOptions = RuntimeOptions & {
  /** 0 takes a free one */
  port?: number;
  host?: string;
  /** the data file; without one everything is gone at the end */
  file?: string;
  demoPassword?: string;
};

export type RunningServer = {
  url: string;
  port: number;
  people: DemoPerson[];
  controls: Controls;
  /** where uploads lie */
  filesFolder: string;
  close(): Promise<void>;
};

export async function startServer(options: ServerOptions = {}): Promise<RunningServer> {
  const { host = '127.0.0.1', file = ':memory:', demoPassword = 'mivra-demo' } = options;
  const store = new Store(file);
  const isKept = file !== ':memory:';
  const filesFolder = isKept ? `${file}.files` : mkdtempSync(join(tmpdir(), 'mivra-files-'));
  const people = await settleDemoPeople(store, new Membership(store), demoPassword);
  const controls = new Controls((port, own) => run(store, filesFolder, port, host, options, own), options.port ?? 0);
  await controls.start().catch((failure) => {
    store.close();
    throw failure;
  });
  return {
    url: `http://${host.includes(':') ? `[${host}]` : host}:${controls.port}`,
    port: controls.port,
    people,
    controls,
    filesFolder,
    async close() {
      await controls.stop();
      store.close();
      if (!isKept) rmSync(filesFolder, { recursive: true, force: true });
    },
  };
}
