import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { addressOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { MediaPathsService } from '@/platform/media/media-paths-service';
import { startRecording } from '@/platform/media/sound';
import type { Recording } from '@/platform/media/sound.types';

/** in seconds */
export const LONGEST_S = 1800;

/** A finished voice note. */
export type RecordingResult = {
  mediaId: string;
  filePath: string;
  stableFileName: string;
  originalName: string;
  /** in seconds, pauses included */
  duration: number;
  size: number;
  mimeType: string;
  /** how loud it was, evenly over its length, each from 0 to 1 */
  waveform: number[];
};

type Session = { id: string; startedAt: number; recording: Recording; isPaused: boolean };

type Listener = {
  /** the length so far, and how loud it is just now, from 0 to 1 */
  onProgress(seconds: number, level: number): void;
  /** A recording has begun, was paused, or goes on; nothing when there is none any more. */
  onSession(session?: Readonly<Pick<Session, 'id' | 'isPaused'>>): void;
  /** The note of a recording that ended without being asked for it. */
  onComplete(result: RecordingResult): void;
  onFailure(failure: unknown): void;
};

/** Records one voice note at a time. However a recording ends, unless it is cancelled, its note is there. */
export class VoiceRecorder {
  private session?: Session;
  private isStarting = false;
  private isStopping = false;
  private isCalledOff = false;
  private isLeft = false;

  constructor(private readonly listener: Listener) {}

  /** Gives the note's id once the microphone is on. Whoever has gone meanwhile doesn't speak into it: then there is none. */
  async start(): Promise<string | undefined> {
    if (this.session || this.isStarting) throw new Error('Recording already in progress. Stop current recording first.');
    if (this.isLeft) return undefined;
    this.isStarting = true;
    this.isCalledOff = false;
    try {
      const id = newId();
      const folder = (await MediaPathsService.getStoragePaths()).senderPaths.audio;
      events.emit('listens', 'recording');
      const recording = await startRecording(`${folder}/${id}`, {
        onProgress: (seconds, level) => {
          this.listener.onProgress(Math.round(seconds), level);
          if (seconds >= LONGEST_S) void this.finish();
        },
        onLost: () => void this.finish(),
      });
      this.session = { id, startedAt: clock.now(), recording, isPaused: false };
      // The person has left, or a call has come, while the microphone was being opened: nothing is recorded.
      if (this.isCalledOff) {
        await this.cancel();
        return undefined;
      }
      this.listener.onSession(this.session);
      return id;
    } catch (failure) {
      const { name, message } = failure as Error;
      if (/permission|NotAllowed/i.test(`${name} ${message}`))
        throw new Error('Microphone permission denied. Please enable microphone access in settings.');
      // Replaces the browser's own error texts, which are for developers.
      throw name === 'Error' ? failure : new Error('Failed to start recording. Please try again.');
    } finally {
      this.isStarting = false;
    }
  }

  /** Its note is on its way. */
  isEnding = () => this.isStopping;

  async stop(): Promise<RecordingResult> {
    const { session } = this;
    if (this.isStopping) throw new Error('Recording is already being stopped.');
    if (!session) throw new Error(NO_SESSION);
    this.isStopping = true;
    this.end();
    try {
      const { path, mimeType, waveform } = await session.recording.stop();
      const name = session.id + path.slice(path.lastIndexOf('.'));
      return {
        mediaId: session.id,
        filePath: addressOfFile(path),
        stableFileName: name,
        originalName: name,
        duration: Math.round((clock.now() - session.startedAt) / 1000),
        size: (await fileSystem.sizeOf(path)) ?? 0,
        mimeType,
        waveform,
      };
    } catch (failure) {
      log.error('Failed to stop recording:', failure);
      throw new Error('Failed to stop recording. The recording may not have been saved.');
    } finally {
      this.isStopping = false;
    }
  }

  /** Ends what is being recorded, if anything is. The listener gets the note, or why there is none. */
  async finish(): Promise<void> {
    this.isCalledOff = true;
    if (this.session) await this.stop().then(this.listener.onComplete, this.listener.onFailure);
  }

  /** Nobody is there any more, and nothing begins any more. */
  leave() {
    this.isLeft = true;
    void this.finish();
  }

  pause() {
    this.change(true, 'Recording is already paused.', 'Failed to pause recording.');
  }

  resume() {
    this.change(false, 'Recording is not paused.', 'Failed to resume recording.');
  }

  private change(isPaused: boolean, refusal: string, complaint: string) {
    const { session } = this;
    if (!session) throw new Error(NO_SESSION);
    if (session.isPaused === isPaused) throw new Error(refusal);
    try {
      session.recording[isPaused ? 'pause' : 'resume']();
    } catch (failure) {
      log.error(complaint, failure);
      throw new Error(complaint);
    }
    session.isPaused = isPaused;
    this.listener.onSession(session);
  }

  async cancel(): Promise<void> {
    const { session } = this;
    if (!session) throw new Error('No active recording session to cancel.');
    this.end();
    try {
      await session.recording.cancel();
    } catch (failure) {
      log.error('Failed to cancel recording:', failure);
      throw new Error('Failed to cancel recording properly. Some cleanup may be incomplete.');
    }
  }

  private end() {
    this.session = undefined;
    this.listener.onProgress(0, 0);
    this.listener.onSession();
  }
}

const NO_SESSION = 'No active recording session.';
