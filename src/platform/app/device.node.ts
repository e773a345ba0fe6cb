/*
 * The identifier is looked up at each call, so within onDevice it is the named device's, and
 * elsewhere 'node-device'.
 */
import type { Device } from './device.types';
import { thisDevice } from './on-device.node';

export const device: Device = { uniqueId: async () => thisDevice(), model: () => 'Node', name: () => 'Node' };
