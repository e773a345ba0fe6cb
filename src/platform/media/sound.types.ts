export type Recorded = {
  path: string;
  mimeType: string;
  /** how loud it was, evenly over its length, each from 0 to 1 */
  waveform: number[];
};

/** What the microphone hears goes into a file until somebody ends it. */
export type Recording = {
  /** Nothing is heard until it goes on. */
  pause(): void;
  resume(): void;
  stop(): Promise<Recorded>;
  /** Ends it and leaves no file. */
  cancel(): Promise<void>;
};

export type RecordingListener = {
  /** its length, and how loud it is just now, from 0 to 1; many times a second */
  onProgress(seconds: number, level: number): void;
  /** The microphone was pulled out, forbidden or taken by a phone call: nothing more is heard. */
  onLost(): void;
};

/** Starts a recording under the path, which gets the extension of its kind. */
export type StartRecording = (path: string, listener: RecordingListener) => Promise<Recording>;

/** A sound's length in seconds, 0 when it doesn't say, and its shape, none where the platform can't tell. Fails when it can't be played here. */
export type ReadSound = (path: string) => Promise<{ duration: number; waveform: number[] }>;

export type SoundState = 'playing' | 'paused' | 'stopped';
export type SoundListener = {
  onState(state: SoundState): void;
  /** in seconds; the length is 0 while it isn't known */
  onProgress(position: number, length: number): void;
  /** It is closed then. With `NotNow` it may be heard another time, and its words say what the person can do. */
  onError(failure: unknown): void;
};

export type Sound = {
  /** From the beginning, or from where it was paused. */
  play(): Promise<void>;
  pause(): void;
  stop(): void;
  setSpeed(speed: number): void;
  /** Stops it and frees what it holds. */
  close(): void;
};

export type OpenSound = (address: string, listener: SoundListener) => Promise<Sound>;
