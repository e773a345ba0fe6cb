// Loaded together: they consist of the same.
export { ForwardToListScreen } from './ForwardToListScreen';
export { ShareTargetScreen } from './ShareTargetScreen';
