import { newId } from '../basics/ids';
import type { JoinTabs } from './tab-channel.types';

export const joinTabs: JoinTabs = (name, hear, onLeave) => {
  const channel = new BroadcastChannel(`mivra:${name}`);
  channel.onmessage = ({ data }) => hear(data);
  const leave = onLeave && noticeEnds(`mivra:member:${name}:`, onLeave);
  return {
    tell: (news) => channel.postMessage(news),
    close() {
      channel.close();
      leave?.();
    },
  };
};

/** Each tab holds a lock of its own as long as it is there, and the others wait for it: a tab that ends has no time to say so. */
function noticeEnds(prefix: string, onLeave: () => void): () => void {
  const self = `${prefix}${newId()}`;
  const left = new AbortController();
  const whileHere = new Promise<void>((leave) => left.signal.addEventListener('abort', () => leave()));
  const newcomers = new BroadcastChannel(prefix);
  const watch = (other: string) =>
    void navigator.locks.request(other, { mode: 'shared', signal: left.signal }, () => {}).then(onLeave, () => {});
  newcomers.onmessage = ({ data }) => watch(data);
  void navigator.locks.request(self, async () => {
    if (left.signal.aborted) return;
    newcomers.postMessage(self);
    const { held = [] } = await navigator.locks.query();
    for (const { name = '' } of held) if (name.startsWith(prefix) && name !== self) watch(name);
    await whileHere;
  });
  return () => {
    left.abort();
    newcomers.close();
  };
}
