import { registerRootComponent } from 'expo';
import './src/platform/basics/random';
import './src/ui/design/typography/load-fonts';
import { App } from './src/app/App';
import { receivePush } from './src/app/receive-push';
import { followPhone } from './src/calls/follow-phone';
import { pushMessages } from './src/platform/system/push-messages';

void followPhone();
pushMessages.listen(receivePush);

// The bundler leaves out what stands behind __DEV__.
registerRootComponent(__DEV__ ? require('./src/app/gallery/DevRoot').DevRoot : App);
