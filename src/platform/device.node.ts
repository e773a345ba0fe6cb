import type { Device } from './device.types';

export const device: Device = { uniqueId: async () => 'node-device', model: () => 'Node', name: () => 'Node' };
