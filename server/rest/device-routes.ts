import { randomUUID } from 'node:crypto';
import { now } from '../accounts/sessions';
import type { Row, Store } from '../store/store';
import { type Route, route } from './http';
import { isId, requiredId } from './input';
import { asRecord, writable } from './records';
import { notFound } from './refusal';

const OWN = {
  device_model: 'text',
  device_name: 'text',
  status: 'text',
  voip_token: 'text',
  voip_platform: 'text',
  voip_token_updated_at: 'time',
  last_seen_at: 'time',
  last_online_at: 'time',
} as const;

export function deviceRoutes(store: Store): Route[] {
  /** Clients name a device by its row or by its own identifier. */
  const find = (name: string, userId: string) =>
    store.get<Row & { id: string }>('SELECT * FROM devices WHERE user_id = ?1 AND (id = ?2 OR device_id = ?2)', userId, name);
  const known = (name: string, userId: string) => {
    const device = find(name, userId);
    if (!device) throw notFound('Device');
    return device;
  };

  return [
    // Registering a device again brings its record up to date.
    route('POST', '/api/devices', ({ body, caller }) => {
      const deviceId = requiredId(body, 'device_id');
      const changes = { ...writable(body, OWN), updated_at: now() };
      const device = find(deviceId, caller.userId);
      if (device) store.update('devices', device.id, changes);
      else {
        const isFree = isId(body.id) && !store.get('SELECT 1 FROM devices WHERE id = ?', body.id);
        const id = isFree ? (body.id as string) : randomUUID();
        store.insert('devices', { id, user_id: caller.userId, device_id: deviceId, created_at: now(), ...changes });
      }
      return { device: asRecord(known(deviceId, caller.userId)) };
    }),
    route('PUT', '/api/devices/:id', ({ params, body, caller }) => {
      const device = find(params.id as string, caller.userId) ?? known(String(body.device_id ?? ''), caller.userId);
      store.update('devices', device.id, { ...writable(body, OWN), updated_at: now() });
      return { device: asRecord(known(device.id, caller.userId)) };
    }),
    route('DELETE', '/api/devices/:id', ({ params, caller }) => {
      store.run('DELETE FROM devices WHERE id = ?', known(params.id as string, caller.userId).id);
      return { success: true };
    }),
  ];
}
