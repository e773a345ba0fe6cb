/** What of a failure may be written down: its message, code and status. Whole error objects of the HTTP client carry the bearer token. */
export function describeFailure(failure: unknown): string {
  if (failure === null || failure === undefined) return String(failure);
  if (typeof failure !== 'object') return String(failure);
  const { name, message, code, status, response } = failure as Record<string, unknown> & { response?: { status?: unknown } };
  // The engine quotes the text that it couldn't parse, and that may be a key or a message.
  const isQuoting = name === 'SyntaxError';
  const parts = [typeof message === 'string' && message && !isQuoting ? message : typeof name === 'string' ? name : 'unknown failure'];
  if (typeof code === 'string' || typeof code === 'number') parts.push(`code ${code}`);
  const answered = status ?? response?.status;
  if (typeof answered === 'number') parts.push(`status ${answered}`);
  return parts.join(', ');
}

/** What a failure says, for people and for other devices. */
export const reasonOf = (failure: unknown) => (failure instanceof Error ? failure.message : String(failure));

const line = (text: string, details: unknown[]) => [text, ...details.map(describeFailure)].join(' ');

/** The one log of the client. Its callers never hand it tokens, keys or texts of messages. */
export const log = {
  info: (text: string, ...details: unknown[]) => console.info(line(text, details)),
  warn: (text: string, ...details: unknown[]) => console.warn(line(text, details)),
  error: (text: string, ...details: unknown[]) => console.error(line(text, details)),
};
