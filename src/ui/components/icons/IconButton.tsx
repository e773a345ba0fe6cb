import type { ViewStyle } from 'react-native';
import { Touchable, type TouchableProps } from '@/platform/screen/touchable';

// Inside a small button there is no room for the ring that shows the focus.
const round: ViewStyle = { borderRadius: 9999, alignItems: 'center', justifyContent: 'center', outlineOffset: 2 };

/** A round button around an icon; its size and colours are the caller's. */
export const IconButton = ({ style, ...props }: TouchableProps) => <Touchable activeOpacity={0.4} {...props} style={[round, style]} />;
