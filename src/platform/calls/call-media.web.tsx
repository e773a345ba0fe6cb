/*
 * Gives a call in a browser its encryption, its sound and its pictures. For the encryption it sets
 * the key, starts a worker and waits for the worker's first message before the room is given both.
 * The worker lives until the call is over. Sound and pictures are attached to elements, and are
 * detached again by the function that was given back for it.
 */
import { useEffect, useRef } from 'react';
import { View } from 'react-native';
import { log } from '../basics/log';
import type { CallMedia } from './call-media.types';

const nothing = async () => {};

export const callMedia: CallMedia = {
  prepare() {},
  async encryption({ ConnectionError, ExternalE2EEKeyProvider, LogLevel }, key, over) {
    const keys = new ExternalE2EEKeyProvider();
    await keys.setKey(key);
    const worker = new Worker(new URL('livekit-client/e2ee-worker', import.meta.url));
    over.addEventListener('abort', () => worker.terminate());
    // Without its script, which a lost line holds up, the call would be silent.
    await new Promise((ready, failed) => {
      // A worker that was ended never answers, so the end of the call has to end this wait too.
      over.addEventListener('abort', ready);
      worker.onmessage = ready;
      worker.onerror = () => {
        worker.terminate();
        failed(ConnectionError.serverUnreachable('the encryption could not be loaded'));
      };
      worker.postMessage({ kind: 'init', data: { keyProviderOptions: keys.getOptions(), loglevel: LogLevel.error } });
    });
    // It may tell of somebody who has left meanwhile, and the library's ear for it fails then.
    Object.defineProperty(worker, 'onmessage', {
      // Each handler that is assigned becomes a listener of its own with a catch around it. A
      // later one doesn't replace the one before.
      set: (hear: (event: MessageEvent) => void) =>
        worker.addEventListener('message', (event) => {
          try {
            hear(event);
          } catch (failure) {
            log.warn('[E2EE] News of the encryption is left:', failure);
          }
        }),
    });
    return { keys, encryption: { keyProvider: keys, worker } };
  },
  waitsForPress: true,
  play(track) {
    const element = track.attach();
    return () => void track.detach(element);
  },
  // Where the sound goes is the computer's own business.
  audio: { canChoose: false, start: nothing, stop: nothing, choose: nothing },
  microphone: { noiseSuppression: true, echoCancellation: true, autoGainControl: true },
  canFlipCamera: (globalThis.navigator?.maxTouchPoints ?? 0) > 0,
  VideoView({ track, isMirrored, style }) {
    const video = useRef<HTMLVideoElement>(null);
    // With another track the old one is detached first, then the new one attached to the same
    // element.
    useEffect(() => {
      const element = video.current;
      if (!element) return;
      track.attach(element);
      return () => void track.detach(element);
    }, [track]);
    return (
      <View style={[{ overflow: 'hidden' }, style]}>
        <video
          ref={video}
          muted
          playsInline
          style={{ width: '100%', height: '100%', objectFit: 'cover', transform: isMirrored ? 'scaleX(-1)' : undefined }}
        />
      </View>
    );
  },
};
