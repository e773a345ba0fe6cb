import { v4, v7 } from 'uuid';
import { clock } from './clock';

/** A time-ordered id (UUID version 7) for messages and for rows that the client makes. */
export const newId = () => v7({ msecs: clock.now() });

/** A random id (UUID version 4) for rows whose order must tell nothing. */
export const randomId = () => v4();
