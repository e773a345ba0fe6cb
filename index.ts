import { registerRootComponent } from 'expo';
import './src/platform/basics/random';
import './src/ui/design/typography/load-fonts';
import { App } from './src/app/App';
import { receivePush } from './src/app/receive-push';
import { followPhone } from './src/calls/follow-phone';
import { log } from './src/platform/basics/log';
import { pushMessages } from './src/platform/system/push-messages';

// The bundler leaves out what stands behind __DEV__.
registerRootComponent(__DEV__ ? require('./src/app/gallery/DevRoot').DevRoot : App);

/** Before the first screen, for what has happened already. It may fail; the app opens all the same. */
async function begin(what: string, work: () => unknown) {
  try {
    await work();
  } catch (failure) {
    log.error(`${what} don't work:`, failure);
  }
}
void begin('Calls', followPhone);
void begin('Pushes', () => pushMessages.listen(receivePush));
