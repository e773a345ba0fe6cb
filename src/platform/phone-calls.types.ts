/** Who calls, as the phone's own call interface is told. */
export type PhoneCall = {
  callId: string;
  callerId: string;
  callerName: string;
  conversationId: string;
  roomName: string;
  hasVideo: boolean;
  callActionToken?: string;
};

/** What somebody did in the phone's own call interface, or was told there. */
export type PhoneCallEvents = {
  answered: (callId: string) => void;
  ended: (callId: string) => void;
  muted: (callId: string, isMuted: boolean) => void;
};

/** The phone's own call interface beside the app. In browsers calls live in the page alone. */
export type PhoneCalls = {
  /** Whether a ringing call is shown in the app; elsewhere the system shows it. */
  ringInApp: boolean;
  /** Resolves when a call's microphone may be opened. */
  microphoneReady(callId: string): Promise<unknown>;
  ring(call: PhoneCall): void;
  start(call: PhoneCall): void;
  connected(callId: string): void;
  muted(callId: string, isMuted: boolean): void;
  /** The call is over or was answered: nothing of it rings or shows any more. */
  end(callId: string): void;
  listen(events: PhoneCallEvents): () => void;
  /** Keeps the screen dark while the phone is held to the ear. */
  watchEar(isOn: boolean): void;
};
