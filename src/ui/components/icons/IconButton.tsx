import { Touchable, type TouchableProps } from '@/platform/screen/touchable';

/** A round button around an icon; its size and colours are the caller's. */
export const IconButton = ({ style, ...props }: TouchableProps) => (
  <Touchable activeOpacity={0.4} {...props} style={[{ borderRadius: 9999, alignItems: 'center', justifyContent: 'center' }, style]} />
);
