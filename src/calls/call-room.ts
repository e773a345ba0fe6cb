import { listeningUntil } from '@/platform/app/page-listeners';
import { clock, wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { callMedia } from '@/platform/calls/call-media';
import * as livekit from '@/platform/calls/livekit';
import { BACK_WITHIN_MS } from './call-records';

const {
  ConnectionError,
  ConnectionErrorReason,
  ConnectionState,
  createLocalAudioTrack,
  DisconnectReason,
  LogLevel,
  Room,
  RoomEvent,
  setLogLevel,
  Track,
  VideoPresets,
} = livekit;

// At the level of warnings the library also reports every normal hang-up.
setLogLevel(LogLevel.error);

export type CallRoomState = {
  connection: 'connecting' | 'connected' | 'reconnecting' | 'left';
  hasPeer: boolean;
  /** somebody was here already */
  hasTalked: boolean;
  /** of those who are here */
  names: string[];
  peerVideos: livekit.VideoTrack[];
  ownVideo: livekit.VideoTrack | null;
  isCameraOn: boolean;
  /** as people know themselves, while the camera looks at them */
  isMirrored: boolean;
  isEncrypted: boolean;
  /** The browser plays no sound before somebody has pressed something. */
  isSilenced: boolean;
};

type Options = {
  url: string;
  token: string;
  /** shared by all who take part; with it every frame is encrypted */
  key?: string | null;
  isMuted: boolean;
  /** on some phones the system hands over the microphone later */
  microphoneReady?: Promise<unknown>;
  /** Nobody hears this side; it may be tried again by unmuting. */
  onMicrophoneFailed: () => void;
  /** The room was closed, or somebody's connection broke for good. */
  onOver: (reason: 'ended' | 'connection_lost') => void;
};

/** The other side may not have this side's key yet: until then it hears noise, so silence goes out first. */
const SILENT_MS = 1500;

/** Left to itself, the client of the room lets more and more time pass: whoever comes out of a tunnel would wait long for a voice. */
const RETRY_AFTER_MS = 300;
const LISTENS_EVERY_MS = 250;
/** Of somebody who says nothing comes a packet every 400 ms. */
const SILENCE_MS = 1200;
const COMES_BACK_WITHIN_MS = 50_000;
const reconnectPolicy: livekit.ReconnectPolicy = {
  nextRetryDelayInMs: ({ retryCount, elapsedMs }) => (elapsedMs > COMES_BACK_WITHIN_MS ? null : retryCount && RETRY_AFTER_MS),
};
/** The server waits a little longer for who has answered. */
const ENTERS_WITHIN_MS = 25_000;
/** The room lets this person only listen. */
const REFUSED = 403;
const REFUSALS = [ConnectionErrorReason.NotAllowed, ConnectionErrorReason.LeaveRequest, ConnectionErrorReason.Cancelled];
/** The quality of a line that is gone, as it travels. */
const LOST = 3;
const SENT_AWAY = [DisconnectReason.ROOM_DELETED, DisconnectReason.PARTICIPANT_REMOVED, DisconnectReason.DUPLICATE_IDENTITY];

const tellNoCamera = () => events.emit('toast', "The camera can't be used. Another app may have it, or Mivra isn't allowed to.");

const INITIAL: CallRoomState = {
  connection: 'connecting',
  hasPeer: false,
  hasTalked: false,
  names: [],
  peerVideos: [],
  ownVideo: null,
  isCameraOn: false,
  isMirrored: true,
  isEncrypted: false,
  isSilenced: false,
};

/** One call's sound and pictures. Import this file only when a call begins: it brings the whole client of the room with it. */
export class CallRoom {
  private state = INITIAL;
  private readonly listeners = new Set<() => void>();
  /** Whose line is gone. Whoever is back has a new id, and may still be told of as lost under the former one. */
  private readonly lost = new Set<string>();
  private readonly voices = new Map<livekit.RemoteTrack, () => void>();
  private room?: livekit.Room;
  private microphone?: livekit.LocalAudioTrack;
  private hasNoMicrophone = false;
  private isHeld = true;
  private isMuted: boolean;
  private wantsCamera = false;
  private facing: 'user' | 'environment' = 'user';
  private alone?: ReturnType<typeof setTimeout>;
  private ear?: ReturnType<typeof setInterval>;
  private isHeard = true;
  private readonly begunAt = clock.now();
  /** ends what serves only this call */
  private readonly over = new AbortController();

  constructor(private readonly options: Options) {
    this.isMuted = options.isMuted;
  }

  getState = () => this.state;
  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  private change(change: Partial<CallRoomState>) {
    this.state = { ...this.state, ...change };
    for (const listener of [...this.listeners]) listener();
  }

  private get hasLeft() {
    return this.state.connection === 'left';
  }

  async connect() {
    const { url, token, key, microphoneReady } = this.options;
    callMedia.prepare();
    const encryption = key ? (await this.persist(() => callMedia.encryption(livekit, key, this.over.signal))).encryption : undefined;
    if (this.hasLeft) return;
    // It goes on listening for new microphones, and would stay with all that it holds.
    const room = listeningUntil(
      this.over.signal,
      () =>
        new Room({
          adaptiveStream: { pixelDensity: 'screen' },
          videoCaptureDefaults: { resolution: VideoPresets.h720.resolution },
          publishDefaults: { videoEncoding: { maxBitrate: 1_500_000, maxFramerate: 30 }, simulcast: true },
          reconnectPolicy,
          encryption,
        }),
    );
    this.room = room;
    this.follow(room);
    // Before the first connection, or the first frames would go out in the clear.
    if (encryption) await room.setE2EEEnabled(true);
    await callMedia.audio.start().catch((failure) => log.warn('[Audio] Failed to start audio session:', failure));
    // If the line breaks during the join, `connect` never resolves, though the library's own retry gets in.
    const isIn = new Promise<void>((done) => {
      room.on(RoomEvent.ConnectionStateChanged, (state) => state === ConnectionState.Connected && done());
    });
    await this.persist(() => Promise.race([isIn, room.connect(url, token, { websocketTimeout: 5000 })]));
    if (this.hasLeft) return void room.disconnect();
    await microphoneReady;
    await this.openMicrophone(room);
  }

  /** Retries for a while, so that a short break of the line doesn't end the call. */
  private async persist<Result>(step: () => Promise<Result>): Promise<Result> {
    try {
      return await step();
    } catch (failure) {
      if (this.hasLeft || !(failure instanceof ConnectionError) || REFUSALS.includes(failure.reason)) throw failure;
      log.warn('LiveKit Error:', failure);
      if (clock.now() > this.begunAt + ENTERS_WITHIN_MS) throw new Error("The call can't be reached. Check your connection and try again.");
      await wait(1000);
      if (this.hasLeft) throw failure;
      return this.persist(step);
    }
  }

  /** Retries until the track is published: after a short break of the line nobody would be heard otherwise. */
  private async openMicrophone(room: livekit.Room) {
    this.hasNoMicrophone = false;
    while (!this.hasLeft) {
      try {
        this.microphone = await createLocalAudioTrack(callMedia.microphone);
      } catch (failure) {
        if (this.hasLeft) return;
        this.hasNoMicrophone = true;
        return this.tellUnheard(failure);
      }
      try {
        return await this.publishMicrophone(room, this.microphone);
      } catch (failure) {
        this.microphone?.stop();
        this.microphone = undefined;
        if ((failure as { status?: number }).status === REFUSED) {
          this.hasNoMicrophone = true;
          return this.tellUnheard(failure);
        }
        if (!this.hasLeft) log.warn('[Audio] The microphone is not sent yet:', failure);
        await wait(500);
      }
    }
    this.microphone?.stop();
  }

  private tellUnheard(failure: unknown, text = '[Audio] Error enabling microphone:') {
    log.error(text, failure);
    const isMissing = failure instanceof Error && failure.name === 'NotFoundError';
    events.emit(
      'toast',
      isMissing ? 'No microphone was found.' : "The microphone can't be used. Another app may have it, or Mivra isn't allowed to.",
    );
    this.isMuted = true;
    this.options.onMicrophoneFailed();
  }

  private async publishMicrophone(room: livekit.Room, track: livekit.LocalAudioTrack) {
    if (this.hasLeft) return track.stop();
    if (this.isMuted) await track.mute();
    this.isHeld = room.isE2EEEnabled;
    track.mediaStreamTrack.enabled = !this.isHeld && !this.isMuted;
    await room.localParticipant.publishTrack(track, { source: Track.Source.Microphone });
    await this.applyMute();
    if (this.isHeld) await wait(SILENT_MS);
    this.isHeld = false;
    await this.applyMute();
  }

  /** While the first silence lasts, the wish to be heard is only remembered. */
  private async applyMute() {
    const track = this.microphone;
    if (!track?.sid || this.hasLeft) return;
    if (this.isMuted) await track.mute();
    else if (!this.isHeld) {
      await track.unmute();
      // Muted again while `unmute` was running.
      track.mediaStreamTrack.enabled = !this.isMuted;
    }
  }

  async setMuted(isMuted: boolean) {
    this.isMuted = isMuted;
    // Silences the track at once; telling the room may take a while.
    if (isMuted && this.microphone) this.microphone.mediaStreamTrack.enabled = false;
    if (!isMuted && this.hasNoMicrophone && this.room) return this.openMicrophone(this.room);
    await this.applyMute().catch((failure) => this.tellUnheard(failure, 'Error toggling microphone:'));
  }

  async setCamera(isOn: boolean) {
    this.wantsCamera = isOn;
    try {
      await this.room?.localParticipant.setCameraEnabled(isOn, { facingMode: this.facing });
    } catch (failure) {
      if (this.hasLeft) return;
      this.wantsCamera = false;
      log.error('Error toggling camera:', failure);
      tellNoCamera();
    }
    this.readRoom();
  }

  async flipCamera() {
    const track = this.state.ownVideo as livekit.LocalVideoTrack | null;
    if (!track) return log.warn('No video track found');
    const camera = () => track.getSourceTrackSettings().deviceId;
    const before = camera();
    const facing = this.facing === 'user' ? 'environment' : 'user';
    try {
      await track.restartTrack({ facingMode: facing });
      // Who has but one camera gets that one again.
      if (!before || camera() !== before) this.facing = facing;
    } catch (failure) {
      if (this.hasLeft) return;
      log.error('Error flipping camera:', failure);
      // The former camera was released for the switch: it is opened again.
      await track.restartTrack({ facingMode: this.facing }).catch(async (second) => {
        if (this.hasLeft) return;
        log.error('The former camera is gone too:', second);
        tellNoCamera();
        await this.setCamera(false);
      });
    }
    this.readRoom();
  }

  /** Called from a press, after which browsers let the call be heard. */
  unsilence = () => void this.room?.startAudio().catch((failure) => log.warn('[Audio] Nothing can be heard yet:', failure));

  leave() {
    if (this.hasLeft) return;
    clearTimeout(this.alone);
    this.stopListening();
    this.change({ connection: 'left', peerVideos: [], ownVideo: null, isCameraOn: false });
    for (const stop of this.voices.values()) stop();
    this.microphone?.stop();
    this.room?.disconnect().catch((failure) => log.warn('[ActiveCallScreen] Disconnect failed:', failure));
    this.over.abort();
    callMedia.audio.stop().catch((failure) => log.warn('[Audio] Failed to stop audio session:', failure));
  }

  private follow(room: livekit.Room) {
    room
      .on(RoomEvent.TrackSubscribed, (track) => {
        if (track.kind === Track.Kind.Audio) this.voices.set(track, callMedia.play(track));
        this.readRoom();
      })
      .on(RoomEvent.TrackUnsubscribed, (track) => {
        this.voices.get(track)?.();
        this.voices.delete(track);
        this.readRoom();
      })
      .on(RoomEvent.LocalTrackPublished, (publication) => {
        // The server may ask for it too: whoever asks, a microphone and a camera do what their person has pressed last.
        publication.mute = publication.unmute = async () => {
          const { track } = publication;
          if (track?.source === Track.Source.Camera) await (this.wantsCamera ? track.unmute() : track.mute());
          else await this.applyMute();
          return track;
        };
      })
      .on(RoomEvent.TrackMuted, ({ track }) => {
        // Also after another app has taken the camera.
        if (track?.isLocal && track.source === Track.Source.Camera) this.wantsCamera = false;
        // The microphone was unplugged or forbidden, and there is no other.
        if (track && track === this.microphone && !this.isMuted && this.microphone.mediaStreamTrack.readyState === 'ended')
          this.tellUnheard(new Error('The microphone is gone.'));
      })
      .on(RoomEvent.SignalConnected, () => {
        room.engine.off('connectionQualityUpdate', this.noteLines).on('connectionQualityUpdate', this.noteLines);
      })
      .on(RoomEvent.Disconnected, (reason) => {
        // Before the first connection, `connect` says what is wrong.
        if (this.state.connection === 'connecting') return;
        // A page that is loaded anew leaves by itself, and comes back into the call.
        if (this.hasLeft || reason === DisconnectReason.CLIENT_INITIATED) return;
        this.options.onOver(reason !== undefined && SENT_AWAY.includes(reason) ? 'ended' : 'connection_lost');
      });
    for (const event of [
      RoomEvent.ConnectionStateChanged,
      RoomEvent.ParticipantConnected,
      RoomEvent.ParticipantDisconnected,
      RoomEvent.TrackMuted,
      RoomEvent.TrackUnmuted,
      RoomEvent.LocalTrackPublished,
      RoomEvent.LocalTrackUnpublished,
      RoomEvent.AudioPlaybackStatusChanged,
      RoomEvent.ParticipantEncryptionStatusChanged,
    ])
      room.on(event, this.readRoom);
  }

  /**
   * While it reconnects, the client of the room tells of a broken connection over which everybody is still heard, and two seconds late of one
   * that is back. So people are told by what comes of the others' voices; silence sends a little too.
   */
  private listen() {
    let received = 0;
    let heardAt = clock.now();
    this.ear ??= setInterval(async () => {
      // A voice that ends meanwhile has nothing to tell.
      const told = [...this.voices.keys()].map((voice) => (voice as livekit.RemoteAudioTrack).getReceiverStats().catch(() => undefined));
      const reports = await Promise.all(told);
      if (!this.ear) return;
      const bytes = reports.reduce((sum, report) => sum + (report?.bytesReceived ?? 0), 0);
      if (bytes > received) heardAt = clock.now();
      received = bytes;
      const isHeard = bytes > 0 && clock.now() - heardAt < SILENCE_MS;
      if (isHeard === this.isHeard) return;
      this.isHeard = isHeard;
      this.readRoom();
    }, LISTENS_EVERY_MS);
  }

  private stopListening() {
    clearInterval(this.ear);
    this.ear = undefined;
    this.isHeard = true;
  }

  /** The room itself goes by the names of people, and takes what is told of somebody's former line for the present one. */
  private noteLines = ({ updates }: { updates: { participantSid: string; quality: number }[] }) => {
    for (const { participantSid, quality } of updates) this.lost[quality === LOST ? 'add' : 'delete'](participantSid);
    this.readRoom();
  };

  /** Takes the state from the room as it is now, whatever happened to it. */
  private readRoom = () => {
    const { room } = this;
    if (!room || this.hasLeft) return;
    // Whoever has lost the line keeps their place for a while.
    const peers = [...room.remoteParticipants.values()].filter(({ sid }) => !this.lost.has(sid));
    const wasConnected = this.state.connection === 'connected' || this.state.connection === 'reconnecting';
    if (room.state === ConnectionState.Connected) this.stopListening();
    else if (wasConnected) this.listen();
    const isConnected = room.state === ConnectionState.Connected || (wasConnected && this.isHeard);
    const shown = (publication: livekit.TrackPublication | undefined) => (publication?.isMuted ? undefined : publication?.videoTrack);
    const own = shown(room.localParticipant.getTrackPublication(Track.Source.Camera));
    const hadPeer = this.state.hasPeer;
    this.change({
      connection: isConnected ? 'connected' : wasConnected ? 'reconnecting' : 'connecting',
      hasPeer: peers.length > 0,
      // The others are listed a moment before this side is connected.
      hasTalked: this.state.hasTalked || (isConnected && peers.length > 0),
      names: peers.map(({ name }) => name || 'Unknown'),
      peerVideos: peers.flatMap((peer) => shown(peer.getTrackPublication(Track.Source.Camera)) ?? []),
      ownVideo: own ?? null,
      isCameraOn: Boolean(own),
      isMirrored: this.facing === 'user',
      isEncrypted: room.isE2EEEnabled,
      isSilenced: callMedia.waitsForPress && !room.canPlaybackAudio,
    });
    if (peers.length) clearTimeout(this.alone);
    else if (hadPeer) this.alone = setTimeout(() => this.options.onOver('connection_lost'), BACK_WITHIN_MS);
  };
}
