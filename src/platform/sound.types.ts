export type Recorded = {
  path: string;
  mimeType: string;
  /** how loud it was, evenly over its length, each from 0 to 1 */
  waveform: number[];
};

/** What the microphone hears goes into a file until somebody ends it. */
export type Recording = {
  stop(): Promise<Recorded>;
  /** Ends it and leaves no file. */
  cancel(): Promise<void>;
};

/** Starts a recording under the path, which gets the extension of its kind. It tells its length in seconds many times a second. */
export type StartRecording = (path: string, onProgress: (seconds: number) => void) => Promise<Recording>;

export type SoundState = 'playing' | 'paused' | 'stopped';
export type SoundListener = {
  onState(state: SoundState): void;
  /** in seconds; the length is 0 while it isn't known */
  onProgress(position: number, length: number): void;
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
