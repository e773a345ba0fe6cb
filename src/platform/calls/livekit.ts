// First: it brings along what the client of the room needs and a phone's engine lacks.
import '@livekit/react-native';

// A phone's signals don't say why they were given, which the client of the room counts on.
if (!('reason' in AbortSignal.prototype))
  Object.defineProperty(AbortSignal.prototype, 'reason', {
    get(this: AbortSignal) {
      return this.aborted ? new Error('aborted') : undefined;
    },
  });

export * from 'livekit-client';
