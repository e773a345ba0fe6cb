import type { Ref } from 'react';
import { TouchableOpacity, type TouchableOpacityProps, type View } from 'react-native';

export type TouchableProps = TouchableOpacityProps & { ref?: Ref<View> };

/** The opacity touchable: a button by role, with a touch area that `hitSlop` enlarges on every platform. */
export const Touchable = (props: TouchableProps) => <TouchableOpacity role="button" {...props} />;
