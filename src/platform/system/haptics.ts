import { ImpactFeedbackStyle, impactAsync } from 'expo-haptics';

/** A light tap against the finger; nothing where the device can't. */
export const impactLight = () => void impactAsync(ImpactFeedbackStyle.Light).catch(() => {});
