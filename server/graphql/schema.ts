import { buildSchema } from 'graphql';
import { mediaSchema } from './media';
import { notificationSchema } from './notifications';
import { pushTokenSchema } from './push-tokens';

/** Each subject brings types and fields of its own. */
export const schema = buildSchema(`
  type Query { health: String! }
  type Mutation
  ${mediaSchema}
  ${notificationSchema}
  ${pushTokenSchema}
`);
