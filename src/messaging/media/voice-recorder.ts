import type { ChatMedia } from '@/chat/chat-message';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { addressOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { mediaStorage } from '@/platform/media/media-storage';
import { startRecording } from '@/platform/media/sound';
import type { Recording } from '@/platform/media/sound.types';

export const LONGEST_S = 1800;

type Listener = { onProgress(seconds: number): void; onComplete(note: ChatMedia): void; onFailure(failure: unknown): void };

/** Records one voice note at a time. However a recording ends, unless it is cancelled, its note is there. */
export class VoiceRecorder {
  private session?: { id: string; startedAt: number; recording: Recording };
  private isStarting = false;
  private isLeft = false;

  constructor(private readonly listener: Listener) {}

  /** Ends with true when the microphone is on. A second start while the first is under way does nothing. */
  async start(): Promise<boolean> {
    if (this.session || this.isStarting) return false;
    this.isStarting = true;
    this.isLeft = false;
    try {
      const id = newId();
      const folder = (await mediaStorage.getStoragePaths()).senderPaths.audio;
      events.emit('listens', 'recording');
      const recording = await startRecording(`${folder}/${id}`, {
        onProgress: (seconds) => {
          this.listener.onProgress(Math.round(seconds));
          if (seconds >= LONGEST_S) void this.stop();
        },
        onLost: () => void this.stop(),
      });
      this.session = { id, startedAt: clock.now(), recording };
      // The person has left while the microphone was being opened: nothing is recorded.
      if (this.isLeft) await this.cancel();
      return !this.isLeft;
    } finally {
      this.isStarting = false;
    }
  }

  /** Never fails: the listener gets the note, or why there is none. */
  async stop(): Promise<void> {
    this.isLeft = true;
    const { session } = this;
    if (!session) return;
    this.session = undefined;
    try {
      const { path, mimeType, waveform } = await session.recording.stop();
      const name = path.slice(path.lastIndexOf('/') + 1);
      this.listener.onComplete({
        id: session.id,
        name,
        url: addressOfFile(path),
        type: mimeType,
        size: (await fileSystem.sizeOf(path)) ?? 0,
        status: 'pending',
        metadata: { duration: Math.round((clock.now() - session.startedAt) / 1000), waveform },
      });
    } catch (failure) {
      log.error('Failed to stop recording:', failure);
      this.listener.onFailure(new Error('Failed to stop recording. The recording may not have been saved.'));
    }
  }

  async cancel(): Promise<void> {
    const { session } = this;
    this.session = undefined;
    await session?.recording.cancel();
  }
}
