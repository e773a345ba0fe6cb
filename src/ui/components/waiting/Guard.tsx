import { Component, type ReactNode } from 'react';
import { log } from '@/platform/basics/log';

type Props = { what: string; instead: ReactNode; children: ReactNode };
type State = { children?: ReactNode; isBroken: boolean };

/** An error boundary: children that throw are replaced by `instead`, and tried again when they change. */
export class Guard extends Component<Props, State> {
  state: State = { isBroken: false };
  static getDerivedStateFromError = () => ({ isBroken: true });
  static getDerivedStateFromProps = ({ children }: Props, state: State): State | null =>
    children === state.children ? null : { children, isBroken: false };

  componentDidCatch(failure: unknown) {
    log.error(`A ${this.props.what} can't be shown:`, failure);
  }

  render = () => (this.state.isBroken ? this.props.instead : this.props.children);
}
