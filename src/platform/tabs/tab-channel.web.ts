import { newId } from '../basics/ids';
import { exclusively } from './exclusively';
import type { JoinTabs } from './tab-channel.types';

export const joinTabs: JoinTabs = (name, hear, onLeave) => {
  const channel = new BroadcastChannel(`mivra:${name}`);
  channel.onmessage = ({ data }) => hear(data);
  const leave = onLeave && noticeEnds(name, onLeave);
  return {
    tell: (news) => channel.postMessage(news),
    close() {
      channel.close();
      leave?.();
    },
  };
};

/** A tab that ends has no time to say so: each holds a lock of its own as long as it is there, and the others wait for that. */
function noticeEnds(name: string, onLeave: () => void): () => void {
  const self = newId();
  const known = new Set([self]);
  const members = new BroadcastChannel(`mivra:${name}:members`);
  let leave = () => {};
  const left = new Promise<void>((resolve) => {
    leave = resolve;
  });
  let isHere = true;
  void exclusively(`member ${self}`, () => left);
  members.onmessage = ({ data: other }) => {
    if (known.has(other)) return;
    known.add(other);
    members.postMessage(self);
    void exclusively(`member ${other}`, async () => {}).then(() => isHere && onLeave());
  };
  members.postMessage(self);
  return () => {
    isHere = false;
    members.close();
    leave();
  };
}
