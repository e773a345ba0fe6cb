import { Socket } from 'phoenix';
import { clock } from '@/platform/basics/clock';

/** A connection whose other end is a function: what it gives refuses the push, nothing accepts it. All that runs on it is the real thing. */
export function answeringSocket(refusalOf: (event: string, payload: never) => object | undefined): Socket {
  let date = 0;
  /** Messages are dated in the order in which they come. */
  const accepted = () => {
    date = Math.max(clock.now(), date + 1);
    return { message: { encryptionVersion: 2, createdAt: new Date(date).toISOString() } };
  };
  const transport = class {
    readyState = 0;
    onopen = () => {};
    onmessage = (_message: { data: string }) => {};
    constructor() {
      setTimeout(() => {
        this.readyState = 1;
        this.onopen();
      });
    }
    send(frame: string) {
      const [joinRef, ref, topic, event, payload] = JSON.parse(frame);
      const refusal = refusalOf(event, payload as never);
      const reply = refusal ? { status: 'error', response: refusal } : { status: 'ok', response: accepted() };
      setTimeout(() => this.onmessage({ data: JSON.stringify([joinRef, ref, topic, 'phx_reply', reply]) }), 1);
    }
    close() {}
  };
  const socket = new Socket('ws://nowhere', { transport });
  socket.connect();
  return socket;
}
