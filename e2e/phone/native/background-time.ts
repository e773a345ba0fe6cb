import type { Host } from './host';

/** iOS takes back what it has given after half a minute. */
const LONGEST_MS = 30_000;

export function backgroundTimeModule(host: Host) {
  if (host.os === 'android')
    return {
      begin: async () => void host.startTask('BackgroundTime', {}),
      async wakeWithLine(afterMs: number) {
        const wake = () => {
          if (!host.isOnline()) return;
          stop();
          host.startTask('LineIsBack', {});
        };
        let stop = () => {};
        host.later(() => {
          stop = host.onLine(wake);
          wake();
        }, afterMs);
      },
    };
  let task = 0;
  const end = async () => host.endTask(task);
  return {
    async begin() {
      await end();
      task = host.startTask();
      host.later(end, LONGEST_MS);
    },
    end,
  };
}
