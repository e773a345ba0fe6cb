import type { Channel, Push } from 'phoenix';
import { createContext, useContext } from 'react';
import type { NotificationListener } from './conversations/inbox';
import type { PresenceEntry, PresenceState } from './conversations/presence';

type PushOn = (event: string, payload: object) => Push | null;

/** Receiving another device's history. */
export type DeviceSyncState = {
  isSyncing: boolean;
  /** stored so far */
  totalMessages: number;
  error: string | null;
  isRequestingSync: boolean;
  /** the device that was asked */
  sourceDeviceId: string | null;
  /** what that one shows too, unless somebody stands between both */
  number: string | null;
  batches: number;
  /** how many there are to come in all; older devices don't say */
  expectedMessages: number | null;
  /** could not be opened, and were left out */
  unreadable: number;
  /** The connection broke; it goes on by itself. */
  isInterrupted: boolean;
  isComplete: boolean;
};
export const NO_SYNC: DeviceSyncState = {
  isSyncing: false,
  totalMessages: 0,
  error: null,
  isRequestingSync: false,
  sourceDeviceId: null,
  number: null,
  batches: 0,
  expectedMessages: null,
  unreadable: 0,
  isInterrupted: false,
  isComplete: false,
};
/** Handing one's own history to another device. */
export type PublishProgress = {
  isPublishing: boolean;
  batchesSent: number;
  totalBatches: number;
  messagesSent: number;
  totalMessages: number;
  percentage: number;
  error: string | null;
};

export const NOTHING_SENT: PublishProgress = {
  isPublishing: false,
  batchesSent: 0,
  totalBatches: 0,
  messagesSent: 0,
  totalMessages: 0,
  percentage: 0,
  error: null,
};

export type OwnChannel = { channel: Channel | null; push: PushOn; isConnected: boolean; error: string | null };

export type ChannelsContextValue = {
  inbox: OwnChannel & {
    addNotificationListener(listener: NotificationListener): void;
    removeNotificationListener(listener: NotificationListener): void;
  };
  call: OwnChannel;
  presence: {
    presences: PresenceState['presences'];
    updateStatus(status: string): void;
    getFriendPresence(userId: string): PresenceEntry | undefined;
    /** "online" and "away" ones */
    getOnlineFriends(): PresenceEntry[];
    isConnected: boolean;
    error: string | null;
  };
  device: {
    isConnected: boolean;
    error: string | null;
    syncState: DeviceSyncState;
    publishProgress: PublishProgress;
    onlineDevices: ReadonlySet<string>;
    requestCompleteSync(targetDeviceId: string): void;
    cancelSync(reason: string): void;
    refreshOnlineDevices(): void;
  };
};

const nothing = () => {};

const noChannel: OwnChannel = { channel: null, push: () => null, isConnected: false, error: null };

export const noChannels: ChannelsContextValue = {
  inbox: { ...noChannel, addNotificationListener: nothing, removeNotificationListener: nothing },
  call: noChannel,
  presence: {
    presences: new Map(),
    updateStatus: nothing,
    getFriendPresence: () => undefined,
    getOnlineFriends: () => [],
    isConnected: false,
    error: null,
  },
  device: {
    isConnected: false,
    error: null,
    syncState: NO_SYNC,
    publishProgress: NOTHING_SENT,
    onlineDevices: new Set(),
    requestCompleteSync: nothing,
    cancelSync: nothing,
    refreshOnlineDevices: nothing,
  },
};

export const ChannelsContext = createContext(noChannels);

/** The signed-in person's own channels. */
export const useChannels = () => useContext(ChannelsContext);
