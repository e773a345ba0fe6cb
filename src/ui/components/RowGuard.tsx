import { Component, type ReactNode } from 'react';
import { log } from '@/platform/log';
import { QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';

type Props = { what: 'chat' | 'message' | 'person'; children: ReactNode };
type State = { children?: ReactNode; isBroken: boolean };

/** Around a row of a list: one that can't be drawn says so, and the others stay. It is tried again when it changes. */
export class RowGuard extends Component<Props, State> {
  state: State = { isBroken: false };
  static getDerivedStateFromError = () => ({ isBroken: true });
  static getDerivedStateFromProps = ({ children }: Props, state: State): State | null =>
    children === state.children ? null : { children, isBroken: false };

  componentDidCatch(failure: unknown) {
    log.error(`A ${this.props.what} can't be shown:`, failure);
  }

  render = () => (this.state.isBroken ? <Notice what={this.props.what} /> : this.props.children);
}

function Notice({ what }: Pick<Props, 'what'>) {
  const { colors } = useTheme();
  return (
    <QueltText SubheadItalic color={colors.figure_secondary} style={{ paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 }}>
      {`This ${what} can’t be shown.`}
    </QueltText>
  );
}
