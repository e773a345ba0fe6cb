import type { Ref } from 'react';
import { type FlatListProps, View, type ViewProps } from 'react-native';

type Node = HTMLElement & { getScrollableNode?: () => HTMLElement };

/** A list asks twenty times a second for what scrolls it, also when it is long gone, until it gets an answer. */
function Still({ ref, ...props }: ViewProps & { ref?: Ref<Node> }) {
  const answer = (node: Node | null) => {
    if (node) node.getScrollableNode = () => node;
    if (typeof ref === 'function') ref(node);
  };
  return <View {...props} ref={answer as never} />;
}

export const innerList: Pick<FlatListProps<never>, 'renderScrollComponent'> = {
  renderScrollComponent: (props) => <Still {...(props as ViewProps)} />,
};
