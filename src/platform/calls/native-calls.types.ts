/** Who calls whom, as the phone is told. */
export type PhoneCall = {
  callId: string;
  callerId: string;
  callerName: string;
  conversationId: string;
  roomName: string;
  hasVideo: boolean;
  callActionToken?: string;
};

/** What somebody does in the system's own call screen. Who listens first hears what happened before. */
export type SystemCallEvents = {
  answered: (callId: string) => void;
  /** also after the app itself has ended the call there */
  ended: (callId: string) => void;
  muted: (callId: string, isMuted: boolean) => void;
  /** The system hands the sound of calls to the app, or takes it away. */
  audio: (isOurs: boolean) => void;
};

/** The system's call interface: it knows the calls of all apps, and keeps them from talking over each other. */
export type SystemCalls = {
  /** Whether a call's microphone stays shut until the system hands over the sound. */
  handsOverSound: boolean;
  setup(): Promise<void>;
  displayIncomingCall(call: PhoneCall): void;
  startCall(call: PhoneCall): void;
  reportConnected(callId: string): void;
  endCall(callId: string): void;
  setMuted(callId: string, isMuted: boolean): void;
  listen(events: SystemCallEvents): () => void;
};

/** Pushes that ring. The system has already shown the call when the app hears of one. */
export type VoipPushes = {
  /** Who listens first hears what came before. */
  listen(events: { token: (token: string) => void; push: (data: unknown) => void }): () => void;
  /** The system counts an app that doesn't say so as broken. */
  handled(callId: string): void;
};

/** A phone's notifications of calls: one that rings while nobody looks at the app, and one that keeps the call under way alive. */
export type CallForegroundService = {
  /** Rings. Fails when the phone shows no notifications. */
  start(call: PhoneCall): Promise<void>;
  /** Ends the ringing, and nothing else. */
  dismiss(): Promise<void>;
  /** From here on a call is under way, and this says what it does. */
  updateState(text: string): Promise<void>;
  /** Nothing rings, and no call is under way. */
  stop(): Promise<void>;
  /** Only a call lies above the lock screen, never the app without one. */
  leaveLockScreen(): Promise<void>;
  /**
   * Each hands over the call as it was given to `start`. Who listens first hears what happened before. The phone stays awake until the
   * caller has been told of a call that was declined.
   */
  listen(events: {
    answered: (data: unknown) => unknown;
    declined: (data: unknown) => Promise<unknown>;
    opened: (data: unknown) => unknown;
  }): () => void;
};

/** What the phone has for calls beside the app; in browsers they live in the page alone. */
export type NativeCalls = {
  system?: SystemCalls;
  voipPushes?: VoipPushes;
  foregroundService?: CallForegroundService;
  /** Whether a ringing call is shown by the app. Elsewhere the system shows it. */
  ringInApp: boolean;
  /** Asks for what a phone wants before calls are heard in a headset. */
  allowHeadsets?(): Promise<void>;
};
