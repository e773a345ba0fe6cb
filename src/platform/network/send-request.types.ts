export type Request = {
  method: string;
  url: string;
  headers: Record<string, string>;
  /** text, or what the platform reads from a file */
  body?: unknown;
  timeout: number;
  signal?: AbortSignal;
  /** how many bytes of the body have left */
  onSent?: (bytes: number) => void;
};
export type Answer = { status: number; statusText: string; headers: Record<string, string>; text: string };

/** Sends one request. Whatever status the answer has, it is an answer; only without one this fails. */
export type SendRequest = (request: Request) => Promise<Answer>;
