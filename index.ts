import { registerRootComponent } from 'expo';
import './src/platform/random';
import { App } from './src/app/App';
import { followPhone } from './src/calls/follow-phone';

void followPhone();

// The bundler leaves out what stands behind __DEV__.
registerRootComponent(__DEV__ ? require('./src/app/gallery/DevRoot').DevRoot : App);
