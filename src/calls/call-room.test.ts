import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { events } from '@/platform/basics/events';
import { BACK_WITHIN_MS } from './call-records';

/** What stands in for the client of the room: the last one, and what microphones do. */
const there = vi.hoisted(() => ({ room: null as never as StandIn, tracks: [] as Track[], microphone: async () => {} }));
type Track = { muted: boolean; mediaStreamTrack: { enabled: boolean; readyState: string } };
type StandIn = EventEmitter & {
  state: string;
  engine: EventEmitter;
  remoteParticipants: Map<string, object>;
  localParticipant: { setCameraEnabled(): Promise<void> };
};

vi.mock('@/platform/calls/call-media', () => ({
  callMedia: { prepare() {}, play: () => () => {}, microphone: {}, audio: { start: async () => {}, stop: async () => {} } },
}));
// The real module stays underneath, because `call-room.ts` takes its enums, event names and error
// classes from it.
vi.mock('@/platform/calls/livekit', async (load) => ({
  ...((await load()) as object),
  Room: class extends EventEmitter {
    state = 'disconnected';
    engine = new EventEmitter();
    /**
     * Makes each new microphone start with the 1500 ms of silence, which `publishMicrophone` keeps
     * only in an encrypted room.
     */
    isE2EEEnabled = true;
    remoteParticipants = new Map();
    localParticipant = {
      getTrackPublication: () => undefined,
      setCameraEnabled: async () => {},
      publishTrack: async (track: { sid?: string }) => {
        // `applyMute` ignores a track without a `sid`, so publishing has to give it one.
        track.sid = 'microphone';
      },
    };
    constructor() {
      super();
      there.room = this;
    }
    async connect() {
      // Set before the events go out, because their listeners read the state from the room itself.
      this.state = 'connected';
      this.emit('signalConnected');
      this.emit('connectionStateChanged', 'connected');
    }
    async disconnect() {}
  },
  createLocalAudioTrack: async () => {
    await there.microphone();
    const track = {
      muted: false,
      mediaStreamTrack: { enabled: true, readyState: 'live' },
      stop() {},
      async mute() {
        track.muted = true;
        track.mediaStreamTrack.enabled = false;
      },
      async unmute() {
        track.muted = false;
        track.mediaStreamTrack.enabled = true;
      },
    };
    there.tracks.push(track);
    return track;
  },
}));

const onOver = vi.fn();
const onMicrophoneFailed = vi.fn();
const toasts: unknown[] = [];
let end = () => {};
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  end = events.on('toast', (text) => toasts.push(text));
});
afterEach(() => {
  end();
  vi.useRealTimers();
  vi.clearAllMocks();
  // A plain field, which `clearAllMocks` doesn't reset.
  there.microphone = async () => {};
  there.tracks.length = toasts.length = 0;
});

async function enter() {
  const { CallRoom } = await import('./call-room');
  const room = new CallRoom({ url: '', token: '', isMuted: false, onMicrophoneFailed, onOver });
  const isIn = room.connect();
  // Long enough to connect and publish, but well within the first silence, so `isIn` is still
  // pending.
  await vi.advanceTimersByTimeAsync(100);
  // `isIn` travels inside an object: returned bare, it would be awaited along with `enter`, while
  // the fake time stands still.
  return { room, isIn };
}
const isHeard = () => there.tracks.map(({ muted, mediaStreamTrack }) => !muted && mediaStreamTrack.enabled);
/** Somebody comes into the room, under a new id each time. */
function comes(sid: string) {
  there.room.remoteParticipants.set('jonas', { sid, name: 'Jonas', getTrackPublication: () => undefined });
  there.room.emit('participantConnected');
}
const told = (participantSid: string, quality: number) =>
  there.room.engine.emit('connectionQualityUpdate', { updates: [{ participantSid, quality }] });

test('whoever mutes while the first silence lasts isn’t heard after it', async () => {
  const { room, isIn } = await enter();
  expect(isHeard()).toEqual([false]);
  await room.setMuted(true);
  // Goes past the end of the 1500 ms silence, where the last wish is applied.
  await vi.advanceTimersByTimeAsync(2000);
  await isIn;
  expect(isHeard()).toEqual([false]);
  await room.setMuted(false);
  expect(isHeard()).toEqual([true]);
  room.leave();
});

test('a microphone that was refused is told of once, and tried again by unmuting', async () => {
  there.microphone = () => Promise.reject(new DOMException('No.', 'NotAllowedError'));
  const { room } = await enter();
  expect([onMicrophoneFailed.mock.calls.length, toasts.length]).toEqual([1, 1]);
  there.microphone = async () => {};
  // Not awaited, because opening the microphone includes the silence, which passes only when the
  // next line moves the time.
  void room.setMuted(false);
  await vi.advanceTimersByTimeAsync(2000);
  expect(isHeard()).toEqual([true]);
  room.leave();
});

test('whoever is left alone is out after a while, but not while the other one is back, whatever is told of their former line', async () => {
  const { room } = await enter();
  comes('first');
  told('first', 3);
  expect(room.getState().hasPeer).toBe(false);
  // One second short of the 35 after which being alone ends the call.
  await vi.advanceTimersByTimeAsync(BACK_WITHIN_MS - 1000);
  told('first', 2);
  expect(room.getState().hasPeer).toBe(true);
  comes('second');
  // Nobody in the room has this id any more, so the loss must not count against the one who is
  // back.
  told('first', 3);
  await vi.advanceTimersByTimeAsync(2 * BACK_WITHIN_MS);
  expect([room.getState().hasPeer, onOver.mock.calls]).toEqual([true, []]);
  there.room.remoteParticipants.clear();
  there.room.emit('participantDisconnected');
  await vi.advanceTimersByTimeAsync(BACK_WITHIN_MS);
  expect(onOver.mock.calls).toEqual([['connection_lost']]);
  room.leave();
});

test('a line that is away is told of while nobody is heard, and ends the call only when the room gives up', async () => {
  const { room } = await enter();
  comes('first');
  there.room.state = 'reconnecting';
  there.room.emit('connectionStateChanged', 'reconnecting');
  // No voice was subscribed, so the first check after 250 ms finds no bytes and takes the line as
  // silent.
  await vi.advanceTimersByTimeAsync(1500);
  expect(room.getState().connection).toBe('reconnecting');
  there.room.state = 'connected';
  there.room.emit('connectionStateChanged', 'connected');
  expect(room.getState()).toMatchObject({ connection: 'connected', hasPeer: true });
  // Comes without a reason, which counts as a lost connection and not as a closed room.
  there.room.emit('disconnected');
  expect(onOver.mock.calls).toEqual([['connection_lost']]);
  room.leave();
});

test('whoever hangs up while the camera is being opened reads nothing of it', async () => {
  const { room } = await enter();
  // Fails 1000 ms later, when the room has already been left; `setCamera` then returns before it
  // shows a toast.
  there.room.localParticipant.setCameraEnabled = () => new Promise((_, fail) => setTimeout(fail, 1000, new Error('publishing timed out')));
  void room.setCamera(true);
  room.leave();
  await vi.advanceTimersByTimeAsync(2000);
  expect(toasts).toEqual([]);
});
