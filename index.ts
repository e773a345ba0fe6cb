import { registerRootComponent } from 'expo';
import './src/platform/basics/random';
import './src/platform/screen/lazy-styles';
import './src/app/load-app';
import './src/ui/design/typography/load-fonts';
import { listenEarly, Root } from './src/app/Root';

// The bundler leaves out what stands behind __DEV__.
registerRootComponent(__DEV__ ? require('./src/app/gallery/DevRoot').DevRoot : Root);
listenEarly();
