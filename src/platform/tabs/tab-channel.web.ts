import type { JoinTabs } from './tab-channel.types';

export const joinTabs: JoinTabs = (name, hear) => {
  const channel = new BroadcastChannel(`mivra:${name}`);
  channel.onmessage = ({ data }) => hear(data);
  return { tell: (news) => channel.postMessage(news), close: () => channel.close() };
};
