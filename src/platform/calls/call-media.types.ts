import type { BaseKeyProvider, RemoteTrack, Room, RoomOptions, VideoTrack } from 'livekit-client';
import type { ComponentType } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';

export type AudioOutput = 'speaker' | 'earpiece';

/** What the room's sound and pictures need of the device. */
export type CallMedia = {
  /** Comes before the first room. */
  prepare(): void;
  /**
   * What a room is made with so that it encrypts each frame with this key, until the call is over. Fails like the room's own connection when
   * the line is away.
   */
  encryption(
    livekit: typeof import('livekit-client'),
    key: string,
    over: AbortSignal,
  ): Promise<Pick<RoomOptions, 'encryption'> & { keys: BaseKeyProvider }>;
  /** Whether nothing sounds before somebody has pressed something. */
  waitsForPress: boolean;
  /** Lets somebody's voice be heard. Gives back the function that ends it. */
  play(track: RemoteTrack): () => void;
  audio: {
    canChoose: boolean;
    start(): Promise<void>;
    stop(): Promise<void>;
    choose(output: AudioOutput): Promise<void>;
  };
  /** Cleans the microphone's sound of noise, as the device can. */
  microphone: { noiseSuppression: boolean; echoCancellation: boolean; autoGainControl: boolean };
  canFlipCamera: boolean;
  VideoView: ComponentType<{ track: VideoTrack; isMirrored?: boolean; isAbove?: boolean; style?: StyleProp<ViewStyle> }>;
};

export type { Room };
