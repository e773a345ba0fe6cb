import { useCreateDirect } from '@/navigation/use-create-direct';
import { alerts } from '@/platform/system/alerts';

/** Opens the one direct conversation with a person. `startingWith` names them while the server is being asked. */
export function useStartDirect() {
  const { mutate, isPending, variables } = useCreateDirect({
    onError: () => alerts.show("Couldn't start the conversation", 'Check your connection and try again.'),
  });
  return {
    startingWith: isPending ? variables.participants[0] : undefined,
    startDirect(userId: string) {
      if (!isPending) mutate({ type: 'direct', participants: [userId] });
    },
  };
}
