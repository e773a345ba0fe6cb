import { registerRootComponent } from 'expo';
import './src/platform/random';
import { App } from './src/app/App';

registerRootComponent(App);
